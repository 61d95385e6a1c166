/*
 * Checks the recursive smoothing filter bit for bit against a plain version, then its behaviour at
 * a strong edge. Each iteration runs along the rows and then the columns, forward and back, and a
 * sample is pulled less towards a neighbour the more their guide values differ.
 */
#include "imagelib/filters/domain_transform.h"

#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::wicken {
namespace {

using namespace test;

// Forward and back along one line of samples that lie `stride` apart.
void slowLine(const float* guide, float* image, int count, int stride, float stretch, float sigma) {
  const float rate = -std::sqrt(2.0) / sigma;
  const auto pull = [&](int to, int from) {
    const float distance = stretch * std::abs(guide[to * stride] - guide[from * stride]) + 1;
    // Squaring eight times gives (1 + d * rate / 256) ^ 256, close to exp(d * rate). Without the
    // floor at 0 a far neighbour's negative base would turn into a huge positive weight.
    float weight = std::max(distance * rate / 256 + 1, 0.0f);
    for (int power = 1; power < 256; power *= 2) weight *= weight;
    image[to * stride] += weight * (image[from * stride] - image[to * stride]);
  };
  for (int i = 1; i < count; ++i) pull(i, i - 1);
  for (int i = count - 2; i >= 0; --i) pull(i, i + 1);
}

TEST(DomainTransform, GivesTheBytesOfTheSlowFormWithTheImageAsItsOwnGuide) {
  constexpr float kSigmaS = 12, kSigmaR = 800;
  for (const Size size : {Size{1, 1}, {1, 9}, {9, 1}, {21, 8}, {35, 19}}) {
    for (int iterations = 0; iterations <= 3; ++iterations) {
      auto image = randomPlane<float>(size, 0, 1000);
      // The guide is a copy, so the slow form reads the original values while the image changes.
      auto guide = clonePlane(nullptr, image), expected = clonePlane(nullptr, image);
      // The widest pass comes first. For two iterations the sigmas are 10.73 and 5.37, whose
      // squares add up to 12 * 12.
      for (int i = iterations - 1; i >= 0; --i) {
        const float sigma =
            kSigmaS * std::sqrt(3.0) * (1 << i) / std::sqrt((1 << 2 * iterations) - 1);
        for (int y = 0; y < size.height; ++y) {
          slowLine(guide.row(y), expected.row(y), size.width, 1, kSigmaS / kSigmaR, sigma);
        }
        for (int x = 0; x < size.width; ++x) {
          // Stepping by size.width relies on rows that follow each other without padding.
          slowLine(guide.data + x, expected.data + x, size.height, size.width, kSigmaS / kSigmaR,
                   sigma);
        }
      }
      TestMemory memory;
      domainTransformFilter(&memory, image, image, iterations, kSigmaS, kSigmaR);
      EXPECT_TRUE(samePlanes(image, expected)) << iterations << " iterations";
    }
  }
}

TEST(DomainTransform, SmoothsUpToAHugeStepButNotAcrossIt) {
  const Size size{40, 20};
  const auto guide = drawPlane<float>(size, [](int x, int) { return x < 20 ? 0 : 1000; });
  auto image =
      drawPlane<float>(size, [&](int x, int y) { return guide.at(x, y) + ((x + y) % 2 ? 9 : -9); });
  // The step adds 3 * 1000 to the distance, which drives the weight across it to exactly 0.
  domainTransformFilter(nullptr, guide, image, 2, 3, 1);
  EXPECT_TRUE(samePlanes(image, guide, 2));
}

}  // namespace
}  // namespace lowlux::wicken
