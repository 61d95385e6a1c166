/*
 * Plans which maps can share a buffer, then allocates the buffers and points the maps at them. The
 * plan walks the layers in order, takes a node for each new output and frees the node of an input
 * that no later layer reads. Node numbers travel inside the image IDs, from writer to readers, so
 * the second walk can find each buffer by number. The net's outputs are collected last, because
 * they are copied together with their data pointers.
 */
#include "drova/model/pond.h"

#include "drova/model/output_rules.h"

namespace lowlux::drova {
namespace {

using Units = std::span<PST_DROVALAYERUNIT>;

// The highest node number that fits into its bits of the image ID.
constexpr u32 kMostNodes = kNodeBits >> kNodeShift;
constexpr i64 kLargestWorkMap = i64{1} << 28;

Result dvSetLayerOutFeatureMapInfo(PST_DROVALAYERUNIT& unit, i32 framework, NodeList& nodes) {
  std::optional<nn::Shape> workShape;
  if (const Result failure = checkLayerOutput(unit, framework, workShape)) return failure;
  for (PST_DROVAIMG& out : unit.pstOutImg) {
    if (!unit.iOutPlace) {
      // Keeps the output's own marks but takes over the node and name of the input, so both stand
      // for one buffer.
      out.iImgID = (out.iImgID & kMarkBits) | (unit.in().iImgID & (kNodeBits | kNameBits));
    } else if (const Result failure = dvGetImgFromImgNodeList(out, nodes)) {
      return logged(failure, "dvGetImgFromImgNodeList Err: %x \n");
    }
  }
  if (!workShape) return kOk;
  // Divides instead of multiplying, so that a huge shape cannot overflow the product. With 64
  // channels the area may reach 4194304.
  if (workShape->size().area() > kLargestWorkMap / workShape->channels) return DROVA_ERR_PROTO;
  PST_DROVAIMG work = PST_DROVAIMG::of(*workShape);
  // Taken while the layer's inputs and outputs still hold their nodes, so it overlaps none of
  // them. It is freed at once, and later layers may reuse the buffer.
  if (const Result failure = dvGetImgFromImgNodeList(work, nodes)) return failure;
  return dvThrowImgToImgList(work, nodes);
}

bool isRead(const PST_DROVAIMG& image, Units readers) {
  return std::ranges::any_of(readers, [&](const PST_DROVALAYERUNIT& unit) {
    return std::ranges::count(unit.pstInpImg, image.nameId(), &PST_DROVAIMG::nameId) > 0;
  });
}

// The input of a layer in place lives on as its output.
Result giveBackInputs(const PST_DROVALAYERUNIT& unit, Units later, NodeList& nodes) {
  for (const PST_DROVAIMG& in : unit.pstInpImg) {
    if (isRead(in, later)) continue;
    // An output of the net keeps its node to the end, or a later layer would overwrite it.
    if (in.isNetOutput()) {
      logInfo("This Image Is The Output Image Of Net! %x \n", in.iImgID);
    } else if (unit.iOutPlace && dvThrowImgToImgList(in, nodes) != kOk) {
      return logged(DROVA_ERR_POND, "dvThrowImgToImgList Err: %x \n");
    }
  }
  return kOk;
}

// Calls handOn(output, input) for each input of a later layer that names an output of this one.
template <typename HandOn>
void forEachReader(const PST_DROVALAYERUNIT& unit, Units later, HandOn handOn) {
  for (const PST_DROVAIMG& out : unit.pstOutImg) {
    for (PST_DROVALAYERUNIT& reader : later) {
      for (PST_DROVAIMG& in : reader.pstInpImg) {
        if (in.nameId() == out.nameId()) handOn(out, in);
      }
    }
  }
}

void dvUpdateLatterLayeInpImgDim(const PST_DROVALAYERUNIT& unit, Units later) {
  forEachReader(unit, later, [](const PST_DROVAIMG& out, PST_DROVAIMG& in) {
    // Copies the whole record, so the reader gets the node and also the mark of a net output,
    // which giveBackInputs() looks at when that reader's turn comes.
    if (in.shape() == out.shape()) in = out;
  });
}

Result plan(Units units, i32 framework, NodeList& nodes) {
  for (std::size_t i = 0; i < units.size(); ++i) {
    PST_DROVALAYERUNIT& unit = units[i];
    if (unit.iLayerCode == kNoLayer || (i == 0 && unit.iLayerCode != DROVA_LAYER_INPIMG)) {
      return DROVA_ERR_PROTO;
    }
    // Outputs take their nodes before the inputs give theirs back. The other way round, a layer
    // out of place could be handed its own input's buffer.
    if (const Result failure = dvSetLayerOutFeatureMapInfo(unit, framework, nodes)) {
      return logged(failure, "dvSetLayerOutFeatureMapInfo Err: %x \n");
    }
    if (const Result failure = giveBackInputs(unit, units.subspan(i + 1), nodes)) {
      return logged(failure, "dvUpdateLatterLayeInpImgDim Err: %x \n");
    }
    dvUpdateLatterLayeInpImgDim(unit, units.subspan(i + 1));
  }
  return kOk;
}

// An input that no layer writes, or that has another shape than what is written, stays without
// data, and so the net is refused.
Result bindImages(Units units, std::span<PST_DROVAPONDIMG> pond) {
  for (std::size_t i = 0; i < units.size(); ++i) {
    PST_DROVALAYERUNIT& unit = units[i];
    // Every input must have got its data from an earlier layer by now, as the layers are walked in
    // order.
    if (!std::ranges::all_of(unit.pstInpImg, &PST_DROVAIMG::pfImgData)) return DROVA_ERR_PROTO;
    for (PST_DROVAIMG& out : unit.pstOutImg) {
      if (!unit.iOutPlace) {
        out.pfImgData = unit.in().pfImgData;
      } else if (const Result failure = dvPickImgFromPond(pond, out)) {
        return logged(failure, "dvPickImgFromPond Err: %x \n");
      }
    }
    forEachReader(unit, units.subspan(i + 1), [](const PST_DROVAIMG& out, PST_DROVAIMG& in) {
      in.pfImgData = in.shape() == out.shape() ? out.pfImgData : nullptr;
    });
  }
  return kOk;
}

Result collectOutputs(PST_DROVANET& net) {
  const auto nameOf = [](const NameID& entry) { return entry.iImgID & kNameBits; };
  for (const PST_DROVALAYERUNIT& unit : net.pstLayerUnitHead) {
    for (const PST_DROVAIMG& out : unit.pstOutImg) {
      if (out.isNetOutput() &&
          std::ranges::count(net.NetOutputImgIDMapTable, out.nameId(), nameOf)) {
        net.NetOutImgArray.push_back(out);
      }
    }
  }
  // Fewer outputs than names are accepted, more are not.
  if (net.NetOutImgArray.size() <= net.NetOutputImgIDMapTable.size()) return kOk;
  return fail(DROVA_ERR_PROTO, "Too Many Net Output Image! \n");
}

}  // namespace

Result dvGetImgFromImgNodeList(PST_DROVAIMG& image, NodeList& nodes) {
  const auto suits = [&](const PST_DROVAIMGNODE& node) {
    // Takes the first free node that is large enough, not the best fit. With fewer than two nodes
    // nothing is reused, so the first two requests each get a new one.
    return nodes.size() > 1 && !node.busy && node.first.need() >= image.need();
  };
  const u32 index = std::ranges::find_if(nodes, suits) - nodes.begin();
  if (index == kMostNodes) {
    return fail(DROVA_ERR_POND, "Too Many Image In Pond , Pond Is Out!!!!\n");
  }
  if (index == nodes.size()) nodes.push_back({image});
  nodes[index].busy = true;
  // Numbers start at 1, so index 2 is stored as 3 and 0 stands for no node.
  image.iImgID = (image.iImgID & (kMarkBits | kNameBits)) | (index + 1) << kNodeShift;
  return kOk;
}

Result dvThrowImgToImgList(const PST_DROVAIMG& image, NodeList& nodes) {
  if (image.node() < 1 || image.node() > nodes.size()) {
    return nodes.size() == 1 ? fail(DROVA_ERR_POND, "Throw Img Err: %d  %d \n", image.node(), 1)
                             : fail(DROVA_ERR_POND, "Throw Img To Pond Err: %d \n", image.node());
  }
  nodes[image.node() - 1].busy = false;
  return kOk;
}

Result dvPickImgFromPond(std::span<PST_DROVAPONDIMG> pond, PST_DROVAIMG& image) {
  // A node number of 0 wraps to the largest u32 and is caught by the bound below.
  const u32 index = image.node() - 1;
  if (index >= pond.size() || std::ssize(pond[index]) < image.need()) {
    return fail(DROVA_ERR_PICK, "Pick Img Buffer Err: %x \n", image.iImgID);
  }
  image.pfImgData = pond[index].data();
  return kOk;
}

Result dvCreateFeaturMapPond(PST_DROVANET& net) {
  NodeList nodes;
  if (const Result failure = plan(net.pstLayerUnitHead, net.iFramework, nodes)) return failure;
  if (nodes.empty()) logInfo("Img Pond Is %d \n", 0);
  for (const auto& [first, busy] : nodes) {
    // Each row's width is rounded up to a multiple of 4: 3 channels of 5 by 10 get 3 * 5 * 12 =
    // 180 floats.
    net.pstImgPond.emplace_back(i64{first.iImgChnl} * first.iImgHgt * roundUp(first.iImgWth, 4));
  }
  if (const Result failure = bindImages(net.pstLayerUnitHead, net.pstImgPond)) return failure;
  return collectOutputs(net);
}

}  // namespace lowlux::drova
