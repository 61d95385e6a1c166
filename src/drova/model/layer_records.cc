// The record of each type of layer, word by word. Braces evaluate from left to right.
#include "drova/model/layer_records.h"

namespace lowlux::drova {
namespace {

using Record = const LayerRecord&;

// The reader is asked before each image, so a damaged count cannot grow the list far beyond the
// point of failure. The image whose reading failed is still appended, so the list may be used only
// after failed() has been checked.
void readImages(ProtoReader& words, int count, std::vector<PST_DROVAIMG>& images) {
  for (int i = 0; i < count && !words.failed(); ++i) images.push_back(words.image());
}

// So many inputs, and one output.
Result readImages(Record record, int inputs = 1) {
  // The inputs stand before the output in the record, and the words can be read only in that
  // order.
  readImages(record.words, inputs, record.unit.pstInpImg);
  readImages(record.words, 1, record.unit.pstOutImg);
  return record.words.failed() ? DROVA_ERR_PROTO : kOk;
}

// A count stands before the inputs.
Result readCountedImages(Record record, int leastInputs = 1) {
  // The count is an argument, so its word is taken before the first image is read.
  return readImages(record, record.words.count(leastInputs));
}

// The layer runs in place when its output has the name of its input.
Result readImagesOfEitherPlace(Record record) {
  // The failure has to return first, as the names below are compared only once both images have
  // been read.
  if (const Result failure = readImages(record)) return failure;
  // True means a buffer of its own for the output. The planning of the pond reads this flag to
  // decide whether the output takes a new node or shares that of the input.
  record.unit.iOutPlace = record.unit.in().nameId() != record.unit.out().nameId();
  return kOk;
}

Result readImagesInPlace(Record record) {
  // Set whatever the names say, unlike readImagesOfEitherPlace(). readImages() does not touch the
  // flag, so it survives the call.
  record.unit.iOutPlace = false;
  return readImages(record);
}

PST_DROVAPAD readPads(ProtoReader& words) {
  // The braces matter: as arguments of an ordinary call, the four words could be taken in any
  // order.
  return {words.extent(), words.extent(), words.extent(), words.extent()};
}

// Kernel, stride and dilation, each with the height first, and then the bias flag.
template <typename Param>
Param& readWindow(Record record) {
  // The reference points into the unit's own parameter, so callers can go on filling it with the
  // words that follow. It is good only until another parameter is stored in the unit.
  ProtoReader& words = record.words;
  return record.unit.pvdLayerParam.emplace<Param>(
      Param{words.extent(), words.extent(), words.extent(), words.extent(), words.extent(),
            words.extent(), words.integer()});
}

// This type has no words of its own, so the images follow the code directly. The parameter is
// stored with its defaults.
Result dvBNLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVABNPARAM{};
  if (const Result failure = readImagesOfEitherPlace(record)) return failure;
  const i32 in = record.unit.in().iImgChnl;
  const i32 out = record.unit.out().iImgChnl;
  return in == out ? kOk : fail(DROVA_ERR_PROTO, "iInpImgC: %d  iOutImgC: %d \n", in, out);
}

// After the seven words of the window come the group, four pads, the pad's type, term and value,
// and the global flag. The images are last.
Result dvConvLayerInit(Record record) {
  auto& param = readWindow<PST_DROVACONVPARAM>(record);
  param.iGroupNum = record.words.integer();
  param.stConvPad = readPads(record.words);
  param.stConvPad.enPadType = record.words.code();
  param.stConvPad.enPadTerm = record.words.integer();
  param.stConvPad.fPadValue = record.words.integer();
  param.iGlobalConv = record.words.integer();
  return readImagesOfEitherPlace(record);
}

// Its one real number stands before the images, and the output shares the input's buffer.
Result dvDropOutLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVADROPOUTPARAM{record.words.real()};
  return readImagesInPlace(record);
}

// The code of the operation comes before the count of inputs.
Result dvEltwiseLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVAELTPARAM{record.words.code()};
  return readCountedImages(record);
}

// Leaves iOutPlace as the unit came with it, as do the other readers that call readImages()
// directly.
Result dvFCLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVAFCPARAM{record.words.integer()};
  return readImages(record);
}

// One extent, two real numbers and one whole number come before the images, and the layer runs in
// place.
Result dvLrnLayerInit(Record record) {
  ProtoReader& words = record.words;
  record.unit.pvdLayerParam =
      PST_DROVALRNPARAM{words.extent(), words.real(), words.real(), words.integer()};
  return readImagesInPlace(record);
}

// readPads() is the last item in the braces, so its four words are taken after the four extents
// and the whole number. The pad's type and term and the method follow.
Result dvPoolingLayerInit(Record record) {
  ProtoReader& words = record.words;
  PST_DROVAPOOLPARAM param{words.extent(), words.extent(),  words.extent(),
                           words.extent(), words.integer(), readPads(words)};
  param.stPoolPad.enPadType = words.code();
  param.stPoolPad.enPadTerm = words.integer();
  param.enPoolMethod = words.integer();
  // The framework is not in the record but comes from the net's header, which must therefore have
  // been read before the layers.
  param.iFramework = record.net.iFramework;
  record.unit.pvdLayerParam = param;
  return readImages(record);
}

// Two whole numbers come first. The place is then settled by the names of the images.
Result dvReluLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVARELUPARAM{record.words.integer(), record.words.integer()};
  return readImagesOfEitherPlace(record);
}

// The parameter's word stands after the images, so their result is kept until that word has been
// read.
Result dvSoftmaxLayerInit(Record record) {
  const Result result = readImagesOfEitherPlace(record);
  record.unit.pvdLayerParam = PST_DROVASOFTMAXPARAM{record.words.integer()};
  return result;
}

// Unlike the convolution's record, this one has no word for the pad's type: the term follows the
// four pads directly.
Result dvDeconvLayerInit(Record record) {
  auto& param = readWindow<PST_DROVADECONVPARAM>(record);
  param.iGroup = record.words.integer();
  param.stPad = readPads(record.words);
  param.stPad.enPadTerm = record.words.integer();
  param.iFramework = record.net.iFramework;
  return readImages(record);
}

// Has no inputs, only the output image. The pixel format and the mean and norm settings come from
// the caller's record whose name belongs to that image, so a net with an input that the caller did
// not describe is refused.
Result dvInpImgLayerInit(Record record) {
  if (const Result failure = readImages(record, 0)) return failure;
  const PST_DROVAINPIMGINF* input = recordFor(record.unit.out(), record.inputs, record.net);
  if (!input) return fail(DROVA_ERR_PROTO, "No Matched Input Image ID \n");
  // The mode is unsigned, so a single upper bound covers all wrong values.
  if (input->iMeanNormMode > kPerElement) {
    return fail(DROVA_ERR_PROTO, "Input Image Mean/Norm Data Err \n");
  }
  record.unit.pvdLayerParam = PST_DROVAINPIMGPARAM{
      input->iPixelFormat, {input->iMeanNormMode, input->iMeanFlag, input->iNormFlag}};
  return kOk;
}

// The axis comes after the images, as in the slice record.
Result dvConcatLayerInit(Record record) {
  const Result result = readCountedImages(record);
  record.unit.pvdLayerParam = PST_DROVAAXISPARAM{record.words.integer()};
  return result;
}

// The output must have as many channels as the input.
Result dvScaleLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVASCALEPARAM{record.words.integer()};
  if (const Result failure = readImagesOfEitherPlace(record)) return failure;
  return record.unit.in().iImgChnl == record.unit.out().iImgChnl ? kOk : DROVA_ERR_PROTO;
}

// Asks for at least two inputs. The channel check compares the output with in() alone.
Result dvRoiPoolLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVAROIPOOLPARAM{record.words.code(), record.words.real()};
  if (const Result failure = readCountedImages(record, 2)) return failure;
  const i32 in = record.unit.in().iImgChnl;
  const i32 out = record.unit.out().iImgChnl;
  return in == out ? kOk : fail(DROVA_ERR_PROTO, "iInpImgC: %d, iOutImgC: %d \n", in, out);
}

Result dvSigmoidLayerInit(Record record) { return readImagesOfEitherPlace(record); }

// One word serves both height and width. It is held in a local because a second call of extent()
// would take the next word instead.
Result dvUpSampleLayerInit(Record record) {
  const i32 factor = record.words.extent();
  record.unit.pvdLayerParam = PST_DROVAUPSAMPLEPARAM{factor, factor, record.words.integer()};
  return readImages(record);
}

// The mirror image of the concat record: one input and a counted list of outputs. It returns kOk
// even if the words ran into a failure, which readLayerRecord() then catches through failed().
Result dvSliceLayerInit(Record record) {
  readImages(record.words, 1, record.unit.pstInpImg);
  readImages(record.words, record.words.count(1), record.unit.pstOutImg);
  record.unit.pvdLayerParam = PST_DROVAAXISPARAM{record.words.integer()};
  return kOk;
}

// The braces take the first two words, and the shared flag and the epsilon follow.
Result dvNormalizeLayerInit(Record record) {
  PST_DROVANORMPARAM param{record.words.integer(), record.words.integer()};
  param.iIsChannelShared = record.words.integer();
  param.fEps = record.words.real();
  record.unit.pvdLayerParam = param;
  return readImages(record);
}

Result dvFlattenLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVAAXISPARAM{record.words.integer(), record.words.integer()};
  return readImages(record);
}

// The six settings are read in the order of the statements, so moving one would shift the meaning
// of those after it. At least three inputs must follow.
Result dvDetectionOutputLayerInit(Record record) {
  nn::Selection selection;
  selection.classes = record.words.integer();
  selection.background = record.words.integer();
  selection.overlapThreshold = record.words.real();
  selection.perClass = record.words.integer();
  selection.inAll = record.words.integer();
  selection.scoreThreshold = record.words.real();
  record.unit.pvdLayerParam = PST_DROVADETECTIONPARAM{selection};
  return readCountedImages(record, 3);
}

Result dvReshapeLayerInit(Record record) { return readImages(record); }

// The counts come before the flags and variances. For both the image and the step, the height
// stands before the width.
Result dvPriorBoxLayerInit(Record record) {
  ProtoReader& words = record.words;
  auto& param = record.unit.pvdLayerParam.emplace<PST_DROVAPRIORBOXPARAM>();
  for (i32& count : param.counts) count = words.integer();
  param.flip = words.integer();
  param.clip = words.integer();
  for (float& variance : param.variances) variance = words.real();
  param.imageHeight = words.integer();
  param.imageWidth = words.integer();
  param.stepHeight = words.real();
  param.stepWidth = words.real();
  param.offset = words.real();
  return readCountedImages(record, 2);
}

Result dvShuffleChannelLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVASHUFFLEPARAM{record.words.integer()};
  return readImages(record);
}

Result dvUnpoolingLayerInit(Record record) {
  ProtoReader& words = record.words;
  auto& [pooling, scaleH, scaleW] = record.unit.pvdLayerParam.emplace<PST_DROVAUNPOOLPARAM>();
  PST_DROVAPAD& pad = pooling.stPoolPad;
  // Takes the words that are read past and dropped. They must stay in the list, or each later
  // field would get the wrong word: the seventh word is the kernel height because four are dropped
  // after the two scales.
  i32 unused;
  for (i32* field :
       {&scaleH, &scaleW, &unused, &unused, &unused, &unused, &pooling.iKernelHgt,
        &pooling.iKernelWth, &pooling.iStrideHgt, &pooling.iStrideWth, &pad.iPadTop, &pad.iPadLeft,
        &pad.iPadBottom, &pad.iPadRight, &pad.enPadTerm, &pooling.enPoolMethod, &unused}) {
    *field = words.extent();
  }
  return readImages(record, 2);
}

Result dvPermuteLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVAPERMUTEPARAM{record.words.integer()};
  return readImages(record);
}

Result dvResizeBilinearLayerInit(Record record) {
  record.unit.pvdLayerParam = PST_DROVARESIZEPARAM{record.words.code()};
  return readImages(record);
}

// Four whole numbers, the threshold, the least size and then the counts, followed by a counted
// list of at least three inputs.
Result dvProposalLayerInit(Record record) {
  ProtoReader& words = record.words;
  PST_DROVAPROPOSALPARAM param{words.integer(), words.integer(), words.integer(), words.integer()};
  param.overlapThreshold = words.real();
  param.minSize = words.integer();
  for (i32& count : param.counts) count = words.integer();
  record.unit.pvdLayerParam = param;
  return readCountedImages(record, 3);
}

// Ties a layer code to its reader. The message gets the name and then the unit's label; rows that
// want the label in decimal give their own.
struct Reader {
  LayerCode code;
  Result (*read)(Record);
  const char* name;
  const char* failure = "%s Layer Init Err: %x \n";
};

// A type is known to the model reader only through a row here. If its output has rules on shape or
// place, it needs a row in output_rules.cc as well.
constexpr Reader kReaders[] = {
    {DROVA_LAYER_BN, dvBNLayerInit, "BN"},
    {DROVA_LAYER_CONV, dvConvLayerInit, "Conv"},
    {DROVA_LAYER_DROPOUT, dvDropOutLayerInit, "DropOut"},
    {DROVA_LAYER_ELTWISE, dvEltwiseLayerInit, "Eltwise"},
    {DROVA_LAYER_FC, dvFCLayerInit, "FC"},
    {DROVA_LAYER_LRN, dvLrnLayerInit, "Lrn"},
    {DROVA_LAYER_POOLING, dvPoolingLayerInit, "Pooling"},
    {DROVA_LAYER_RELU, dvReluLayerInit, "Relu"},
    {DROVA_LAYER_SOFTMAX, dvSoftmaxLayerInit, "Softmax"},
    {DROVA_LAYER_DECONV, dvDeconvLayerInit, "Deconv", "%s Layer Init Err: %d \n"},
    {DROVA_LAYER_INPIMG, dvInpImgLayerInit, "InpImg", "%s Layer Init Err: %d \n"},
    {DROVA_LAYER_CONCAT, dvConcatLayerInit, "Concat"},
    {DROVA_LAYER_SCALE, dvScaleLayerInit, "Scale"},
    {DROVA_LAYER_ROIPOOL, dvRoiPoolLayerInit, "RoiPool"},
    {DROVA_LAYER_SIGMOID, dvSigmoidLayerInit, "Sigmoid"},
    {DROVA_LAYER_UPSAMPLE, dvUpSampleLayerInit, "UpSample"},
    {DROVA_LAYER_SLICE, dvSliceLayerInit, "Slice"},
    {DROVA_LAYER_NORMALIZE, dvNormalizeLayerInit, "Normalize"},
    {DROVA_LAYER_FLATTEN, dvFlattenLayerInit, "Flatten"},
    {DROVA_LAYER_DETECTIONOUTPUT, dvDetectionOutputLayerInit, "DetectionOutput"},
    {DROVA_LAYER_RESHAPE, dvReshapeLayerInit, "Reshape"},
    {DROVA_LAYER_PRIORBOX, dvPriorBoxLayerInit, "PriorBox"},
    {DROVA_LAYER_SHUFFLECHANNEL, dvShuffleChannelLayerInit, "ShuffleChannel"},
    {DROVA_LAYER_UNPOOLING, dvUnpoolingLayerInit, "Unpooling"},
    {DROVA_LAYER_PERMUTE, dvPermuteLayerInit, "Permute"},
    {DROVA_LAYER_RESIZEBILINEAR, dvResizeBilinearLayerInit, "ResizeBilinear"},
    {DROVA_LAYER_PROPOSAL, dvProposalLayerInit, "Proposal"},
};

}  // namespace

// To be asked before readLayerRecord(), which uses the row it finds without testing for null.
bool isLayerCode(u32 code) { return rowFor(kReaders, code) != nullptr; }

Result readLayerRecord(const LayerRecord& record) {
  const Reader& reader = *rowFor(kReaders, record.unit.iLayerCode);
  // failed() is asked even after kOk, since some readers take further words after their last
  // check. Whatever code a reader gave, the caller gets DROVA_ERR_PROTO.
  if (reader.read(record) == kOk && !record.words.failed()) return kOk;
  return fail(DROVA_ERR_PROTO, reader.failure, reader.name, record.unit.label());
}

}  // namespace lowlux::drova
