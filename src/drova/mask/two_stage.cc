/*
 * Cuts the subject out of a picture with two nets, either over the whole subject or around the
 * head of one face. The first net's background probabilities are thresholded into a trimap, a box
 * is chosen, and the second net sees the picture and the trimap inside that box. Its answer
 * replaces just the levels that are neither 0 nor 255, and the result is scaled back into the
 * box's place in the output. Boxes include their right and bottom edges here, so they pass through
 * exclusive() before a size is taken.
 */
#include "drova/mask/two_stage.h"

#include "drova/mask/image_helpers.h"
#include "drova/mask/net_buffers.h"
#include "toolkit/filter/neighbourhood.h"

namespace lowlux::drova {
namespace {

constexpr u8 kSure = 255;
constexpr u8 kUncertain = 127;
// A pixel is surely the subject where the background's probability is below the first of these, and
// possibly where it is below the second.
constexpr double kSureBelow = 0.14;
constexpr double kPossibleBelow = 0.85;
// Well under 127, so that edge levels which a blending resize can leave between 0 and 127 still
// count as subject.
constexpr u8 kLeastOfSubject = 31;  // in the resized trimap
constexpr u8 kLeastOfHead = 81;     // in the second net's answer

// Truncates, so 0.5 gives 127 and 255 takes a full 1.0.
u8 byteOf(float fraction) { return truncateTo<u8>(fraction * 255); }
float fractionOf(u8 value) { return value / 255.f; }

// The probabilities of background and subject.
Result runFirstStage(NnModelContext& context, ConstPlane<u8> picture, nn::Tensor<float> classes) {
  OwnedPlane<u8> small = newPicture(context.memory, context.firstStage);
  NnResizeRgb24(picture, small);
  const FloatPlanes planes = fractionsOf(context.memory, small, kColours);
  const Result result = runNet(context.net, std::array{netBuffer(context.inputNames[0], planes)},
                               netBuffer(context.outputName, classes), context.taskMode);
  // Softmax makes the two scores of a pixel add up to 1, which the fixed limits in drawTrimap()
  // rely on.
  if (result == kOk) NnChannelSoftmax(classes);
  return result;
}

// Of any size. The uncertain band is widened by two pixels outwards and by one inwards.
Result drawTrimap(MemoryManager* memory, ConstPlane<float> background, bool dropsSpecks,
                  Plane<u8> trimap) {
  // Away from edges, a background share of 0.1 passes both limits and ends as 255, 0.5 passes one
  // and ends as 127, and 0.9 passes neither and ends as 0.
  const auto below = [&](double limit) {
    return mappedPlane<u8>(
        memory, [limit](float p) { return p < limit ? 255 : 0; }, background);
  };
  OwnedPlane<u8> possible = below(kPossibleBelow);
  OwnedPlane<u8> sure = below(kSureBelow);
  OwnedPlane<u8> work(memory, background.size());
  if (dropsSpecks) NnRemoveSmallComponents(memory, possible);
  if (const Result failure = toolkit::ImgMax3x3(possible, possible, work)) return failure;
  // A 3 by 3 maximum grows the mask by one pixel, hence the second pass. The pixels are those of
  // the first net's size, so the band scales with the trimap.
  toolkit::ImgMax3x3(possible, possible, work);
  toolkit::ImgMin3x3(sure, sure, work);
  const auto level = [](u8 isSure, u8 isPossible) {
    return isSure ? kSure : isPossible ? kUncertain : 0;
  };
  const OwnedPlane<u8> levels = mappedPlane<u8>(memory, level, sure, possible);
  return resizePlane(memory, levels, trimap);
}

// Answers below `least` become 0.
Result runSecondStage(NnModelContext& context, ConstPlane<u8> picture, ConstPlane<u8> trimap,
                      const Rect& box, u8 least, Plane<u8> fine) {
  MemoryManager* const memory = context.memory;
  OwnedPlane<u8> crop = newPicture(memory, fine.size());
  NnCropResizeRgb24(picture, box, crop);
  // `fine` holds the cropped trimap first: it feeds the net and is then read again by settled().
  // If the net fails, the caller is left with that crop.
  if (const Result failure = NnCropResizePlane(memory, trimap, box, fine)) return failure;
  const FloatPlanes colours = fractionsOf(memory, crop, kColours);
  const FloatPlanes levels = fractionsOf(memory, fine, 1);
  FloatPlanes answer = newPlanes(memory, 1, fine.size());
  const std::array inputs = {netBuffer(context.inputNames[1], colours),
                             netBuffer(context.inputNames[2], levels)};
  if (const Result failure =
          runNet(context.secondNet, inputs, netBuffer(context.secondOutputName, answer),
                 context.taskMode)) {
    return failure;
  }
  const auto settled = [least](u8 level, float share) -> u8 {
    // With `least` at 81, a share of 0.3 gives 76 and becomes 0, while 0.5 stays 127.
    if (level == 0 || level == kSure) return level;
    return byteOf(share) < least ? 0 : byteOf(share);
  };
  mapSamples(fine, settled, fine, answer.plane(0));
  return kOk;
}

// Replaces what the output holds inside the box and leaves the rest alone.
Result paste(MemoryManager* memory, ConstPlane<u8> fine, const Rect& box, Plane<float> output) {
  OwnedPlane<u8> resized(memory, exclusive(box).size());
  if (const Result failure = resizePlane(memory, fine, resized)) return failure;
  mapSamples(output.crop(exclusive(box)), fractionOf, resized);
  return kOk;
}

Rect subjectBox(ConstPlane<u8> trimap) {
  // Starts inside out, so the first hit sets all four edges. Without a hit, right and bottom stay
  // -1, which the caller sees as an empty box.
  Rect box{trimap.width, trimap.height, -1, -1};
  for (int y = 0; y < trimap.height; ++y) {
    for (int x = 0; x < trimap.width; ++x) {
      if (trimap.at(x, y) < kLeastOfSubject) continue;
      // Rows are walked downwards, so the current y is the bottom edge so far. Hits at (3, 2) and
      // (5, 7) give {3, 2, 5, 7}.
      box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x), y};
    }
  }
  return box;
}

// With room for the hair and the neck.
Rect headBox(const Rect& face, Size picture) {
  // The right and bottom margins are taken from the already widened extent. A face from 300 to 450
  // both ways, with width() and height() of 150, gets left and top 200, right 616 and bottom 550,
  // before the clamp to the last pixel.
  const int left = truncateTo<int>(std::max(0.0, face.left - face.width() / 1.5));
  const int top = truncateTo<int>(std::max(0.0, face.top - face.height() / 1.5));
  return {left, top,
          std::min(truncateTo<int>(face.right + (face.right - left) / 1.5), picture.width - 1),
          std::min(truncateTo<int>(face.bottom + (face.bottom - top) / 2.5), picture.height - 1)};
}

}  // namespace

Result NnModelForwardTwoStage(NnModelContext& context, ConstPlane<u8> picture,
                              Plane<float> output) {
  MemoryManager* const memory = context.memory;
  FloatPlanes classes = newPlanes(memory, 2, context.firstStage);
  if (const Result failure = runFirstStage(context, picture, classes)) return failure;
  OwnedPlane<u8> trimap(memory, output.size());
  if (const Result failure = drawTrimap(memory, classes.plane(0), false, trimap)) return failure;

  // Cleared before the box is tested, so a picture without a subject gives all zeros and kOk.
  fillPlane(output, 0.f);
  const Rect box = subjectBox(trimap);
  if (exclusive(box).empty()) return kOk;
  OwnedPlane<u8> fine(memory, context.secondStage);
  // One box crops both the picture and the trimap, so the two must share coordinates. A least of 0
  // keeps every answer.
  if (const Result failure = runSecondStage(context, picture, trimap, box, 0, fine)) return failure;
  return paste(memory, fine, box, output);
}

Result NnModelForwardFaceRefine(NnModelContext& context, ConstPlane<u8> picture, Plane<u8> coarse,
                                Plane<u8> fine, Rect& box) {
  MemoryManager* const memory = context.memory;
  FloatPlanes classes = newPlanes(memory, 2, context.firstStage);
  if (const Result failure = runFirstStage(context, picture, classes)) return failure;
  const OwnedPlane<u8> subject = mappedPlane<u8>(memory, byteOf, classes.plane(1));
  if (const Result failure = resizePlane(memory, subject, coarse)) return failure;

  // Set before the early returns, because NnModelForwardFace() takes a box equal to Rect{} to mean
  // that there is nothing to paste.
  box = {};
  fillPlane(fine, 0);
  if (context.faces.empty()) return kOk;
  const auto areaOf = [](const Rect& face) { return face.size().area(); };
  // Of several faces with the same largest area, the first is taken.
  const Rect head = headBox(*std::ranges::max_element(context.faces, {}, areaOf), coarse.size());
  if (exclusive(head).empty()) return kOk;
  box = head;
  OwnedPlane<u8> trimap(memory, coarse.size());
  if (const Result failure = drawTrimap(memory, classes.plane(0), true, trimap)) return failure;
  return runSecondStage(context, picture, trimap, box, kLeastOfHead, fine);
}

Result NnModelForwardFace(NnModelContext& context, ConstPlane<u8> picture, Plane<float> output) {
  OwnedPlane<u8> coarse(context.memory, output.size());
  OwnedPlane<u8> fine(context.memory, context.secondStage);
  Rect box;
  if (const Result failure = NnModelForwardFaceRefine(context, picture, coarse, fine, box)) {
    return failure;
  }
  mapSamples(output, fractionOf, coarse);
  return box == Rect{} ? kOk : paste(context.memory, fine, box, output);
}

}  // namespace lowlux::drova
