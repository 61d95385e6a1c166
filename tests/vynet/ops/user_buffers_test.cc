/*
 * Sends values through nets whose only tensor is both input and output, so a forward pass shows
 * just the conversions between user buffers and the tensor. A Trip names the tensor and the type,
 * layout, alignment and contents of the buffers on both sides. expectTrip binds the net, describes
 * both buffers to it, runs it, and compares the result code and the whole output buffer. Cells
 * that should stay unwritten keep a marker value, so stray writes into padding fail too.
 */
#include <gmock/gmock.h>

#include "vynet/bound_net.h"

namespace lowlux::vynet {
namespace {

constexpr DataType kFloat = VYN_DATATYPE_FLOAT32, kU8 = VYN_DATATYPE_U8;
// It fits a byte, so the same mark serves float and byte buffers.
constexpr float _ = 99;  // what buffers start as

struct Side {
  DataType type;
  Layout layout = VYN_LAYOUT_NCHW;
  // On the input side these are the buffer's contents; on the output side they are what it must
  // hold afterwards, and their number is also its size. A refused trip keeps the default of 64
  // marks, which checks that nothing was written.
  Floats values = Floats(64, _);
  // In the interleaved bytes row, {1, 8, 1, 1} pads a row of three pixels with two channels from 6
  // to 8 values. The last row gets no padding behind it, so the buffer may end with its last
  // value.
  Alignment alignment = kNoAlignment;
};

// A net that is a single tensor.
struct Trip {
  const char* name;
  Port tensor;
  Side from, to;
  Result result = kOk;
};

void expectTrip(const Trip& trip) {
  SCOPED_TRACE(trip.name);
  ModelBuilder builder;
  // The input value is passed straight on as the output, with no layer in between.
  builder.output(builder.input(trip.tensor.dims, trip.tensor.encoding));
  BoundNet bound(builder.finish());
  VynNet* net = bound.net();
  const Bytes inputBytes(trip.from.values.begin(), trip.from.values.end());
  Floats floats(trip.to.values.size(), _);
  Bytes bytes(floats.begin(), floats.end());
  // The cast gives both branches of the conditional one type, since a byte pointer and a float
  // pointer have none in common.
  mf_Vyn_SetInputBuffer(net, 0,
                        trip.from.type == kU8 ? static_cast<const void*>(inputBytes.data())
                                              : trip.from.values.data());
  mf_Vyn_SetInputDataType(net, 0, trip.from.type);
  mf_Vyn_SetInputLayout(net, 0, trip.from.layout);
  mf_Vyn_SetInputAlign(net, 0, trip.from.alignment.data());
  mf_Vyn_SetOutputBuffer(net, 0,
                         trip.to.type == kU8 ? static_cast<void*>(bytes.data()) : floats.data());
  mf_Vyn_SetOutputDataType(net, 0, trip.to.type);
  mf_Vyn_SetOutputLayout(net, 0, trip.to.layout);
  mf_Vyn_SetOutputAlign(net, 0, trip.to.alignment.data());
  EXPECT_EQ(mf_Vyn_Forward(net, nullptr), trip.result);
  // Bytes are widened to floats so that one list of expected values serves both types. This check
  // also runs after a refused pass.
  EXPECT_EQ(trip.to.type == kU8 ? Floats(bytes.begin(), bytes.end()) : floats, trip.to.values);
}

// The tensor itself is stored as bytes in the given layout, so a row can make it differ from the
// layout of either buffer.
Port image(Layout layout, int height, int width, int channels = 2) {
  return {{1, channels, height, width}, {kU8, 1, 0, layout}};
}

TEST(UserBuffers, ValuesFindTheirPlacesInEveryLayout) {
  constexpr Layout kPlanar = VYN_LAYOUT_NCHW, kMixed = VYN_LAYOUT_NHWC, kNV21 = VYN_LAYOUT_NV21,
                   kNV12 = VYN_LAYOUT_NV12;
  // Swapping pairs touches only the bytes behind the luma plane. In the 2x3 image these are 6, 7
  // and 8: the pair becomes 7, 6, and the 8, left without a partner by the odd width, stays where
  // it is. In the 4:2:0 row an alignment of 4 leaves the 8 luma bytes as they are but pads the
  // first chroma plane of 2, so the second starts at byte 12.
  const Trip trips[] = {
      {"padded planes",
       {{2, 2, 1, 1}},
       {kFloat, kPlanar, {1, 0, 2, 0, 0, 0, 0, 0, 3, 0, 4}, {1, 2, 8, 1}},
       {kFloat, kNV21, {1, _, 2, _, 3, _, 4}, {2, 1, 8, 1}}},
      {"bytes to floats",
       {{1, 3, 1, 2}},
       {kU8, kMixed, {1, 2, 3, 0, 4, 5, 255}, {4, 1, 1, 1}},
       {kFloat, kPlanar, {1, 4, 2, 5, 3, 255}}},
      {"interleaved floats",
       {{2, 2, 1, 1}},
       {kFloat, kMixed, {1, 2, 3, 4}},
       {kFloat, kMixed, {1, 2, _, _, 3, 4}, {1, 1, 4, 1}}},
      {"interleaved bytes",
       {{1, 2, 2, 3}, kBytes},
       {kU8, kPlanar, counting(12)},
       {kU8, kMixed, {0, 6, 1, 7, 2, 8, _, _, 3, 9, 4, 10, 5, 11}, {1, 8, 1, 1}}},
      {"pairs swapped on the way in",
       image(kNV12, 2, 3),
       {kU8, kNV21, counting(9)},
       {kU8, kNV12, {0, 1, 2, 3, 4, 5, 7, 6, 8}}},
      {"and on the way out",
       image(kNV21, 2, 2),
       {kU8, kNV21, counting(6)},
       {kU8, kNV12, {0, 1, _, _, 2, 3, _, _, 5, 4}, {4, 1, 1, 1}}},
      {"4:2:0 planes",
       image(VYN_LAYOUT_YV12, 2, 4),
       {kU8, VYN_LAYOUT_YV12, counting(12)},
       {kU8, VYN_LAYOUT_I420, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, _, _, 10, 11}, {1, 4, 1, 1}}},
      {"4:2:2 planes",
       image(VYN_LAYOUT_YUV422P, 3, 4),
       {kU8, VYN_LAYOUT_YUV422P, counting(24)},
       {kU8, VYN_LAYOUT_YUV422P, counting(24)}},
      {"4:2:2 rows side by side",
       image(VYN_LAYOUT_YUV422P, 2, 2),
       {kU8, VYN_LAYOUT_YUV422P, counting(8)},
       {kU8, kPlanar, counting(8)}},
      {"packed 4:2:2",
       image(VYN_LAYOUT_YUYV, 2, 2, 1),
       {kU8, VYN_LAYOUT_YUYV, {1, 2, 0, 0, 3, 4}, {4, 1, 1, 1}},
       {kU8, VYN_LAYOUT_YUYV, {1, 2, 3, 4}}},
      {"no items", {{0, 1, 2, 2}}, {kFloat}, {kFloat}},

      {"floats into bytes", {{}, kBytes}, {kFloat}, {kU8}, kErrUnsupported},
      {"floats out of bytes", {{}, kBytes}, {kU8}, {kFloat}, kErrUnsupported},
      {"bytes out of floats", {}, {kFloat}, {kU8}, kErrUnsupported},
      {"no type", {}, {VYN_DATATYPE_NONE}, {kFloat}, kErrArgument},
      {"an image of floats", {}, {kFloat, kNV21}, {kFloat}, kErrUnsupported},
      {"an image into floats", {}, {kU8, kNV21}, {kFloat}, kErrArgument},
      {"unknown layout", {{}, kBytes}, {kU8, Layout{27}}, {kU8}, kErrUnsupported},
      {"wrong channels in", image(kNV21, 2, 2, 3), {kU8, kNV21}, {kU8}, kErrArgument},
      {"wrong channels out", image(kPlanar, 2, 2), {kU8}, {kU8, VYN_LAYOUT_YUYV}, kErrArgument},
      {"pairs into planes", image(kPlanar, 2, 2), {kU8, kNV21}, {kU8}, kErrUnsupported},
      {"NV21 out of NV12", image(kNV12, 2, 2), {kU8, kNV12}, {kU8, kNV21}, kErrUnsupported},
  };
  for (const Trip& trip : trips) expectTrip(trip);
}

}  // namespace
}  // namespace lowlux::vynet
