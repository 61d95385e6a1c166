/*
 * Fits a linear function of the guide to the input in every window, then applies the averaged
 * functions to the guide at full size. Prepare splits and reduces the guide and keeps its means
 * and inverted covariances in the context, so that they serve every later Run. Run makes the same
 * channel planes for the input, and filterChannel turns each input channel into slopes and an
 * intercept, enlarges them and combines them with the guide. Run only reads the context and keeps
 * its own planes in locals.
 */
#include "gloaming/denoise/guided/guided_filter.h"

#include <functional>

#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/guided/guided_passes.h"
#include "gloaming/denoise/guided/pixel_passes.h"
#include "kernels/window_sums.h"

namespace lowlux::gloaming {
namespace {

using Channels = GuidedFilterContext::Channels;
using FloatPlanes = std::array<OwnedPlane<float>, 3>;

// 0 stands for a format that the filter does not take.
int channelsOf(const ImageRecord& image) {
  return image.u32Format == kGray8 ? 1 : image.u32Format == kBgr24 ? 3 : 0;
}

bool hasPixels(const ImageRecord& image) {
  return image.ppu8Plane[0] && image.i32Width > 0 && image.i32Height > 0 && image.i32Pitch[0] > 0;
}

// Steps that make a new plane.
struct Passes {
  MemoryManager* memory;
  int radius;

  template <typename T>
  OwnedPlane<float> boxMean(Plane<T> plane) const {
    OwnedPlane<float> mean(memory, plane.size());
    GuidedFilterBoxMean(memory, plane, mean, radius);
    return mean;
  }

  Channels channels(const ImageRecord& image, Size reducedSize) const {
    const int count = channelsOf(image);
    Channels result;
    for (int c = 0; c < count; ++c) result.full[c] = {memory, sizeOf(image)};
    GuidedFilterSplitChannels(planeOf(image, 0), std::span(result.full).first(count));
    for (int c = 0; c < count; ++c) {
      result.reduced[c] = {memory, reducedSize};
      // At equal sizes every fraction is 0 and this is a plain copy, so full-size mode needs no
      // path of its own.
      GuidedFilterDownsample(memory, result.full[c], result.reduced[c]);
      result.mean[c] = boxMean(result.reduced[c]);
    }
    return result;
  }

  // Of channel i of `a` and channel j of `b` in each window, plus `eps`. The products and their
  // means never fill a plane.
  OwnedPlane<float> covariance(const Channels& a, int i, const Channels& b, int j,
                               float eps = 0) const {
    OwnedPlane<float> result(memory, a.reduced[i].size());
    const Window window{radius, radius};
    // A covariance is the mean of the products less the product of the means. Both means exist
    // already, so only the products are summed here.
    const auto formula = [mean = BoxMean<float>(window), eps](i32 products, float meanA,
                                                              float meanB) {
      return covarianceOf(mean(products), meanA, meanB, eps);
    };
    forBands({0, result.height}, [&](Range rows) {
      // Each band has one such row, and every call of productRow overwrites it, so a returned
      // pointer holds its row only until the next call. The largest product, 255 x 255 = 65025,
      // fits u16.
      Buffer<u16> products(memory, result.width);
      const auto productRow = [&](int y) {
        mapRow(products.data(), result.width, std::multiplies<>(), a.reduced[i].row(y),
               b.reduced[j].row(y));
        return products.data();
      };
      WindowSums<u16, i32> sums(memory, result.size(), productRow, window, rows.begin);
      // next() is not told the row: the sums start at rows.begin and must be asked for every row
      // once, in order.
      for (int y = rows.begin; y < rows.end; ++y) {
        sums.next(result.row(y), formula, a.mean[i].row(y), b.mean[j].row(y));
      }
    });
    return result;
  }

  // The mean of all windows' coefficients, at the full size.
  OwnedPlane<float> spread(ConstPlane<float> coefficients, Size full) const {
    // The windows that contain a pixel are those centred within `radius` of it, so a second box
    // mean averages exactly their coefficients.
    OwnedPlane<float> mean = boxMean(coefficients);
    if (mean.size() == full) return mean;
    OwnedPlane<float> enlarged(memory, full);
    GuidedFilterUpsample(memory, mean, enlarged);
    return enlarged;
  }
};

auto triangleOf(auto& context) {
  // One channel uses 1 plane, three use 6.
  return std::span(context.inverse).first(context.guideChannels * (context.guideChannels + 1) / 2);
}

void invertCovariances(const Passes& passes, GuidedFilterContext& context, float eps) {
  const int count = context.guideChannels;
  for (int i = 0; i < count; ++i) {
    for (int j = i; j < count; ++j) {
      // Only the variances on the diagonal get eps. It keeps the matrix invertible in a flat
      // window, where all covariances are 0, and pulls the slopes towards 0: a grey image that
      // guides itself gets the slope 0.5 where its variance equals eps.
      context.inverse[kEntryOf[i][j]] =
          passes.covariance(context.guide, i, context.guide, j, i == j ? eps : 0);
    }
  }
  // Works in place: until here the planes of `inverse` hold the covariances themselves.
  GuidedFilterInvert(triangleOf(context), triangleOf(context));
}

// Gives the slopes of each window's function, one for each channel of the guide, and turns the
// means of the input's channel k into the intercepts.
FloatPlanes fitWindows(const Passes& passes, const GuidedFilterContext& context, Channels& input,
                       int k) {
  FloatPlanes covariances;
  FloatPlanes slopes;
  for (int c = 0; c < context.guideChannels; ++c) {
    covariances[c] = passes.covariance(input, k, context.guide, c);
    slopes[c] = {passes.memory, input.mean[k].size()};
  }
  const PlaneList<float> used = std::span(slopes).first(context.guideChannels);
  GuidedFilterSolveA(covariances, triangleOf(context), used);
  // Comes last because it overwrites input.mean[k], which the covariances above still need as
  // means. A channel can therefore be fitted only once.
  GuidedFilterSolveB(used, std::span(context.guide.mean).first(used.size()), {input.mean[k]});
  return slopes;
}

// Only one slope at a time has the full size.
OwnedPlane<float> filterChannel(const Passes& passes, const GuidedFilterContext& context,
                                Channels& input, int k) {
  const FloatPlanes slopes = fitWindows(passes, context, input, k);
  // Begins as the intercepts, to which the loop adds each slope times its guide channel: intercept
  // 50, slope 0.5 and guide 120 make 110. The guide is taken at full size, so its fine edges
  // survive a reduced fit.
  OwnedPlane<float> result = passes.spread(input.mean[k], input.full[k].size());
  for (int c = 0; c < context.guideChannels; ++c) {
    const OwnedPlane<float> slope = passes.spread(slopes[c], result.size());
    GuidedFilterCombine({slope}, {context.guide.full[c]}, {result});
  }
  return result;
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

Result GuidedFilterPrepare(GuidedFilterContext& context, const ImageRecord& guide,
                           const GuidedFilterParams& params, int inputChannels) {
  if (inputChannels != 1 && inputChannels != 3) return kInvalidArgument;
  if (channelsOf(guide) == 0) return kUnsupported;
  // In full-size mode params.subsample is ignored, whatever it holds.
  const int factor = context.mode == GuidedFilterMode::kSubsampled ? params.subsample : 1;
  // !(eps > 0) also rejects a NaN. A factor no larger than the shorter side leaves at least one
  // sample each way after the division.
  if (!hasPixels(guide) || !(params.eps > 0) || params.radius < 1 || factor < 1 ||
      factor > std::min(guide.i32Width, guide.i32Height)) {
    return kInvalidArgument;
  }

  // Built apart and moved in at the end, so the earlier guide stays in place until the new one is
  // complete. With a factor of 4 the radius 5 becomes 1, and 3 becomes 0, a window of a single
  // sample.
  GuidedFilterContext prepared{.memory = context.memory,
                               .mode = context.mode,
                               .radius = params.radius / factor,
                               .guideChannels = channelsOf(guide),
                               .inputChannels = inputChannels};
  const Passes passes{prepared.memory, prepared.radius};
  const Size reduced{guide.i32Width / factor, guide.i32Height / factor};
  prepared.guide = passes.channels(guide, reduced);
  invertCovariances(passes, prepared, params.eps);
  context = std::move(prepared);
  return kOk;
}

Result GuidedFilterRun(const GuidedFilterContext& context, const ImageRecord& input,
                       ImageRecord output) {
  if (channelsOf(input) == 0 && channelsOf(output) == 0) return kUnsupported;
  const Channels& guide = context.guide;
  // A context that was never prepared ends here too, as its inputChannels is 0 and a known format
  // has 1 or 3.
  if (input.u32Format != output.u32Format || !hasPixels(input) || !hasPixels(output) ||
      sizeOf(input) != sizeOf(output) || input.i32Pitch[0] != output.i32Pitch[0] ||
      sizeOf(input) != guide.full[0].size() || channelsOf(input) != context.inputChannels) {
    return kInvalidArgument;
  }
  const Passes passes{context.memory, context.radius};
  // Copies the input's channels before anything is written, so `output` may share its pixels. The
  // guide's reduced size makes the windows of both line up.
  Channels channels = passes.channels(input, guide.reduced[0].size());
  FloatPlanes results;
  for (int k = 0; k < context.inputChannels; ++k) {
    results[k] = filterChannel(passes, context, channels, k);
  }
  return GuidedFilterWriteOutput(std::span(results).first(context.inputChannels),
                                 planeOf(output, 0));
}

}  // namespace lowlux::gloaming
