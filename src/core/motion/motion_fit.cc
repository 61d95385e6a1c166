/*
 * Fits motion models to point pairs by weighted least squares and judges whether a model is a
 * credible hand movement. Regression gathers the pairs with their weights and offers means, affine
 * fits and residuals of arbitrary quantities. fitMotionModel uses it twice: fitPerspective first
 * finds p from what affine fits cannot explain, then A and t follow from ordinary affine fits with
 * p held fixed. fitTurnAndShift works on the bare pairs instead, and isPlausible looks only at a
 * finished model.
 */
#include "core/motion/motion_fit.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace lowlux {
namespace {

constexpr double kSingular = 1e-12;  // of a determinant

constexpr double kHintImportance = 0.1;

// In square pixels: the tracker's error against the turns of a hand.
constexpr double kTurnDoubt = 900;

// Applies to corner denominators and to products of two of them, in isPlausible.
constexpr double kMinDenominator = 0.05;
constexpr double kMaxShear = 0.06977777777777779;  // 4 degrees
constexpr double kMinScale = 0.95;
// This is 1 / 0.95, so enlarging and shrinking are limited by the same factor.
constexpr double kMaxScale = 1.0526315789473684;

struct Observation {
  Position from;
  Position to;
  double weight;
};

struct SymmetricMatrix {
  double xx = 0;
  double xy = 0;
  double yy = 0;

  double determinant() const { return xx * yy - xy * xy; }
  // Cramer's rule, which divides by the determinant, so callers must rule out a singular matrix
  // first. With xx = 2, xy = 1, yy = 3 and right sides 4 and 7, the determinant is 5 and the
  // solution is 5 / 5 = 1 and 10 / 5 = 2.
  std::array<double, 2> solve(double x, double y) const {
    return {(yy * x - xy * y) / determinant(), (xx * y - xy * x) / determinant()};
  }
};

// A function of the position in the anchor.
struct AffineFunction {
  std::array<double, 2> slope;
  double offset;

  double at(Position v) const { return slope[0] * v.x + slope[1] * v.y + offset; }
};

// Weighted statistics of a set of pairs. A quantity is any function of an Observation.
class Regression {
 public:
  Regression(std::span<const PointPair> pairs, Size image, std::span<const PointPair> hints = {}) {
    const double centreX = image.width / 2;
    const double centreY = image.height / 2;
    // A third of the half diagonal, in whole pixels. For 640 x 480 that is 400 / 3, cut to 133: a
    // pair 100 pixels from the centre weighs 1, one at 200 weighs 2, and one at 300, beyond 266,
    // weighs 3.
    const double ring = std::trunc(std::sqrt(centreX * centreX + centreY * centreY) / 3);
    const auto observe = [&](const PointPair& pair, double importance) {
      const double dx = pair.x0 - centreX;
      const double dy = pair.y0 - centreY;
      const double distance = std::sqrt(dx * dx + dy * dy);
      const double weight = importance * (1 + (distance > ring) + (distance > 2 * ring));
      observations_.push_back({{pair.x0, pair.y0}, {pair.x1, pair.y1}, weight});
      totalWeight_ += weight;
    };
    observations_.reserve(pairs.size() + hints.size());
    for (const PointPair& pair : pairs) observe(pair, 1);
    for (const PointPair& hint : hints) observe(hint, kHintImportance);
    // The order matters: means need the complete total weight, and the spread needs the centre.
    centre_ = {mean([](auto& o) { return o.from.x; }), mean([](auto& o) { return o.from.y; })};
    spread_ = {mean([&](auto& o) { return centredX(o) * centredX(o); }),
               mean([&](auto& o) { return centredX(o) * centredY(o); }),
               mean([&](auto& o) { return centredY(o) * centredY(o); })};
  }

  // The determinant of the weighted covariance vanishes when all anchor points lie on one line or
  // coincide. Only the anchor positions are tested, not those in the frame.
  bool isCollinear() const { return std::abs(spread_.determinant()) <= kSingular; }

  // Divides by the total weight, so there must be at least one observation.
  template <typename Quantity>
  double mean(Quantity quantity) const {
    double sum = 0;
    for (const Observation& o : observations_) sum += o.weight * quantity(o);
    return sum / totalWeight_;
  }

  // The slope solves the covariance equations about the weighted centre, and the offset makes the
  // function pass through the mean there: slope (2, 0), centre x = 5 and mean 13 give offset 3.
  // Not to be called on collinear pairs, as the spread is then singular.
  template <typename Quantity>
  AffineFunction fit(Quantity quantity) const {
    const double level = mean(quantity);
    const auto slope =
        spread_.solve(mean([&](auto& o) { return (quantity(o) - level) * centredX(o); }),
                      mean([&](auto& o) { return (quantity(o) - level) * centredY(o); }));
    return {slope, level - slope[0] * centre_.x - slope[1] * centre_.y};
  }

  // The part of a quantity that its affine fit leaves unexplained.
  template <typename Quantity>
  auto residual(Quantity quantity) const {
    // The fit is made once, when the residual is created, and kept by value; evaluating it for an
    // observation is then cheap.
    return [quantity, explained = fit(quantity)](const Observation& o) {
      return quantity(o) - explained.at(o.from);
    };
  }

 private:
  double centredX(const Observation& o) const { return o.from.x - centre_.x; }
  double centredY(const Observation& o) const { return o.from.y - centre_.y; }

  std::vector<Observation> observations_;
  double totalWeight_ = 0;
  Position centre_;
  SymmetricMatrix spread_;
};

// Each coordinate u of a frame position obeys u = affine(v) + p0 (u x) + p1 (u y). Taking every
// term's affine part away leaves equations in p alone.
std::array<double, 2> fitPerspective(const Regression& regression) {
  SymmetricMatrix normal;
  double rightX = 0;
  double rightY = 0;
  // Both axes add to the same normal equations because x and y share one denominator, and hence
  // one p.
  for (const auto axis : {&Position::x, &Position::y}) {
    const auto u = regression.residual([=](auto& o) { return o.to.*axis; });
    const auto ux = regression.residual([=](auto& o) { return o.to.*axis * o.from.x; });
    const auto uy = regression.residual([=](auto& o) { return o.to.*axis * o.from.y; });
    const auto product = [&](auto& a, auto& b) {
      return regression.mean([&](auto& o) { return a(o) * b(o); });
    };
    normal.xx += product(ux, ux);
    normal.xy += product(ux, uy);
    normal.yy += product(uy, uy);
    rightX += product(ux, u);
    rightY += product(uy, u);
  }
  // Without a usable solution p is zero, which makes the denominator 1 everywhere and the model
  // affine.
  if (std::abs(normal.determinant()) < kSingular) return {0, 0};
  return normal.solve(rightX, rightY);
}

}  // namespace

std::optional<MotionModel> fitMotionModel(std::span<const PointPair> pairs, Size image,
                                          std::span<const PointPair> hints) {
  const Regression regression(pairs, image, hints);
  if (regression.isCollinear()) return std::nullopt;

  // p has to be set first, since both fits below read it through the denominator. Multiplied by
  // that, a frame coordinate is affine in the anchor position: with p = (0.001, 0), a pair going
  // from x = 100 to x = 50 contributes 50 * 0.9 = 45.
  MotionModel model{.p = fitPerspective(regression)};
  const auto x = regression.fit([&](auto& o) { return o.to.x * model.denominator(o.from); });
  const auto y = regression.fit([&](auto& o) { return o.to.y * model.denominator(o.from); });
  model.A = {x.slope[0], x.slope[1], y.slope[0], y.slope[1]};
  model.t = {x.offset, y.offset};
  return model;
}

MotionModel fitTranslation(std::span<const PointPair> pairs, Size image) {
  // Only means are used, never the spread, so this also works for pairs on one line, where
  // fitMotionModel gives nothing.
  const Regression regression(pairs, image);
  return {.t = {regression.mean([](auto& o) { return o.to.x - o.from.x; }),
                regression.mean([](auto& o) { return o.to.y - o.from.y; })}};
}

MotionModel fitTurnAndShift(std::span<const PointPair> pairs) {
  Position from, to;
  for (const PointPair& pair : pairs) {
    from = from + Position{pair.x0, pair.y0} * (1.0 / pairs.size());
    to = to + Position{pair.x1, pair.y1} * (1.0 / pairs.size());
  }
  // The turn's cosine and sine, as yet of any length.
  double along = kTurnDoubt;
  // Dot and cross products about the two centroids add up to the cosine and sine of the best turn,
  // and kTurnDoubt pulls that toward none. Two points 30 pixels either side of the centroid,
  // turned by 90 degrees, give 900 along and 1800 across, so about 63 degrees; at 300 pixels it is
  // 89.7. Without pairs, 900 and 0 remain, which is no turn.
  double across = 0;
  for (const PointPair& pair : pairs) {
    const Position u = Position{pair.x0, pair.y0} - from;
    const Position v = Position{pair.x1, pair.y1} - to;
    along += u.x * v.x + u.y * v.y;
    across += u.x * v.y - u.y * v.x;
  }
  const double length = std::sqrt(along * along + across * across);
  const double c = along / length;
  const double s = across / length;
  // The shift takes the turned anchor centroid exactly onto the frame centroid.
  return {.A = {c, -s, s, c},
          .t = {to.x - c * from.x + s * from.y, to.y - s * from.x - c * from.y}};
}

bool isPlausible(const MotionModel& model, Size image) {
  const auto [a00, a01, a10, a11] = model.A;
  const auto [t0, t1] = model.t;
  const auto [p0, p1] = model.p;
  const double w = image.width;
  const double h = image.height;

  // The denominators at the top right, bottom left and bottom right corners.
  const double a = 1 - p0 * w;
  const double b = 1 - p1 * h;
  const double c = a + b - 1;
  // The denominator is linear and is 1 at the top left, so being positive at the other three
  // corners makes it positive all over the image. The products bring in c: with a > 0, a * c > 0
  // means c > 0.
  if (std::min({a, b, a * c, b * c}) <= kMinDenominator) return false;

  // The stretch along the top, left, right and bottom edges, times those denominators.
  const double top = a00 + p0 * t0;
  const double left = a11 + p1 * t1;
  const double right = a * a11 + p1 * (a10 * w + t1);
  const double bottom = b * a00 + p0 * (a01 * h + t0);
  // The unit is positive after the check above, so comparing against multiples of it replaces a
  // division. Without perspective the unit is 1, and a stretch of 0.96 passes while 0.94 fails.
  const auto keepsScale = [](double stretch, double unit) {
    return kMinScale * unit < stretch && stretch < kMaxScale * unit;
  };
  // Shear and stretch of one edge carry the same denominators, which cancel, so the limit is on
  // their ratio: a shear of 0.07 fails at a stretch of 1. A negative stretch fails as well.
  const auto keepsDirection = [](double shear, double stretch) {
    return std::abs(shear) <= kMaxShear * stretch;
  };
  // The right edge's shear, too, is held against the bottom edge's stretch.
  return keepsScale(top, a) && keepsScale(left, b) && keepsScale(right, a * c) &&
         keepsScale(bottom, b * c) && keepsDirection(a01 + p1 * t0, left) &&
         keepsDirection(a10 + p0 * t1, top) &&
         keepsDirection(a * a01 + p1 * (a00 * w + t0), bottom) &&
         keepsDirection(b * a10 + p0 * (a11 * h + t1), bottom);
}

}  // namespace lowlux
