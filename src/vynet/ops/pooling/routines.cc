/*
 * Computes maximum and average pooling for one item at a time, from a job that holds its tensors,
 * window and pads. Maxima go straight to the nn kernels, while averages over windows first sum the
 * input cells and then divide each sum by a count derived from the window's position. Fixed
 * windows replace the job's kernel and stride by their own, the general routines take them as
 * given, and the global ones reduce each plane to one value. Each entry point checks its job
 * before it writes, and no state outlives a call.
 */
#include "vynet/ops/pooling/routines.h"

#include "nn/owned_tensor.h"
#include "nn/windows/pooling.h"
#include "vynet/ops/report.h"

namespace lowlux::vynet {
namespace {

// Places in a window are worked out in 32 bits, so the last window has to end within them.
template <typename T>
bool isSound(const PoolingJob<T>& job) {
  const Size extent = job.window.extent(job.output.size());
  // The output may be without values, so the global routines test for that themselves before they
  // write.
  return job.input.data && job.output.data && job.input.channels == job.output.channels &&
         job.input.height > 0 && job.input.width > 0 &&
         std::max(extent.width, extent.height) < std::numeric_limits<int>::max();
}

// How many cells of the window at `position` lie on the input or on these pads around it.
template <typename T>
i64 cellsWithin(const nn::Pads& pads, const PoolingJob<T>& job, Point<int> position) {
  const nn::Window& window = job.window;
  // With stride 2 and a left pad of 1, the window at x = 0 starts at -1. A kernel of width 3 then
  // covers -1 to 1: two columns of the input, or three if the pads passed in include that left
  // column.
  const Point<int> corner{position.x * window.stride.width - window.pads.left,
                          position.y * window.stride.height - window.pads.top};
  const Rect area = Rect::at({-pads.left, -pads.top}, pads.around(job.input.size()));
  const Rect cells = Rect::at(corner, window.kernel).intersected(area);
  return cells.empty() ? 0 : cells.size().area();
}

// Each output = mean(the sum of its window's input cells, its position).
template <typename T, typename Mean>
void average(const PoolingJob<T>& job, Mean mean) {
  using Sum = std::conditional_t<std::is_integral_v<T>, i64, float>;
  // Bytes are summed in 64 bits, as a 32-bit sum of 255s would overflow past 8421504 cells.
  nn::OwnedTensor<Sum> sums(job.output.shape());
  nn::sumPool(job.input, job.window, {}, sums);
  nn::fillPositions(job.output, [&](int c, int y, int x) {
    return mean(sums.view().at(c, y, x), {x, y});
  });
}

// The outputs that fill groups of four in their row take a closer ninth than the others.
float ninthOf(float sum, int x, int width) {
  // In a row of 10, x = 0 to 7 are multiplied in float, while 8 and 9 are multiplied in double and
  // then narrowed. Using one factor for all would change results.
  return x < roundDown(width, 4) ? sum * 0.111111f : static_cast<float>(sum * 0.11111);
}

// At a corner where a 3x3 window sees four input cells of 9, the sum is 36: kAlwaysNine gives just
// under 4, and a count of those four cells gives 9. A window that sees no counted cell gives 0 and
// avoids the division.
void averageOf(const VynPoolingJob& job, Divisor divisor) {
  average(job, [&](float sum, Point<int> position) {
    if (divisor == kAlwaysNine) return ninthOf(sum, position.x, job.output.width);
    const i64 cells = cellsWithin(job.counted, job, position);
    return cells == 0 ? 0 : sum / static_cast<float>(cells);
  });
}

// What the pad value adds to a window's sum if it fills these pads.
i64 borderSum(const nn::Pads& filled, const VynPoolingJobQua& job, Point<int> position) {
  // The border's cells are those on the padded input less those on the input. A 3x3 window at a
  // corner with pads of 1 has 9 - 4 = 5 of them, so a pad value of 10 adds 50. Negative pads would
  // shrink the area below the input, hence the floor of 0.
  return job.padValue *
         std::max<i64>(cellsWithin(filled, job, position) - cellsWithin({}, job, position), 0);
}

void averageOf(const VynPoolingJobQua& job, Divisor divisor) {
  average(job, [&](i64 sum, Point<int> position) {
    const i64 cells = divisor == kAlwaysNine ? 9 : cellsWithin(job.counted, job, position);
    // The sum is multiplied by a rounded reciprocal, which can differ in the last bit from a
    // direct division.
    const float share = cells == 0 ? 0 : 1 / static_cast<float>(cells);
    return roundTo<u8>(static_cast<float>(sum + borderSum(job.window.pads, job, position)) * share);
  });
}

}  // namespace

template <typename T>
Result PoolingVariant<T>::operator()(const PoolingJob<T>* given) const {
  if (!isSound(*given)) return kErrArgument;
  PoolingJob<T> job = *given;
  // Only the pads of the given window survive; kernel and stride are the variant's. The change is
  // made in a copy, so the caller's job stays as it was.
  job.window = shape.window(given->window.pads);
  if (method == VYN_POOLMETHOD_MAX) {
    nn::maxPool(job.input, job.window, {Border::kRepeat}, job.output);
  } else {
    averageOf(job, divisor);
  }
  return kOk;
}
// The call operator is defined in this file and merely declared in the header, so other files can
// link to it only through these two instantiations.
template struct PoolingVariant<float>;
template struct PoolingVariant<u8>;

Result mf_Vyn_Pooling_C_FL(const VynPoolingJob* job) {
  if (!isSound(*job) || job->method > VYN_POOLMETHOD_AVE) return kErrArgument;
  if (job->method == VYN_POOLMETHOD_MAX) {
    nn::maxPool(job->input, job->window, nn::kNeverLargest<float>, job->output);
  } else {
    averageOf(*job, kCountedCells);
  }
  return kOk;
}

Result mf_Vyn_MaxPoolingCommon_C_Qua(const VynPoolingJobQua* job) {
  if (!isSound(*job)) return kErrArgument;
  nn::maxPool(job->input, job->window, nn::kNeverLargest<u8>, job->output);
  return kOk;
}

Result mf_Vyn_AvePoolingCommon_C_Qua(const VynPoolingJobQua* job) {
  if (!isSound(*job)) return kErrArgument;
  average(*job, [&](i64 sum, Point<int> position) {
    const i64 cells = cellsWithin(job->counted, *job, position);
    // Here the pad value enters the sum just for the counted pads, so sum and divisor cover the
    // same cells, unlike in the fixed windows.
    sum += borderSum(job->counted, *job, position);
    // Rounds halves up in whole numbers: a sum of 10 over 4 cells gives (20 + 4) / 8 = 3, and a
    // sum of 9 gives 22 / 8 = 2.
    return clampTo<u8>(cells == 0 ? 0 : (2 * sum + cells) / (2 * cells));
  });
  return kOk;
}

Result mf_Vyn_GlobalPooling_Neon_FL(const VynPoolingJob* job) {
  const nn::ConstTensor<float> input = job->input;
  if (input.channels != job->output.channels || input.height < 1 || input.width < 1) {
    return report(kErrArgument, __func__,
                  "iInpHgt: %d, iInpWth: %d, size: %d, iInpChnl: %d, pstOutImg->iImgChnl: %d",
                  input.height, input.width, input.height * input.width, input.channels,
                  job->output.channels);
  }
  if (!input.data || !job->output.data) {
    return report(kErrArgument, __func__, "pfInpData: %p, pfOutData: %p", address(input.data),
                  address(job->output.data));
  }
  // An output without values has no place for a result, and that counts as success.
  if (job->output.empty()) return kOk;
  if (job->method == VYN_POOLMETHOD_MAX) nn::globalMaximum(input, job->output);
  if (job->method == VYN_POOLMETHOD_AVE) {
    // Float sums depend on the order of addition, so the order is part of the result.
    nn::globalAverage(input, nn::SumOrder::kFourLanes, job->output);
  }
  return kOk;
}

Result mf_Vyn_GlobalMaxPooling_Neon_Qua(const VynPoolingJobQua* job) {
  if (!isSound(*job)) return kErrArgument;
  if (!job->output.empty()) nn::globalMaximum(job->input, job->output);
  return kOk;
}

Result mf_Vyn_GlobalAvePooling_Neon_Qua(const VynPoolingJobQua* job) {
  if (!isSound(*job)) return kErrArgument;
  if (!job->output.empty()) nn::globalAverage(job->input, job->output);
  return kOk;
}

}  // namespace lowlux::vynet
