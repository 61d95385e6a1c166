/*
 * Compares the reduced planes of prepareFrameChroma with a reference that halves whole planes one
 * level at a time. Luma is halved three times and each chroma channel, which starts at half size,
 * twice, so the results have one size.
 */
#include "core/reduce/reduced_frame.h"

#include "support/plain_pyramid.h"
#include "support/test_memory.h"

namespace lowlux::test {
namespace {

OwnedPlane<u8> plainChannel(ConstPlane<u8> pairs, int offset) {
  auto channel = drawPlane<u8>({pairs.width / 2, pairs.height},
                               [&](int x, int y) { return pairs.at(2 * x + offset, y); });
  return plainReduction<u8>(plainReduction<u8>(channel).view());
}

TEST(ReducedFrame, EqualsWholeLevelsReducedInTurn) {
  const std::pair<Size, PixelFormat> kCases[] = {
      {{2, 2}, kNv12}, {{16, 8}, kNv21}, {{74, 26}, kNv12}, {{608, 408}, kNv21}};
  for (const auto& [size, format] : kCases) {
    auto luma = randomPlane<u8>(size, 0, 255);
    const auto pairs = randomPlane<u8>({size.width, size.height / 2}, 0, 255, 2, 10);
    const ImageRecord frame{
        format, size.width, size.height, {luma.data, pairs.data}, {luma.pitch, pairs.pitch}};
    TestMemory memory;
    const ReducedFrame reduced = prepareFrameChroma(&memory, frame);

    // The levels stay scaled by 16 and are divided only once, at the end: 1000 becomes 62.
    const auto q4 =
        plainReduction<i16>(plainReduction<i16>(plainReduction<i16>(luma, 16).view()).view());
    EXPECT_TRUE(samePlanes(reduced.lumaQ4, q4));
    EXPECT_TRUE(samePlanes(
        reduced.luma, drawPlane<u8>(q4.size(), [&](int x, int y) { return q4.at(x, y) / 16; })));
    // U is the second byte of a pair in kNv21 and the first in kNv12.
    EXPECT_TRUE(samePlanes(reduced.u, plainChannel(pairs, format == kNv21)));
    EXPECT_TRUE(samePlanes(reduced.v, plainChannel(pairs, format == kNv12)));
  }
}

}  // namespace
}  // namespace lowlux::test
