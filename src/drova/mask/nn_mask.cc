/*
 * Finds the person in a frame with a single run of the premask network. ComputeNnMask checks the
 * format and the orientation, creates a model for this one call and passes both to computeMask.
 * There the whole frame is squeezed into the model's square and turned, the net's first two planes
 * become one plane of bytes, and that is turned back and resized to the mask. An I444 frame is
 * first given NV21 chroma.
 */
#include "drova/mask/nn_mask.h"

#include "drova/mask/image_helpers.h"
#include "drova/mask/net_buffers.h"
#include "kernels/turn.h"
#include "nn/values/exponential.h"

namespace lowlux::drova {
namespace {

// The V and U of an I444 frame as NV21 has them: pairs of the means of 2 x 2 pixels. The
// toolkit's converter would copy the luma too.
OwnedPlane<u8> chromaPairsOf(MemoryManager* memory, const ImageRecord& frame) {
  OwnedPlane<u8> pairs(memory, {frame.i32Width, frame.i32Height / 2});
  for (const int offset : {vOffset(kNv21), uOffset(kNv21)}) {
    const ConstPlane<u8> full = planeOf(frame, offset == uOffset(kNv21) ? 1 : 2);
    for (int y = 0; y < pairs.height; ++y) {
      const u8* upper = full.row(2 * y);
      const u8* lower = full.row(2 * y + 1);
      u8* out = pairs.row(y) + offset;
      for (int x = 0; x < pairs.width; x += 2) {
        // Adding 2 rounds to the nearest: 10, 10, 11 and 11 sum to 42, and 44 >> 2 is 11. The
        // frame's width must be even, or x + 1 would pass the end of the row at the last pair.
        out[x] = (upper[x] + upper[x + 1] + lower[x] + lower[x + 1] + 2) >> 2;
      }
    }
  }
  return pairs;
}

Result prepareInput(const ImageRecord& frame, int angle, const NnModelContext& model, u8* input) {
  if (frame.u32Format != kI444) return NnModelPrepareInput(frame, {}, angle, model, input);
  const OwnedPlane<u8> pairs = chromaPairsOf(model.memory, frame);
  // The copied record keeps the frame's luma and borrows `pairs`, which must outlive the call
  // below.
  ImageRecord nv21 = frame;
  nv21.u32Format = kNv21;
  nv21.ppu8Plane[1] = pairs.data;
  nv21.i32Pitch[1] = pairs.pitch;
  return NnModelPrepareInput(nv21, {}, angle, model, input);
}

float probabilityOfPerson(float background, float person) {
  constexpr float kSafeExponent = 80;
  const float larger = std::max(background, person);
  // Taking the same amount from both exponents leaves the quotient as it is. Unshifted, the powers
  // for 100 and 98 would exceed a float, and those for -110 and -112 would vanish and give 0 / 0.
  const float shift = std::abs(larger) > kSafeExponent ? larger : 0;
  const float power = nn::exp4(person - shift);
  return power / (power + nn::exp4(background - shift));
}

OwnedPlane<u8> stretchedProbabilities(MemoryManager* memory, nn::Tensor<float> classes) {
  const Plane<float> probabilities = classes.plane(0);
  mapSamples(probabilities, probabilityOfPerson, classes.plane(0), classes.plane(1));
  const auto range = std::ranges::minmax(classes.values(0));
  // Probabilities from 0.2 to 0.7 give a scale of 510, so 0.45 becomes 127. If all are equal, a
  // scale of 0 avoids the division by 0 and clears the mask.
  const float scale = range.max > range.min ? 255 / (range.max - range.min) : 0;
  const auto stretched = [=](float p) { return truncateTo<u8>(scale * (p - range.min)); };
  return mappedPlane<u8>(memory, stretched, probabilities);
}

// Half a source pixel further on than the nearest one.
int sourceOf(int index, int srcLength, int dstLength) {
  const float step = float(srcLength) / float(dstLength);
  // From 112 to 224 the step is 0.5: index 1 gives 1.25 and so 1, while index 223 gives 112.25,
  // which the limit brings back to 111.
  return std::min(truncateTo<int>(step * (index + 0.5f) + 0.5f), srcLength - 1);
}

// Most rows of an enlarged mask repeat the one above.
void resizeByPicking(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  Buffer<int> columns(memory, dst.width);
  for (int x = 0; x < dst.width; ++x) columns[x] = sourceOf(x, src.width, dst.width);
  // No source row equals the initial -1, so row 0 is picked and not copied from a row before the
  // mask.
  for (int y = 0, above = -1; y < dst.height; ++y) {
    const int row = sourceOf(y, src.height, dst.height);
    if (row == std::exchange(above, row)) {
      std::copy_n(dst.row(y - 1), dst.width, dst.row(y));
    } else {
      std::ranges::transform(columns, dst.row(y), [&](int x) { return src.at(x, row); });
    }
  }
}

Result computeMask(NnModelContext& model, const ImageRecord& frame, int angle, Plane<u8> mask) {
  MemoryManager* const memory = model.memory;
  const auto [size, channels] = model.config;
  OwnedPlane<u8> input = newPicture(memory, size);
  if (const Result failure = prepareInput(frame, angle, model, input.data)) return failure;
  FloatPlanes classes = newPlanes(memory, channels, size);
  if (const Result failure = NnModelRun(model, input.data, classes.view().data)) return failure;

  const OwnedPlane<u8> upright = stretchedProbabilities(memory, classes);
  OwnedPlane<u8> turnedBack(memory, size);  // the model is square
  // The input was turned clockwise by `angle`, and the rest of the circle undoes that: 90 needs
  // 270. The remainder turns 360 into 0 for an upright frame.
  turnPlane(upright, turnedBack, (360 - angle) % 360);
  resizeByPicking(memory, turnedBack, mask);
  return kOk;
}

}  // namespace

Result ComputeNnMask(MemoryManager* memory, const ImageRecord& frame, Plane<u8> mask,
                     OrientationCode orientation, NnModelInit init) {
  // chromaPairsOf relies on even sides; for these both remainders are 0.
  const bool isEvenI444 = frame.u32Format == kI444 && frame.i32Width % 2 + frame.i32Height % 2 == 0;
  if (!isValid(orientation) || !(isSemiPlanar420(frame.u32Format) || isEvenI444)) {
    return kUnsupported;
  }
  std::unique_ptr<NnModelContext> model;
  if (const Result failure = NnModelCreate(memory, kPremaskModel, init, model)) return failure;
  return reportingOutOfMemory(
      [&] { return computeMask(*model, frame, degreesOf(orientation), mask); });
}

}  // namespace lowlux::drova
