#include "gloaming/denoise/guided/guided_filter.h"

#include <cmath>
#include <functional>
#include <tuple>

#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/guided/guided_passes.h"
#include "kernels/window_sums.h"

namespace lowlux::gloaming {
namespace {

using Channel = GuidedFilterContext::Channel;
using FloatPlanes = std::array<OwnedPlane<float>, 3>;

// Where an entry of a symmetric 3 x 3 matrix lies in its upper triangle.
constexpr int kEntryOf[3][3] = {{0, 1, 2}, {1, 3, 4}, {2, 4, 5}};

constexpr auto kPlusProduct = [](float sum, float a, float b) { return sum + a * b; };
constexpr auto kMinusProduct = [](float sum, float a, float b) { return sum - a * b; };

int channelsOf(const ImageRecord& image) {
  return image.u32Format == kGray8 ? 1 : image.u32Format == kBgr24 ? 3 : 0;
}

bool hasPixels(const ImageRecord& image) {
  return image.ppu8Plane[0] && image.i32Width > 0 && image.i32Height > 0 && image.i32Pitch[0] > 0;
}

// Steps that make a new plane.
struct Passes {
  MemoryManager* memory;
  ThreadPool* pool;
  int radius;

  template <typename T>
  OwnedPlane<float> boxMean(Plane<T> plane) const {
    OwnedPlane<float> mean(memory, plane.size());
    GuidedFilterBoxMean(memory, pool, plane, mean, radius);
    return mean;
  }

  Channel channel(const ImageRecord& image, int index, Size reducedSize) const {
    Channel result{{memory, sizeOf(image)}, {memory, reducedSize}, {}};
    const Plane<u8> pixels = planeOf(image, 0);
    forRows(pool, pixels.height, [&, step = channelsOf(image)](int y) {
      const u8* samples = pixels.row(y) + index;
      u8* alone = result.full.row(y);
      for (int x = 0, width = result.full.width; x < width; ++x) alone[x] = samples[x * step];
    });
    GuidedFilterDownsample(memory, pool, result.full, result.reduced);
    result.mean = boxMean(result.reduced);
    return result;
  }

  // In each window, plus `eps`.
  OwnedPlane<float> covariance(const Channel& a, const Channel& b, float eps = 0) const {
    OwnedPlane<float> result(memory, a.reduced.size());
    const Window window{radius, radius};
    const auto formula = [mean = BoxMean<float>(window), eps](i32 products, float meanA,
                                                              float meanB) {
      return (mean(products) - meanA * meanB) + eps;
    };
    forBands(pool, result.height, [&](Range rows) {
      const Buffer<u16> products(memory, result.width);
      const auto productRow = [&](int y) {
        mapRow(products.data(), result.width, std::multiplies<>(), a.reduced.row(y),
               b.reduced.row(y));
        return products.data();
      };
      WindowSums<u16, i32> sums(memory, result.size(), productRow, window, rows.begin);
      for (int y = rows.begin; y < rows.end; ++y) {
        sums.next(result.row(y), formula, a.mean.row(y), b.mean.row(y));
      }
    });
    return result;
  }

  // The mean of all windows' coefficients, at the full size.
  OwnedPlane<float> spread(Plane<float> coefficients, Size full) const {
    OwnedPlane<float> mean = boxMean(coefficients);
    if (mean.size() == full) return mean;
    OwnedPlane<float> enlarged(memory, full);
    GuidedFilterUpsample(memory, pool, mean, enlarged);
    return enlarged;
  }
};

// A matrix that is all but singular becomes its adjugate.
constexpr auto kInvertSymmetric = [](float& s00, float& s01, float& s02, float& s11, float& s12,
                                     float& s22) {
  const float t00 = s11 * s22 - s12 * s12;
  const float t01 = s02 * s12 - s01 * s22;
  const float t02 = s01 * s12 - s02 * s11;
  const float t11 = s00 * s22 - s02 * s02;
  const float t12 = s01 * s02 - s00 * s12;
  const float t22 = s00 * s11 - s01 * s01;
  const float determinant = s02 * t02 + (s01 * t01 + s00 * t00);
  const float scale = std::abs(determinant) > 1e-6f ? 1 / determinant : 1;
  s00 = t00 * scale;
  s01 = t01 * scale;
  s02 = t02 * scale;
  s11 = t11 * scale;
  s12 = t12 * scale;
  s22 = t22 * scale;
};

void invertCovariances(const Passes& passes, GuidedFilterContext& context, float eps) {
  auto& entries = context.inverse;
  for (int i = 0; i < context.guideChannels; ++i) {
    for (int j = i; j < context.guideChannels; ++j) {
      entries[kEntryOf[i][j]] =
          passes.covariance(context.guide[i], context.guide[j], i == j ? eps : 0);
    }
  }
  if (context.guideChannels == 1) {
    return mapInBands(
        passes.pool, entries[0], [](float value) { return 1 / value; }, entries[0]);
  }
  forBands(passes.pool, entries[0].height, [&](Range rows) {
    std::apply([&](const auto&... entry) { forEachSample(kInvertSymmetric, entry.rows(rows)...); },
               entries);
  });
}

// Gives the slopes of each window's function, one for each channel of the guide, and turns the
// input's means into the intercepts.
FloatPlanes fitWindows(const Passes& passes, const GuidedFilterContext& context,
                       const Channel& input) {
  FloatPlanes covariances;
  FloatPlanes slopes;
  for (int c = 0; c < context.guideChannels; ++c) {
    covariances[c] = passes.covariance(input, context.guide[c]);
    slopes[c] = OwnedPlane<float>(passes.memory, input.mean.size());
  }
  const int width = input.mean.width;
  forRows(passes.pool, input.mean.height, [&](int y) {
    float* intercept = input.mean.row(y);
    for (int c = 0; c < context.guideChannels; ++c) {
      float* slope = slopes[c].row(y);
      std::fill_n(slope, width, 0.f);
      for (int other = 0; other < context.guideChannels; ++other) {
        mapRow(slope, width, kPlusProduct, slope, covariances[other].row(y),
               context.inverse[kEntryOf[c][other]].row(y));
      }
      mapRow(intercept, width, kMinusProduct, intercept, slope, context.guide[c].mean.row(y));
    }
  });
  return slopes;
}

OwnedPlane<float> filterChannel(const Passes& passes, const GuidedFilterContext& context,
                                Channel input) {
  const FloatPlanes slopes = fitWindows(passes, context, input);
  OwnedPlane<float> result = passes.spread(input.mean, input.full.size());
  for (int c = 0; c < context.guideChannels; ++c) {
    const OwnedPlane<float> slope = passes.spread(slopes[c], result.size());
    mapInBands(passes.pool, result, kPlusProduct, result, slope, context.guide[c].full);
  }
  return result;
}

void writeChannel(ThreadPool* pool, ConstPlane<float> result, const ImageRecord& output,
                  int index) {
  const Plane<u8> pixels = planeOf(output, 0);
  if (channelsOf(output) == 1) {
    return mapInBands(
        pool, pixels, [](float value) { return truncateTo<u8>(value + 0.5f); }, result);
  }
  forRows(pool, result.height, [&](int y) {
    for (int x = 0; x < result.width; ++x) {
      pixels.at(3 * x + index, y) = truncateTo<u8>(result.at(x, y));
    }
  });
}

}  // namespace

Result GuidedFilterCreate(MemoryManager* memory, GuidedFilterContext& context,
                          GuidedFilterMode mode) {
  if (mode != GuidedFilterMode::kFullSize && mode != GuidedFilterMode::kSubsampled) {
    return kInvalidArgument;
  }
  context = {.memory = memory, .mode = mode};
  return kOk;
}

Result GuidedFilterPrepare(ThreadPool* pool, GuidedFilterContext& context, const ImageRecord& guide,
                           const GuidedFilterParams& params, int inputChannels) {
  if (inputChannels != 1 && inputChannels != 3) return kInvalidArgument;
  if (channelsOf(guide) == 0) return kUnsupported;
  const int factor = context.mode == GuidedFilterMode::kSubsampled ? params.subsample : 1;
  if (!hasPixels(guide) || !(params.eps > 0) || params.radius < 1 || factor < 1 ||
      factor > std::min(guide.i32Width, guide.i32Height)) {
    return kInvalidArgument;
  }

  GuidedFilterContext prepared{.memory = context.memory,
                               .mode = context.mode,
                               .radius = params.radius / factor,
                               .guideChannels = channelsOf(guide),
                               .inputChannels = inputChannels};
  const Passes passes{prepared.memory, pool, prepared.radius};
  const Size reduced{guide.i32Width / factor, guide.i32Height / factor};
  for (int c = 0; c < prepared.guideChannels; ++c) {
    prepared.guide[c] = passes.channel(guide, c, reduced);
  }
  invertCovariances(passes, prepared, params.eps);
  context = std::move(prepared);
  return kOk;
}

Result GuidedFilterRun(ThreadPool* pool, const GuidedFilterContext& context,
                       const ImageRecord& input, const ImageRecord& output) {
  if (channelsOf(input) == 0 && channelsOf(output) == 0) return kUnsupported;
  const Channel& guide = context.guide[0];
  if (input.u32Format != output.u32Format || !hasPixels(input) || !hasPixels(output) ||
      sizeOf(input) != sizeOf(output) || input.i32Pitch[0] != output.i32Pitch[0] ||
      sizeOf(input) != guide.full.size() || channelsOf(input) != context.inputChannels) {
    return kInvalidArgument;
  }
  const Passes passes{context.memory, pool, context.radius};
  for (int k = 0; k < context.inputChannels; ++k) {
    const OwnedPlane<float> result =
        filterChannel(passes, context, passes.channel(input, k, guide.reduced.size()));
    writeChannel(pool, result, output, k);
  }
  return kOk;
}

}  // namespace lowlux::gloaming
