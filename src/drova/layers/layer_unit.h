// A layer as a net holds it, and the table of what runs each type.
#pragma once

#include <array>
#include <variant>

#include "base/table.h"
#include "drova/layers/activation.h"
#include "drova/layers/affine.h"
#include "drova/layers/detection.h"
#include "drova/layers/eltwise.h"
#include "drova/layers/enlargement.h"
#include "drova/layers/input.h"
#include "drova/layers/layout.h"
#include "drova/layers/normalisation.h"
#include "drova/layers/windows/convolution.h"
#include "drova/layers/windows/deconvolution.h"

namespace lowlux::drova {

enum LayerCode : u32 {
  kNoLayer = 0,
  DROVA_LAYER_BN = 0x5500,
  DROVA_LAYER_CONV,
  DROVA_LAYER_DROPOUT,
  DROVA_LAYER_ELTWISE,
  DROVA_LAYER_FC,
  DROVA_LAYER_LRN,
  DROVA_LAYER_POOLING,
  DROVA_LAYER_RELU,
  DROVA_LAYER_SOFTMAX,
  DROVA_LAYER_DECONV,
  DROVA_LAYER_INPIMG,
  DROVA_LAYER_CONCAT,
  DROVA_LAYER_SCALE,
  DROVA_LAYER_ROIPOOL,
  DROVA_LAYER_SIGMOID,
  DROVA_LAYER_UPSAMPLE = 0x5510,
  DROVA_LAYER_SLICE,
  DROVA_LAYER_NORMALIZE,
  DROVA_LAYER_FLATTEN,
  DROVA_LAYER_DETECTIONOUTPUT,
  DROVA_LAYER_RESHAPE,
  DROVA_LAYER_PRIORBOX = 0x5517,
  DROVA_LAYER_SHUFFLECHANNEL,
  DROVA_LAYER_UNPOOLING,
  DROVA_LAYER_PERMUTE,
  DROVA_LAYER_RESIZEBILINEAR,
  DROVA_LAYER_PROPOSAL,
};

using LayerParam = std::variant<
    std::monostate, PST_DROVAAXISPARAM, PST_DROVABNPARAM, PST_DROVACONVPARAM, PST_DROVADECONVPARAM,
    PST_DROVADETECTIONPARAM, PST_DROVADROPOUTPARAM, PST_DROVAELTPARAM, PST_DROVAFCPARAM,
    PST_DROVAINPIMGPARAM, PST_DROVALRNPARAM, PST_DROVANORMPARAM, PST_DROVAPERMUTEPARAM,
    PST_DROVAPOOLPARAM, PST_DROVAPRIORBOXPARAM, PST_DROVAPROPOSALPARAM, PST_DROVARELUPARAM,
    PST_DROVARESIZEPARAM, PST_DROVAROIPOOLPARAM, PST_DROVASCALEPARAM, PST_DROVASHUFFLEPARAM,
    PST_DROVASOFTMAXPARAM, PST_DROVAUNPOOLPARAM, PST_DROVAUPSAMPLEPARAM>;

struct PST_DROVALAYERUNIT;

// Runs a layer whose images have their buffers. Logs a failure, and does not throw.
using LayerEntry = Result (*)(const PST_DROVALAYERUNIT& unit, i32 iTaskMode,
                              PST_DROVAPARALLEL* pstParallel);

struct PST_DROVALAYERUNIT {
  i32 iLayerIdx = 0;
  LayerCode iLayerCode = kNoLayer;
  bool iOutPlace = true;  // else the output is written over the first input
  std::vector<PST_DROVAIMG> pstInpImg = {};
  std::vector<PST_DROVAIMG> pstOutImg = {};
  LayerParam pvdLayerParam = {};
  LayerEntry pfnLayerRun = nullptr;

  const PST_DROVAIMG& in(int index = 0) const { return pstInpImg[index]; }
  const PST_DROVAIMG& out() const { return pstOutImg[0]; }
  template <typename Param>
  Param& param() {
    return std::get<Param>(pvdLayerParam);
  }
  template <typename Param>
  const Param& param() const {
    return std::get<Param>(pvdLayerParam);
  }

  // Its number in messages, which count from -0x505000.
  i32 label() const { return iLayerIdx - 0x505000; }
};

// By Variant, and by layer code less DROVA_LAYER_BN; null where no type has the code. Nets use the
// first row.
// Also: dvRunConv_neon, dvRunConv_c and so on for each type.
using LayerEntries = std::array<LayerEntry, 38>;
extern const std::array<LayerEntries, 2> dvLayerKernelTable;

inline LayerEntry entryFor(LayerCode code, Variant variant = Variant::kNeon) {
  const LayerEntries& row = dvLayerKernelTable[static_cast<int>(variant)];
  const u32 index = code - DROVA_LAYER_BN;
  return index < row.size() ? row[index] : nullptr;
}

// The row of a table whose `code` is this one; null when there is none.
template <typename Row, std::size_t kCount>
constexpr const Row* rowFor(const Row (&table)[kCount], u32 code) {
  return findRow(
      table, [](const Row& row) { return u32{row.code}; }, code);
}

}  // namespace lowlux::drova
