// One pass through a net. All buffers were bound when it was built.
#include "drova/drova.h"
#include "nn/layout/strided_copy.h"

namespace lowlux::drova {
namespace {

constexpr int kWorkers = 4;

// Without threads the calling one runs the tasks.
void startEngine(PST_DROVANET& net) {
  net.pvdEngine = dvPthreadInitEngine(kWorkers);
  if (!net.pvdEngine) logInfo("[Fail]: Init Pthread Engine.\n");
}

Result dvPreExeInpImgSet(PST_DROVALAYERUNIT& unit, std::span<const PST_DROVAIMGINFO> inputs,
                         const PST_DROVANET& net) {
  const PST_DROVAIMGINFO* input = recordFor(unit.out(), inputs, net);
  if (!input) return fail(DROVA_ERR_PLACEMENT, "No Matching Input Image\n");
  unit.param<PST_DROVAINPIMGPARAM>().image = {
      input->iDataType, {input->iChnl, input->iHgt, input->iWth}, input->pvdData};
  return kOk;
}

Result prepare(PST_DROVALAYERUNIT& unit, std::span<const PST_DROVAIMGINFO> inputs,
               const PST_DROVANET& net) {
  if (unit.iLayerCode == DROVA_LAYER_UNPOOLING) {
    return fail(DROVA_ERR_UNSUPPORTED_LAYER, "Error: Unsupported Layer:%d \n", unit.iLayerCode);
  }
  if (unit.iLayerCode != DROVA_LAYER_INPIMG) return kOk;
  return logged(dvPreExeInpImgSet(unit, inputs, net), "dvPreExeInpImgSet Err: %x \n");
}

Result copyOutput(const PST_DROVAIMG& image, const PST_DROVAIMGINFO& buffer) {
  const nn::Tensor<float> room(static_cast<float*>(buffer.pvdData),
                               {buffer.iChnl, buffer.iHgt, buffer.iWth}, buffer.iPlaneSize,
                               buffer.iPitch);
  if (buffer.iDataType != DROVA_DATA_F32 || !room.data ||
      image.shape().count() > room.shape().count()) {
    return fail(DROVA_ERR_NODE,
                "Error: The external memory size is too small to save output data.\n");
  }
  const auto [channels, height, width] = image.shape();
  if (channels <= room.channels && height <= room.height && width <= room.width) {
    const nn::Tensor<float> map = image.isVector() ? image.axes() : image.tensor();
    nn::copyStrided(nn::strided(map), nn::strided(room), map.shape());
    return kOk;
  }
  constexpr nn::AxisOrder kAcross = {2, 1, 0};
  const bool isLine = image.isVector() ? channels == 1 : image.iImgDims == kMap && width == 1;
  if (!isLine || height != 1 || nn::reordered(image.shape(), kAcross) != room.shape()) {
    return fail(DROVA_ERR_NODE, "Error: Not Supported Shape of Output.\n");
  }
  nn::permute(image.tensor(), kAcross, room);
  return kOk;
}

}  // namespace

Result dvNetForward(const PST_DROVANETINFERINF& pass, PST_DROVANET& net) {
  if (net.pstLayerUnitHead.empty()) return DROVA_ERR_FIRST_LAYER;
  if (Execution{.iTaskMode = pass.iTaskMode}.splits() && !net.pvdEngine) startEngine(net);
  for (PST_DROVALAYERUNIT& unit : net.pstLayerUnitHead) {
    const int type = unit.iLayerCode & 0xFF;
    if (const Result failure = prepare(unit, pass.inputs, net)) {
      return fail(failure, "Before the Layer ERR: %d %d @@@ %d \n", unit.label(), type, failure);
    }
    if (const Result failure = unit.pfnLayerRun(unit, pass.iTaskMode, net.pvdEngine.get())) {
      return fail(failure, "Layer ERR: %d %d ### %x \n", unit.label(), type, failure);
    }
  }
  return logged(dvGetTheNetOutImgData(pass.outputs, net), "dvGetTheNetOutImgData Err: %x \n");
}

Result dvGetTheNetOutImgData(std::span<const PST_DROVAIMGINFO> outputs, const PST_DROVANET& net) {
  if (net.NetOutputImgIDMapTable.size() != outputs.size() ||
      net.NetOutImgArray.size() != outputs.size()) {
    return fail(DROVA_ERR_NODE, "iInnerNetOutImgNum != iOutImgNum: %d %d \n",
                int(net.NetOutImgArray.size()), int(outputs.size()));
  }
  for (const PST_DROVAIMGINFO& buffer : outputs) {
    const std::optional<u32> name = dvGetImgIDByName(buffer.name, net.NetOutputImgIDMapTable);
    if (!name) return fail(DROVA_ERR_NODE, "Get Net Output ImgID Err!\n");
    const auto image = std::ranges::find(net.NetOutImgArray, *name, &PST_DROVAIMG::nameId);
    if (image == net.NetOutImgArray.end()) {
      return fail(DROVA_ERR_NODE, "Cant Find Matching Output Image: %.*s \n",
                  int(buffer.name.size()), buffer.name.data());
    }
    if (const Result failure = copyOutput(*image, buffer)) return failure;
  }
  return kOk;
}

}  // namespace lowlux::drova
