// The Input and Output kernels. They are mirror images, so the layouts are written once, for a Move
// that copies one way or the other. Quantised values pass as they are.
#include "base/table.h"
#include "nn/layout/strided_copy.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

using nn::Shape;
using nn::Strided;

// Copies from the user's buffer to the tensor. The two element types are separate so that bytes
// can fill a float tensor.
struct IntoTensor {
  template <typename User, typename T>
  void operator()(Strided<User> user, Strided<T> tensor, Shape extent) const {
    nn::copyStrided(user, tensor, extent);
  }
};

// The other direction, with a single element type: output is never converted.
struct OutOfTensor {
  template <typename T>
  void operator()(Strided<T> user, Strided<T> tensor, Shape extent) const {
    nn::copyStrided(tensor, user, extent);
  }
};

// Planar or interleaved: the first alignment word rounds up the innermost run, and so on outwards.
template <typename User, typename T, typename Move>
void moveChannels(const UserBuffer& buffer, const VynTensor& tensor, Move move) {
  const bool interleaved = buffer.layout == VYN_LAYOUT_NHWC;
  const nn::AxisOrder order = interleaved ? nn::kChannelsLast : nn::kChannelsFirst;
  // The extent and the steps follow the buffer's order, outermost axis first. For NHWC the fields
  // named channels, height and width therefore hold rows, columns and channels.
  const Shape extent = nn::reordered(shapeOf(tensor), order);
  // Alignment counts values, not bytes. Three planar channels of 2x5 with alignments 4, 16 and 1
  // give runs of 8, planes of 16 and items of 48 values.
  const i64 inner = alignUp(extent.width, buffer.alignment[0]);
  const i64 middle = alignUp(inner * extent.height, buffer.alignment[1]);
  const i64 item = alignUp(middle * extent.channels, buffer.alignment[2]);
  for (int n = 0; n < tensor.dims.n; ++n) {
    const Strided<User> user = {static_cast<User*>(buffer.data) + n * item, {middle, inner, 1}};
    move(user, nn::strided(itemOf<T>(tensor, n), order), extent);
  }
}

// Copies chroma whose two components are interleaved, in half as many rows as the plane has. If
// buffer and tensor hold the pair in opposite order, the bytes of each pair trade places.
template <typename Move>
void moveChromaPairs(Strided<u8> user, nn::Tensor<u8> chroma, bool swap, Move move) {
  const int rows = chroma.height / 2;
  // Without a swap this is 0, so the first move copies nothing and the second takes whole rows.
  // With a swap, an odd width leaves its last byte to the second move: of 5 bytes, 4 are swapped.
  const int swapped = swap ? roundDown(chroma.width, 2) : 0;
  // The user side starts at byte 1 and steps back within each pair, so its bytes 1, 0, 3, 2 meet
  // the tensor's 0, 1, 2, 3.
  move(Strided<u8>{user.data + 1, {user.steps[1], 2, -1}},
       Strided<u8>{chroma.data, {chroma.rowPitch, 2, 1}}, {rows, swapped / 2, 2});
  user.data += swapped;
  chroma.data += swapped;
  move(user, nn::strided(chroma), {1, rows, chroma.width - swapped});
}

// Each of the two planes takes half of the tensor's channel. Where there are as many chroma rows as
// luma rows, two of them lie side by side.
template <typename Move>
void moveChromaPlanes(const UserBuffer& buffer, u8* user, nn::Tensor<u8> chroma, Move move) {
  const int width = chroma.width / 2;
  const int sideBySide = buffer.layout == VYN_LAYOUT_YUV422P ? 2 : 1;
  const int rows = chroma.height * sideBySide / 2;
  // Chroma rows are aligned by themselves, not taken as half a luma row: with 10 columns and an
  // alignment of 4, luma rows take 12 bytes and chroma rows 8.
  const i64 rowPitch = alignUp(width, buffer.alignment[0]);
  const i64 planePitch = alignUp(rowPitch * rows, buffer.alignment[1]);
  for (int y = 0; y < rows; ++y) {
    // For an image of 8 columns and 4 rows, a chroma row is 4 wide. In YUV422P, user rows 0 to 3
    // meet tensor row 0 left, row 0 right, row 1 left and row 1 right. In the other planar layouts
    // there are two user rows, at the start of tensor rows 0 and 1.
    u8* place = chroma.row(0, y / sideBySide) + y % sideBySide * width;
    // One move serves both planes, which are planePitch apart in the buffer and half a plane apart
    // in the tensor; without gaps the second starts at row 2 in that example.
    move(Strided<u8>{user + y * rowPitch, {planePitch, 0, 1}},
         Strided<u8>{place, {chroma.planePitch / 2, 0, 1}}, {2, 1, width});
  }
}

// Channel 0 of the tensor is the luma, channel 1 the chroma.
template <typename Move>
void moveYuv(const UserBuffer& buffer, const VynTensor& tensor, Move move) {
  const i64 rowPitch = alignUp(tensor.dims.w, buffer.alignment[0]);
  const i64 lumaSize = alignUp(rowPitch * tensor.dims.h, buffer.alignment[1]);
  for (int n = 0; n < tensor.dims.n; ++n) {
    const auto item = itemOf<u8>(tensor, n);
    // Items lie two luma planes apart, even where the chroma fills only half of the second: with
    // alignments of 1, an NV12 image of 640x480 uses 460800 of its 614400 bytes.
    Strided<u8> user = {
        static_cast<u8*>(buffer.data) + n * alignUp(2 * lumaSize, buffer.alignment[2]),
        {0, rowPitch, 1}};
    move(user, nn::strided(item), {1, item.height, item.width});
    user.data += lumaSize;
    if (isSemiPlanar(buffer.layout)) {
      // The callers' checks let two different layouts through only as a pair of NV12 and NV21, so
      // unequal means swapped.
      moveChromaPairs(user, item.channel(1), buffer.layout != tensor.layout, move);
    } else {
      moveChromaPlanes(buffer, user.data, item.channel(1), move);
    }
  }
}

// What an image layout needs, and what each direction says if it does not get it.
struct ImageLayout {
  Layout layout;
  int channels;
  const char* inputComplaint;
  const char* outputComplaint;
};

constexpr char kBadSemiPlanar[] = "[ERROR] Wrong channel size in NV21 or NV12 format!";
constexpr char kBadPlanarInput[] = "[ERROR] Wrong channel size in YV12 or I420 format!";
constexpr char kBadPlanarOutput[] = "[ERROR] Wrong channel size in YV12 format!";
// NCHW and NHWC have no row here, so they are accepted by isChannels instead and no channel count
// is demanded of them.
constexpr ImageLayout kImageLayouts[] = {
    {VYN_LAYOUT_NV21, 2, kBadSemiPlanar, kBadSemiPlanar},
    {VYN_LAYOUT_NV12, 2, kBadSemiPlanar, kBadSemiPlanar},
    {VYN_LAYOUT_YV12, 2, kBadPlanarInput, kBadPlanarOutput},
    {VYN_LAYOUT_I420, 2, kBadPlanarInput, kBadPlanarOutput},
    {VYN_LAYOUT_YUV422P, 2, "[ERROR] Wrong channel size in YUV422P format!",
     "[ERROR] Wrong channel size in YUV422P format of output!"},
    {VYN_LAYOUT_YUYV, 1, "[ERROR] The YUYV's channel size is wrong in input layer!",
     "[ERROR] The channel size of output of YUYV is wrong!"},
};

bool isChannels(Layout layout) { return layout == VYN_LAYOUT_NCHW || layout == VYN_LAYOUT_NHWC; }

// The copy itself, once the layout has been checked.
template <typename User, typename T, typename Move>
Result transfer(const UserBuffer& buffer, const VynTensor& tensor, Move move) {
  // Comes before the null test, so an empty tensor succeeds even without a buffer.
  if (tensor.dims.n == 0 || shapeOf(tensor).count() == 0) return kOk;
  if (!buffer.data) return kErrArgument;
  // YUYV has one channel, so it is copied below as a single plane.
  if (isU8(tensor) && !isChannels(buffer.layout) && tensor.dims.c == 2) {
    moveYuv(buffer, tensor, move);
  } else {
    moveChannels<User, T>(buffer, tensor, move);
  }
  return kOk;
}

Result readBytes(const UserBuffer& buffer, const VynTensor& tensor) {
  const ImageLayout* image = findRow(kImageLayouts, &ImageLayout::layout, buffer.layout);
  if (!image && !isChannels(buffer.layout)) {
    return report(kErrUnsupported, thisFile(), "Error: Unsupported Data Layout (%d).",
                  buffer.layout);
  }
  if (image && tensor.dims.c != image->channels) {
    return report(kErrArgument, thisFile(), "%s", image->inputComplaint);
  }
  // Pairs can be swapped on the way but not split into planes, so a semi-planar buffer needs a
  // semi-planar tensor.
  if (isSemiPlanar(buffer.layout) && !isSemiPlanar(tensor.layout)) {
    return report(kErrUnsupported, thisFile(),
                  "[ERROR] Unsupported data layout transform in Input OpEnv!");
  }
  return transfer<u8, u8>(buffer, tensor, IntoTensor{});
}

Result writeBytes(const UserBuffer& buffer, const VynTensor& tensor) {
  const ImageLayout* image = findRow(kImageLayouts, &ImageLayout::layout, buffer.layout);
  if (!image && !isChannels(buffer.layout)) {
    return report(kErrUnsupported, thisFile(), "[ERROR] Unsupported Layout of Output Data (%d).",
                  buffer.layout);
  }
  if (image && tensor.dims.c != image->channels) {
    return report(kErrArgument, thisFile(), "%s", image->outputComplaint);
  }
  // Narrower than on input: an NV21 tensor can leave as NV12, but an NV12 tensor cannot leave as
  // NV21.
  if (isSemiPlanar(buffer.layout) && tensor.layout != buffer.layout &&
      tensor.layout != VYN_LAYOUT_NV21) {
    return report(kErrUnsupported, thisFile(),
                  "[ERROR] Unsupported data layout transform in Output OpEnv!");
  }
  return transfer<u8, u8>(buffer, tensor, OutOfTensor{});
}

}  // namespace

Result Input_OpEnv_Neon(const Layer& layer) {
  const auto& buffer = layer.params<UserBuffer>();
  const VynTensor& tensor = layer.output();
  const bool hasFloats = buffer.dataType == VYN_DATATYPE_FLOAT32;
  // A buffer without a type is accepted only if the tensor has none either, and nothing is copied.
  if (buffer.dataType == VYN_DATATYPE_NONE) {
    return tensor.dataType == VYN_DATATYPE_NONE ? kOk : kErrArgument;
  }
  // What passes is float to float, or bytes to a tensor whose type is tested next.
  if (hasFloats ? !isFloat(tensor) : buffer.dataType != VYN_DATATYPE_U8) {
    return report(kErrUnsupported, thisFile(), "Error: Unsupported Data Type in Input_OpEnv_Neon.");
  }
  if (isU8(tensor)) return readBytes(buffer, tensor);
  if (!isFloat(tensor) || (hasFloats && !isChannels(buffer.layout))) {
    return report(kErrUnsupported, thisFile(), "Error: Unsupported Data Layout.");
  }
  if (hasFloats) return transfer<float, float>(buffer, tensor, IntoTensor{});
  if (isChannels(buffer.layout)) return transfer<u8, float>(buffer, tensor, IntoTensor{});
  // Left over here are bytes in an image layout meant for a float tensor.
  return report(kErrArgument, thisFile(), "[ERROR] The data type of output.");
}

Result Output_OpEnv_Neon(const Layer& layer) {
  // A copy, because the item alignment may be overridden below.
  UserBuffer buffer = layer.params<UserBuffer>();
  const VynTensor& tensor = layer.input();
  if (buffer.dataType != tensor.dataType || !(isFloat(tensor) || isU8(tensor))) {
    return report(kErrUnsupported, thisFile(), "[ERROR] Unsupported Data Type in output.");
  }
  if (isU8(tensor)) return writeBytes(buffer, tensor);
  // Any other layout counts as planar, and planar floats have no gaps between the items.
  if (buffer.layout != VYN_LAYOUT_NHWC) buffer.alignment[2] = 1;
  return transfer<float, float>(buffer, tensor, OutOfTensor{});
}

}  // namespace lowlux::vynet
