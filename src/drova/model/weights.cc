// The blob holds a section for each layer that has weights. Most of a section are lists: a 32-bit
// count and so many floats. Before a kernel stands a word that says how it is encoded.
#include <bit>

#include "drova/model/net.h"

namespace lowlux::drova {
namespace {

// The blob's bytes are copied unchanged and then read as 32-bit numbers, so the machine must use
// the same byte order.
static_assert(std::endian::native == std::endian::little);

constexpr u32 kHalfPrecision = 0x01306B47;

// Takes words off the front of the blob. Past its end it has failed for good and gives nothing.
class BlobReader {
 public:
  explicit BlobReader(std::span<const float> words) : rest_(words) {}

  bool failed() const { return failed_; }

  PST_DROVAVECT floats(i32 count) {
    // The exchange moves the reader on and yields the old rest, whose first `count` words are the
    // result. Nothing is taken once the reader has failed, even if the count would fit.
    failed_ |= count < 0 || count > std::ssize(rest_);
    return failed_ ? PST_DROVAVECT() : std::exchange(rest_, rest_.subspan(count)).first(count);
  }
  i32 integer() {
    i32 value = 0;
    // The word holds the bits of an integer, so they are copied and not converted. The bits of 3
    // read as a float are a tiny fraction, which would convert to 0.
    if (const PST_DROVAVECT word = floats(1); !failed_) MMemCpy(&value, word.data(), sizeof value);
    return value;
  }

  // Reads a list of the expected length; else returns the length that it has instead.
  std::optional<i32> misfit(i64 expected, PST_DROVAVECT& list) {
    // After a misfit only the count has been taken and the list is untouched. At the end of the
    // blob the count reads as 0, which can look like a fit, and a list that is cut short also
    // returns nullopt. dvCreateModelParam therefore asks the reader itself whether it failed.
    const i32 count = integer();
    if (count != expected) return count;
    list = floats(count);
    return std::nullopt;
  }

 private:
  std::span<const float> rest_;
  bool failed_ = false;
};

// What a loader works on. The reader is shared by all layers, so a loader has to take exactly the
// words of its own section, or the next one starts in the wrong place.
struct LayerSection {
  BlobReader& blob;
  PST_DROVALAYERUNIT& unit;
  const PST_DROVANET& net;
  std::span<const PST_DROVAINPIMGINF> inputs;
};
using Section = const LayerSection&;

constexpr Result kMisfit = DROVA_ERR_PARAM_SIZE;

// Only 32-bit floats can be loaded.
Result checkEncoding(Section section) {
  const u32 flag = section.blob.integer();
  if (flag == 0) return kOk;
  if (flag == kHalfPrecision) return fail(kMisfit, "half-precision weight data \n");
  if (section.unit.iLayerCode == DROVA_LAYER_CONV) {
    // The log shows the sum of the flag's four bytes: 0x01020304 gives 4 + 3 + 2 + 1 = 10.
    logInfo("iflag: %d ", (flag & 0xFF) + (flag >> 8 & 0xFF) + (flag >> 16 & 0xFF) + (flag >> 24));
  }
  return fail(kMisfit, "quantized weight data \n");
}

// As BlobReader::misfit. The sides are set either way.
std::optional<i32> misfitMatrix(BlobReader& blob, i64 rows, i64 columns, PST_DROVAMAT& matrix) {
  // The sides are set before the test because callers print them after a misfit. Their product is
  // taken in 64 bits: 70000 x 70000 is 4900000000, which would overflow 32 bits, and here just
  // matches no count.
  matrix = {clampTo<i32>(rows), clampTo<i32>(columns)};
  PST_DROVAVECT values;
  const std::optional<i32> count = blob.misfit(i64{matrix.iKnlMatHgt} * matrix.iKnlMatWth, values);
  matrix.pfMatData = values.data();
  return count;
}

Result readBias(Section section, i32 iBiasTerm, i64 length, PST_DROVAVECT& bias,
                const char* format) {
  // Without the term the blob has no list here, not even a count, so nothing may be read.
  if (iBiasTerm != 1) return kOk;
  const std::optional<i32> count = section.blob.misfit(length, bias);
  return count ? fail(kMisfit, format, section.unit.out().iImgChnl, *count) : kOk;
}

// Zero groups give 0 instead of a division by zero. The quotient is cut: 64 values in 3 groups
// give 21.
i64 perGroup(i64 count, i32 groups) { return groups == 0 ? 0 : count / groups; }

Result dvConvParamSet(Section section) {
  if (const Result failure = checkEncoding(section)) return failure;
  auto& param = section.unit.param<PST_DROVACONVPARAM>();
  const PST_DROVAIMG& in = section.unit.in();
  const PST_DROVAIMG& out = section.unit.out();
  // Groups divide the rows of an ordinary kernel but the columns of a global one. With a 3 x 3
  // kernel, 16 input channels, 32 outputs and 2 groups, `taps` is 144. The matrix is then 16 x
  // 144, or 32 x 72 if global, which is 2304 values either way.
  const bool global = param.iGlobalConv == 1;
  const i32 outputs = global ? out.items().channels : out.iImgChnl;
  const i64 taps = param.window().kernel.area() * in.iImgChnl;
  PST_DROVAMAT& matrix = param.stKnlMat;
  if (const auto count =
          misfitMatrix(section.blob, global ? outputs : perGroup(outputs, param.iGroupNum),
                       global ? perGroup(taps, param.iGroupNum) : taps, matrix)) {
    logInfo("iInpC: %d, iOutC : %d, iKnlH: %d, iKnlW: %d, iGroup: %d  \n", in.iImgChnl,
            out.iImgChnl, param.iKnlH, param.iKnlW, param.iGroupNum);
    return fail(kMisfit, "iKnlMatHgt: %d, iKnlMatWth: %d, iKnlSize: %d \n", matrix.iKnlMatHgt,
                matrix.iKnlMatWth, *count);
  }
  // The bias has a value for each output, not divided by the groups.
  return readBias(section, param.iBiasTerm, outputs, param.stBias, "iOutC: %d iBiasSize: %d \n");
}

Result dvDeconvParamSet(Section section) {
  if (const Result failure = checkEncoding(section)) return failure;
  auto& param = section.unit.param<PST_DROVADECONVPARAM>();
  const i32 outputs = section.unit.out().iImgChnl;
  // Here the groups always divide the columns. A 4 x 4 kernel with 8 input channels in 8 groups
  // has 128 / 8 = 16 values in a row.
  const i64 taps =
      perGroup(param.window().kernel.area() * section.unit.in().iImgChnl, param.iGroup);
  PST_DROVAMAT& matrix = param.stKnlMat;
  if (const auto count = misfitMatrix(section.blob, outputs, taps, matrix)) {
    // The format takes a 32-bit number, so the 64-bit product is clamped for the message.
    return fail(kMisfit, "iKnlBufWth*iKnlBufHgt: %d, iKnlTtl: %d \n",
                clampTo<i32>(i64{matrix.iKnlMatHgt} * matrix.iKnlMatWth), *count);
  }
  return readBias(section, param.iBiasTerm, outputs, param.stBiasVect,
                  "iOutChnl: %d, iBiasTtl: %d \n");
}

Result dvFCParamSet(Section section) {
  if (const Result failure = checkEncoding(section)) return failure;
  auto& param = section.unit.param<PST_DROVAFCPARAM>();
  const nn::Shape in = section.unit.in().shape();
  const nn::Shape out = section.unit.out().shape();
  // A row for each output value and a column for each input value, over all channels and
  // positions. An input of 512 channels of 7 x 7 needs 25088 columns.
  if (const auto count = misfitMatrix(section.blob, out.count(), in.count(), param.stWeightMat)) {
    return fail(kMisfit,
                "iInpChnl: %d, iOutChnl: %d, iOutHgt: %d, iOutWth: %d, iInpHgt: %d, iInpWth: %d, "
                "iKnlSize: %d \n",
                in.channels, out.channels, out.height, out.width, in.height, in.width, *count);
  }
  return readBias(section, param.iBiasTerm, out.count(), param.stBiasVect,
                  "iOutChnl: %d, iBiasSize: %d \n");
}

Result dvBNParamSet(Section section) {
  auto& param = section.unit.param<PST_DROVABNPARAM>();
  const i32 length = section.unit.in().items().channels;
  // Unlike misfit, this takes `length` floats whatever the count says, and compares afterwards.
  // Both lists are thus read and each can log its own message.
  const auto read = [&](PST_DROVAVECT& list, const char* format) {
    const i32 count = section.blob.integer();
    list = section.blob.floats(length);
    return count == length ? kOk : fail(kMisfit, format, length, count);
  };
  const Result factors = read(param.stBVect, "iABLen: %d, iBParamSize: %d \n");
  const Result addends = read(param.stAVect, "iABLen: %d, iAParamSize: %d \n");
  // If both lists are wrong, the code of the first is returned.
  return factors != kOk ? factors : addends;
}

Result dvScaleParamSet(Section section) {
  auto& param = section.unit.param<PST_DROVASCALEPARAM>();
  const i32 in = section.unit.in().items().channels;
  const i32 out = section.unit.out().items().channels;
  // The scales go by the input's channels, but the bias below goes by the output's.
  if (const auto count = section.blob.misfit(in, param.stScaleVect)) {
    return fail(kMisfit, "iScaleParam: %d, iInpImgChnl: %d \n", *count, in);
  }
  if (param.iBiasTerm != 1) return kOk;
  const auto count = section.blob.misfit(out, param.stBiasVect);
  return count ? fail(kMisfit, "iOutImgChnl: %d, iBiasParam: %d \n", out, *count) : kOk;
}

Result dvReluParamSet(Section section) {
  auto& param = section.unit.param<PST_DROVARELUPARAM>();
  const PST_DROVAIMG& in = section.unit.in();
  // One slope for all, one for each channel or one for each column. The length comes from the
  // layer's parameters: this section has no count in front of its floats.
  if (param.iSlopeLen != 1 && param.iSlopeLen != in.iImgChnl && param.iSlopeLen != in.iImgWth) {
    return fail(kMisfit, "iSlopeLen: %d, iInpChnl: %d \n", param.iSlopeLen, in.iImgChnl);
  }
  param.stSlopeData = section.blob.floats(param.iSlopeLen);
  return kOk;
}

Result dvEltwiseParamSet(Section section) {
  // The names are bound by reference, so assigning the coefficients below changes the layer's
  // parameters.
  auto& [operation, coefficients] = section.unit.param<PST_DROVAELTPARAM>();
  // The other operations have no section. Reading even a count for them would shift all later
  // layers.
  if (operation != DROVA_ELT_SUM && operation != DROVA_ELT_CHN_SCALE &&
      operation != DROVA_ELT_CHN_ADD) {
    return kOk;
  }
  const i32 count = section.blob.integer();
  const i32 inputs = section.unit.pstInpImg.size();
  // A sum has no coefficients or one for each input, so with 3 inputs the count is 0 or 3. The two
  // channel operations take the count as it comes.
  if (operation == DROVA_ELT_SUM && count != 0 && count != inputs) {
    return fail(kMisfit, "iInpImgNum: %d, iCoeffNum: %d \n", inputs, count);
  }
  coefficients = section.blob.floats(count);
  return kOk;
}

// No length is expected here. A negative count or one beyond the blob makes the reader fail, which
// dvCreateModelParam reports in spite of the kOk.
Result dvNormalizeParamSet(Section section) {
  section.unit.param<PST_DROVANORMPARAM>().stScaleData =
      section.blob.floats(section.blob.integer());
  return kOk;
}

Result dvUpSampleParamSet(Section section) {
  auto& param = section.unit.param<PST_DROVAUPSAMPLEPARAM>();
  const auto count = section.blob.misfit(param.iScaleLth, param.stScale);
  if (!count) return kOk;
  return fail(
      kMisfit,
      "Error: The parameter length of upsample is not match between bin(%d) and proto(%d).\n",
      *count, param.iScaleLth);
}

Result dvPriorBoxParamSet(Section section) {
  auto& param = section.unit.param<PST_DROVAPRIORBOXPARAM>();
  // The three lists stand in the blob in this order. A misfit ends the load at once, since the
  // reader then stands right after the count and not at the next list.
  const auto [minSizes, maxSizes, ratios] = param.counts;
  if (const auto count = section.blob.misfit(minSizes, param.stMinSizesVec)) {
    return fail(kMisfit, "iMinSizeSize: %d, stMinSizesVec.iVectLenth: %d \n", *count, minSizes);
  }
  if (const auto count = section.blob.misfit(maxSizes, param.stMaxSizesVec)) {
    return fail(kMisfit, "iMaxSizeSize: %d, stMaxSizesVec.iVectLenth: %d \n", *count, maxSizes);
  }
  if (const auto count = section.blob.misfit(ratios, param.stAspectRatiosVec)) {
    return fail(kMisfit, "iAspectRateNum: %d, stAspectRatiosVec.iVectLenth: %d \n", *count, ratios);
  }
  return kOk;
}

Result dvProposalParamSet(Section section) {
  // Both lengths are compared with param.counts, the ratios first because they come first in the
  // blob.
  auto& param = section.unit.param<PST_DROVAPROPOSALPARAM>();
  if (section.blob.misfit(param.counts[0], param.stRatios)) {
    return fail(DROVA_ERR_PROPOSAL, "Error: RatiosNum != 3\n");
  }
  if (section.blob.misfit(param.counts[1], param.stScales)) {
    return fail(DROVA_ERR_PROPOSAL, "Error: ScaleNum != 3\n");
  }
  return kOk;
}

// Its values come from the caller, not from the blob.
Result dvInpImgParamSet(Section section) {
  const nn::Shape shape = section.unit.out().shape();
  const PST_DROVAINPIMGINF* input = recordFor(section.unit.out(), section.inputs, section.net);
  if (!input) return fail(DROVA_ERR_PROTO, "No Matched Input Image ID \n");
  MeanAndNorm& own = section.unit.param<PST_DROVAINPIMGPARAM>().meanAndNorm;
  // The mode is the index, so it must be 0, 1 or 2: a value for each channel, for each position of
  // a plane, or for each single value. Three channels of 4 x 5 need 3, 20 or 60.
  const i64 count =
      std::array{i64{shape.channels}, shape.size().area(), shape.count()}[own.iMeanNormMode];
  // A flag other than 1 asks for nothing and succeeds. Of a longer list the first `count` values
  // are copied, so the caller's list isn't needed afterwards. A shorter one leaves `to` as it was,
  // which fails only if that is empty.
  const auto copy = [count](u32 flag, std::span<const float> from, std::vector<float>& to) {
    if (flag != 1) return true;
    if (std::ssize(from) >= count) to.assign(from.begin(), from.begin() + count);
    return !to.empty();
  };
  const bool complete = copy(own.iMeanFlag, input->pfMean, own.pfMean) &&
                        copy(own.iNormFlag, input->pfNorm, own.pfNorm);
  return complete ? kOk : kMisfit;
}

// Ties a layer code to the function that reads its section and to the message for its failure.
struct Loader {
  LayerCode code;
  Result (*load)(Section);
  const char* failure;
};

// A code without a row here has no section in the blob. A new layer type with weights needs a row,
// or its words would be taken for those of the next layer.
constexpr Loader kLoaders[] = {
    {DROVA_LAYER_BN, dvBNParamSet, "BN Param Set Err: %x \n"},
    {DROVA_LAYER_CONV, dvConvParamSet, "Conv Param Set Err: %x \n"},
    {DROVA_LAYER_ELTWISE, dvEltwiseParamSet, "Eltwise Param Set Err: %x \n"},
    {DROVA_LAYER_FC, dvFCParamSet, "FC Param Set Err: %d \n"},
    {DROVA_LAYER_RELU, dvReluParamSet, "Relu Param Set Err: %x \n"},
    {DROVA_LAYER_DECONV, dvDeconvParamSet, "Deconv Param Set Err: %x \n"},
    {DROVA_LAYER_INPIMG, dvInpImgParamSet, "InpImg Param Set Err: %x \n"},
    {DROVA_LAYER_SCALE, dvScaleParamSet, "Scale Param Set Err: %x \n"},
    {DROVA_LAYER_UPSAMPLE, dvUpSampleParamSet, "UpSampling Param Set Err: %d \n"},
    {DROVA_LAYER_NORMALIZE, dvNormalizeParamSet, "Normalize Param Set Err: %x \n"},
    {DROVA_LAYER_PRIORBOX, dvPriorBoxParamSet, "PriorBox Param Set Err: %x \n"},
    {DROVA_LAYER_PROPOSAL, dvProposalParamSet, "Proposal Param Set Err: %d \n"},
};

}  // namespace

Result dvCreateModelParam(Blob blob, std::span<const PST_DROVAINPIMGINF> inputs,
                          PST_DROVANET& net) {
  std::vector<float>& words = net.pvdLayerParamBuffer;
  // An incomplete word at the end is dropped: 10 bytes give 2 words. The net owns the copy because
  // the matrices point into it, and it gets its full size before the reader views it, since a
  // later resize could move it.
  words.resize(blob.size() / sizeof(float));
  std::copy_n(blob.data(), words.size() * sizeof(float), reinterpret_cast<u8*>(words.data()));

  BlobReader reader(words);
  // The sections follow each other in the order of the layers, with nothing to mark where one
  // starts.
  for (PST_DROVALAYERUNIT& unit : net.pstLayerUnitHead) {
    const Loader* loader = rowFor(kLoaders, unit.iLayerCode);
    if (!loader) continue;
    const Result result = loader->load({reader, unit, net, inputs});
    // The reader is asked first. Once the blob has run out, a loader may report success or a
    // misfit that only comes from the zeros it was given.
    if (reader.failed()) return fail(DROVA_ERR_PARAM_SIZE, loader->failure, unit.label());
    if (result != kOk) return fail(result, loader->failure, unit.label());
  }
  return kOk;
}

}  // namespace lowlux::drova
