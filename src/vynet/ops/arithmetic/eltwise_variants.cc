/*
 * Combines the inputs of one batch item into its output, position by position, for floats and for
 * u8 values with zero points. Each variant first checks the shapes through fits or check and
 * returns an error before it writes. Plain float sums, products and maxima go through fold, which
 * gathers the result in the output one input at a time; the other float variants compute a
 * position in one step. The byte variants subtract each input's zero point, work in float, then
 * add the output's zero point and a half before truncating.
 */
#include "vynet/ops/arithmetic/eltwise_variants.h"

#include <algorithm>
#include <functional>

#include "vynet/ops/report.h"

namespace lowlux::vynet {
namespace {

using Input = EltwiseJobU8::Input;

enum Singles { kNoSingles, kAllowSingles };  // inputs of 1 x 1

// kNoSingles is 0 and so switches the second case off. A 1 x 1 input still needs the output's
// channel count, because only height and width are spread.
bool fits(nn::Shape input, nn::Shape output, Singles singles) {
  return input == output || (singles && isSingle(input) && input.channels == output.channels);
}

// A null output is refused here, while the data pointers of the inputs are not looked at.
bool fits(const EltwiseJob& job, std::size_t leastInputs, Singles singles = kNoSingles) {
  return job.output.data && job.inputs.size() >= leastInputs &&
         std::ranges::all_of(job.inputs, [&](auto input) {
           return fits(input.shape(), job.output.shape(), singles);
         });
}

// out = combine(a, b), where either may be out itself.
template <typename Combine>
void zip(nn::Tensor<const float> a, nn::Tensor<const float> b, nn::Tensor<float> out,
         Combine combine) {
  // Each channel is written in one run from its first row, so the rows of the output must follow
  // one another without gaps.
  for (int c = 0; c < out.channels; ++c) {
    std::ranges::transform(a.values(c), b.values(c), out.row(c, 0), combine);
  }
}

// Works from left to right: values 1, 2 and 3 under addition leave 3 in the output, then 6. The
// output may be one of the first two inputs, but a later one would be overwritten before it is
// read.
template <typename Combine>
Result fold(const EltwiseJob& job, Combine combine) {
  if (!fits(job, 2)) return kErrArgument;
  zip(job.inputs[0], job.inputs[1], job.output, combine);
  for (const auto input : std::span(job.inputs).subspan(2)) {
    zip(job.output, input, job.output, combine);
  }
  return kOk;
}

// Only the first input is read. The constants must hold one value for each output channel, which
// cannot be checked from the pointer.
template <typename Combine>
Result withConstants(const EltwiseJob& job, const float* constants, Combine combine) {
  if (!constants || !fits(job, 1)) return kErrArgument;
  nn::fillPositions(job.output, [&](int c, int y, int x) {
    return combine(job.inputs[0].at(c, y, x), constants[c]);
  });
  return kOk;
}

// A single value stands for its whole plane.
template <typename T>
T valueAt(nn::Tensor<const T> tensor, int c, int y, int x) {
  return isSingle(tensor.shape()) ? tensor.at(c, 0, 0) : tensor.at(c, y, x);
}

float valueAt(const Input& input, int c, int y, int x) {
  // The subtraction happens in signed integers, so a byte below its zero point gives a negative
  // value.
  return static_cast<float>(valueAt(input.bytes, c, y, x) - input.zeroPoint);
}

Result check(const EltwiseJobU8& job, Origin origin, Singles singles = kNoSingles) {
  if (job.inputs.size() < 2) {
    return report(kErrArgument, origin, "[ERROR] The number of inputs is less than 2.");
  }
  const auto fitsOutput = [&](const Input& input) {
    return fits(input.bytes.shape(), job.output.shape(), singles);
  };
  return std::ranges::all_of(job.inputs, fitsOutput) ? kOk : kErrArgument;
}

// The factor comes first and the inputs follow in their order, which decides how the float product
// rounds. Factor 0.25, centred values 6 and 3 and a zero point of 2 give 2.5 + 4.5 = 7.
void multiply(const EltwiseJobU8& job, float factor) {
  nn::fillPositions(job.output, [&](int c, int y, int x) {
    float product = factor;
    for (const Input& input : job.inputs) product *= valueAt(input, c, y, x);
    return truncateTo<u8>((job.zeroPoint + 0.5f) + product);
  });
}

}  // namespace

Result mf_Vyn_EltwiseSum_Neon_FL(const EltwiseJob& job) {
  if (job.inputs.size() < 2) return report(kErrArgument, __func__, "[ERROR] The number of input.");
  if (job.coefficients.empty()) return fold(job, std::plus{});
  // The loop reads one coefficient per input, so the counts must agree. Coefficients 0.5 and 2 on
  // values 4 and 3 give 2 + 6 = 8.
  if (job.coefficients.size() != job.inputs.size() || !fits(job, 2)) return kErrArgument;
  nn::fillPositions(job.output, [&](int c, int y, int x) {
    float sum = 0;
    for (std::size_t k = 0; k < job.inputs.size(); ++k) {
      sum += job.coefficients[k] * job.inputs[k].at(c, y, x);
    }
    return sum;
  });
  return kOk;
}

Result mf_Vyn_EltwiseMUL_Neon_FL(const EltwiseJob& job) { return fold(job, std::multiplies{}); }

Result mf_Vyn_EltwiseMAX_Neon_FL(const EltwiseJob& job) {
  // A false comparison yields b, so a NaN in the running result is replaced by the next input,
  // while a NaN in that input is kept.
  return fold(job, [](float a, float b) { return a > b ? a : b; });
}

Result mf_Vyn_EltwiseMUL_Inp1x1_Neon_FL(const EltwiseJob& job) {
  // The minimum is 0, so a single input is copied and an empty list fills the output with 1.
  if (!fits(job, 0, kAllowSingles)) return kErrArgument;
  nn::fillPositions(job.output, [&](int c, int y, int x) {
    float product = 1;
    for (const auto input : job.inputs) product *= valueAt(input, c, y, x);
    return product;
  });
  return kOk;
}

Result mf_Vyn_EltwiseSumChl_Neon_FL(const EltwiseJob& job) {
  return withConstants(job, job.addends, std::plus{});
}

Result mf_Vyn_EltwiseMULChl_Neon_FL(const EltwiseJob& job) {
  return withConstants(job, job.factors, std::multiplies{});
}

// Two inputs are added in another order than more, which shows in the rounding.
Result mf_Vyn_EltwiseSum_Neon_Quant(const EltwiseJobU8& job) {
  if (const Result result = check(job, __func__)) return result;
  const float start = job.zeroPoint + 0.5f;
  nn::fillPositions(job.output, [&](int c, int y, int x) {
    const auto term = [=](const Input& input) { return input.factor * valueAt(input, c, y, x); };
    if (job.inputs.size() == 2) {
      // Factors of 0.5, centred values 4 and 6 and a zero point of 1 give 2 + (1.5 + 3) = 6.5,
      // truncated to 6.
      return truncateTo<u8>(term(job.inputs[0]) + (start + term(job.inputs[1])));
    }
    float sum = 0;
    for (const Input& input : job.inputs) sum += term(input);
    return truncateTo<u8>(start + sum);
  });
  return kOk;
}

Result mf_Vyn_EltwiseMUL_Neon_Quant(const EltwiseJobU8& job) {
  if (const Result result = check(job, __func__)) return result;
  multiply(job, job.inputs[0].factor);
  return kOk;
}

Result mf_Vyn_EltwiseMUL_Inp1x1_Neon_Quant(const EltwiseJobU8& job) {
  if (const Result result = check(job, __func__, kAllowSingles)) return result;
  // Of two inputs, the single value is scaled first.
  EltwiseJobU8 ordered = job;
  // Only the copy is reordered. It copies the list of inputs and leaves the job as it was.
  if (job.inputs.size() == 2 && isSingle(job.inputs[1].bytes.shape())) {
    std::ranges::reverse(ordered.inputs);
  }
  // The factor comes from the original first input even after the swap, since that is where the
  // product's multiplier is kept.
  multiply(ordered, job.inputs[0].factor);
  return kOk;
}

}  // namespace lowlux::vynet
