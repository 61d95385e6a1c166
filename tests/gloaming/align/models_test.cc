/*
 * Makes point pairs from known models and checks that the fits find these models again, from the
 * matrix steps up to a mesh of cell models. Found models are mostly judged by where they send a
 * point. Much of the checking concerns fallbacks: cells without enough support take the global
 * model, and where that fails too, the identity. Results and statuses are reported apart, so both
 * are looked at. Smoothing, blending and weighting of cells, which are stored row by row, are
 * compared with equations and numbers worked out by hand.
 */
#include "gloaming/align/align_job.h"
#include "gloaming/align/models/cell_blend.h"
#include "gloaming/align/models/linear_algebra.h"
#include "gloaming/align/models/mesh_models.h"
#include "gloaming/align/moved_scene.h"

namespace lowlux::gloaming::align {
namespace {

using namespace test;

constexpr Size kImage{1200, 900};
constexpr Rect kWhole = Rect::of(kImage);
constexpr FittedModel kAffine{{1.01, -0.02, 12, 0.02, 0.995, -7, 0, 0, 1}};
// Differs from kAffine in the two perspective terms, which make w 1.0021 at the corner (1200, 900)
// and so move it by about 3 pixels.
constexpr FittedModel kTilted{{1.01, -0.02, 12, 0.02, 0.995, -7, 4e-6, -3e-6, 1}};

// Every `wrongEvery`-th target is far off.
MatchedPairs pairsOf(const FittedModel& model, int count, Rect area = kWhole, int wrongEvery = 0) {
  Random random;
  MatchedPairs pairs;
  for (int i = 1; i <= count; ++i) {
    const Position p{random.real(area.left, area.right), random.real(area.top, area.bottom)};
    Position q = mapped(model, p);
    // Counting starts at 1, so 900 pairs with every third one wrong leave exactly 600 right ones.
    // A wrong target is at least 20 pixels off in x, so it cannot pass for a right one by chance.
    // The test for 0 comes first because i % 0 is undefined.
    if (wrongEvery && i % wrongEvery == 0)
      q = q + Position{random.real(20, 90), random.real(-90, 90)};
    pairs.Append({{float(p.x), float(p.y)}, {float(q.x), float(q.y)}});
  }
  return pairs;
}

template <typename T>
double gapAt(Position p, const ModelOf<T>& found, const FittedModel& truth) {
  return lengthOf(mapped(found.template as<double>(), p) - mapped(truth, p));
}

TEST(Ransac, FindsTheModelAmongWrongPairs) {
  for (const auto& [fit, truth] :
       {std::pair(&FitHomographyRansac, kTilted), std::pair(&FitAffineRansac, kAffine)}) {
    const MatchedPairs pairs = pairsOf(truth, 900, kWhole, 3);
    const auto consensus = fit(pairs, 0);
    ASSERT_TRUE(consensus);
    EXPECT_EQ(consensus->inliersOf(pairs).size(), 600);
    EXPECT_LT(gapAt({1200, 900}, consensus->model, truth), 1e-3);
    // Four pairs are refused even for the affine model, which three would determine. Pairs on one
    // line are refused because they leave a model undetermined, however many there are.
    EXPECT_FALSE(fit(pairsOf(truth, 4), 1));
    EXPECT_FALSE(fit(pairsOf(truth, 50, {0, 7, 900, 7}), 1));  // all on a line
  }
  EXPECT_FALSE(FitHomographyLeastSquares(pairsOf(kAffine, 9, {7, 0, 7, 900})));
}

TEST(LinearAlgebra, QrGivesBackTheMatrix) {
  constexpr FittedModel kMatrix{{0, 2, 3, 4, -5, 6, 3, 8, 10}};
  FittedModel r = kMatrix, q;
  // R replaces the matrix in r, and q receives Q. The first column (0, 4, 3) has the length 5,
  // which appears negated as the first entry of R.
  EXPECT_TRUE(QrDecompose(matrixOf(r), matrixOf(q)));
  EXPECT_DOUBLE_EQ(r[0], -5);
  EXPECT_TRUE(r[3] == 0 && r[6] == 0 && r[7] == 0);
  for (int i = 0; i < 9; ++i) EXPECT_NEAR(MatrixGemm(q, r)[i], kMatrix[i], 1e-12);
  // A first column of zeros makes the matrix singular, which the decomposition must report.
  r = {{0, 1, 2, 0, 3, 4, 0, 5, 7}};
  EXPECT_FALSE(QrDecompose(matrixOf(r), matrixOf(q)));
}

TEST(ModelChecks, KnowWhatAHandCanDo) {
  // Neither check includes the other: a turn by 53 degrees or a shift by 201 pixels passes only
  // the first, a zoom of 4 % only the second. NaN needs a row of its own because < and > are false
  // for it, so a test for values that are too large would let it through.
  const struct {
    FittedModel model;
    bool sane, saneB;
  } kCases[] = {
      {kTilted, true, true},
      {{{0.6, -0.8, 0, 0.8, 0.6, 0, 0, 0, 1}}, true, false},
      {{{1, 0.05, 0, 0, 1, 0, 0, 0, 1}}, false, false},
      {{{1.04, 0, 0, 0, 1.04, 0, 0, 0, 1}}, false, true},
      {{{1.2, 0, 0, 0, 1 / 1.2, 0, 0, 0, 1}}, true, false},
      {shiftBy(0, -201), true, false},
      {shiftBy(NAN, 0), false, false},
  };
  for (const auto& row : kCases) {
    EXPECT_EQ(CheckModelSanity(row.model), row.sane) << &row - kCases;
    EXPECT_EQ(CheckModelSanityB(row.model), row.saneB) << &row - kCases;
  }
}

TEST(CheckedFits, FallBackStepByStep) {
  Model model;
  Result status = kOk;
  const MatchedPairs central = pairsOf(kTilted, 100, {400, 300, 800, 600});
  // The last argument allows a perspective model; without it model[6] stays 0, although the pairs
  // come from a tilted one.
  EXPECT_EQ(FitGlobalModel({}, central, kImage, model, status, true), kOk);
  EXPECT_NE(model[6], 0);
  EXPECT_EQ(FitGlobalModel({}, central, kImage, model, status, false), kOk);
  EXPECT_EQ(model[6], 0);
  // Too few pairs show in the result and leave the status alone. The implausible shift of 250
  // pixels below does the reverse: the result is kOk, the status tells, and the model becomes the
  // identity.
  EXPECT_EQ(FitGlobalModel({}, pairsOf(kAffine, 9), kImage, model, status, false), kTooFewPairs);
  EXPECT_EQ(status, kOk);

  const MatchedPairs far = pairsOf(shiftBy(250, 0), 100);
  EXPECT_EQ(FitGlobalModel({}, far, kImage, model, status, false), kOk);
  EXPECT_TRUE(status == kImplausibleMotion && model == Model{});
  InlierMask mask;
  EXPECT_EQ(FitSingleModel({}, far, model, &mask), kOk);
  EXPECT_NEAR(model[2], 250, 1e-3);
  EXPECT_EQ(mask, InlierMask(100, 1));
  EXPECT_EQ(FitCheckedModel({}, far, model, -1), kNoModel);
  EXPECT_EQ(model, Model{});
}

TEST(GlobalModel, DropsWrongPairsAndGivesLabelledRegionsTheirModel) {
  constexpr Rect kSubject{420, 320, 820, 620};
  const auto isOnSubject = [&](int x, int y) {
    return !Rect::at({x, y}, {1, 1}).intersected(kSubject).empty();
  };
  // The mask has a tenth of the image's size, so its pixel (x, y) stands for the position (10x,
  // 10y).
  const auto mask =
      drawPlane<u8>({120, 90}, [&](int x, int y) { return isOnSubject(10 * x, 10 * y) ? 255 : 0; });
  MatchedPairs pairs = filtered(pairsOf(kTilted, 300, kWhole, 10), [&](const MatchedPair& pair) {
    return !isOnSubject(pair.source.x, pair.source.y);
  });
  pairs.AppendRange(pairsOf(shiftBy(-20, 5), 30, kSubject));
  const int before = pairs.size();

  RegionLabels scene{mask};
  // The regions are three by three, each 400 x 300 pixels. Region 4 is the centre, most of which
  // the subject fills, and region 8 is the lower right one.
  scene.labels[4] = Label::kMasked;
  scene.labels[8] = Label::kFace;
  GlobalModels models;
  ASSERT_EQ(EstimateGlobalModel(pairs, scene, kImage, models), kOk);
  // Some 27 of the 30 wrong pairs can be expected to lie off the subject and reach the estimate,
  // which removes them from the caller's list.
  EXPECT_LT(pairs.size(), before - 20);
  EXPECT_LT(gapAt({100, 100}, models.regions[0], kTilted), 0.01);
  EXPECT_LT(gapAt({600, 450}, models.regions[4], shiftBy(-20, 5)), 0.01);
  EXPECT_EQ(models.regions[8], models.global);  // no pair lies on a face
}

TEST(MeshModels, FollowParallaxAndFallBack) {
  const PointSetList settings{ModelType::kHomography, 0.5f, 8, 2, 12};
  MatchedPairs pairs = pairsOf(shiftBy(3, 1), 300, {0, 0, 1200, 615});
  pairs.AppendRange(pairsOf(shiftBy(7, 1), 150, {0, 625, 1200, 900}));
  MeshModels mesh;
  ASSERT_EQ(EstimateMeshModels(settings, {}, pairs, kImage, mesh), kOk);
  // Cells are 100 x 75 pixels, so (550, 180) lies in row 2 and column 5, and (550, 860) in row 11.
  // Both keep well away from the seam at y = 620, where the two shifts meet.
  EXPECT_LT(gapAt({550, 180}, mesh.cells[2 * 12 + 5], shiftBy(3, 1)), 0.05);
  EXPECT_LT(gapAt({550, 860}, mesh.cells[11 * 12 + 5], shiftBy(7, 1)), 0.05);

  // These 49 pairs support a global model but no mesh, so every cell takes the global one. When
  // they show a zoom by 2, that model is refused as well and all 144 cells become the identity.
  ASSERT_EQ(EstimateMeshModels(settings, {}, pairsOf(kAffine, 49), kImage, mesh), kOk);
  EXPECT_EQ(mesh.cells, std::vector(144, mesh.global));
  EXPECT_LT(gapAt({1200, 900}, mesh.global, kAffine), 0.01);
  const MatchedPairs zoomed = pairsOf({{2, 0, 0, 0, 2, 0, 0, 0, 1}}, 49);
  EXPECT_EQ(EstimateMeshModels(settings, {}, zoomed, kImage, mesh), kNoGlobalModel);
  EXPECT_EQ(mesh.cells, std::vector<Model>(144));
  EXPECT_EQ(EstimateFrameModels({}, {}, zoomed, kImage, mesh), kNoModel);
  EXPECT_TRUE(mesh.global == Model{} && mesh.cells.empty());
}

TEST(MeshModels, KeepACellWhosePointsLieInOneColumn) {
  std::vector<FittedModel> cells(36, kTilted);
  // All six points lie in cell 0, which covers 200 x 150 pixels, and on one line, which cannot
  // determine a homography. The cell must then keep the model it had.
  const MatchedPairs pairs = pairsOf(shiftBy(1, 0), 6, {100, 10, 100, 140});
  EstimateMeshLevel({.modelType = ModelType::kHomography}, cells, 6, {}, {}, pairs, kImage);
  EXPECT_EQ(cells[0], kTilted);
}

TEST(MeshModels, SmoothingSolvesItsEquations) {
  std::vector<FittedModel> cells(36);
  for (int i = 0; i < 36; ++i) cells[i][2] = i * i % 17;
  const std::vector<Model> smooth = SmoothCellModels(cells, 6);
  for (int i = 0; i < 36; ++i) {
    double pull = 0;
    for (int j = 0; j < 36; ++j) {
      // Neighbours share a side. Cells 5 and 6 follow each other in the list but lie in different
      // rows, at a distance of 1 + 5, and must not pull on each other. In a corner with neighbours
      // a and b the equation is 1.2 s - 0.1 (a + b) = given value.
      if (std::abs(i / 6 - j / 6) + std::abs(i % 6 - j % 6) == 1)
        pull += smooth[i][2] - smooth[j][2];
    }
    EXPECT_NEAR(smooth[i][2] + 0.1 * pull, cells[i][2], 1e-5);
  }
}

TEST(CellBlend, MakesCellsMeetWhereTheirWeightsSay) {
  std::vector<Model> cells(9);
  std::vector<float> weights(9, 1);
  cells[4] = shiftBy(2, 0).as<float>();
  weights[4] = 9;
  BlendCellModels(cells, weights, 3, kImage);
  // Cells 0, 1, 3 and 4 meet at (400, 300), where the weighted mean of their shifts is 9 * 2 / (9
  // + 1 + 1 + 1) = 1.5. At (0, 0) cell 0 meets no other and stays at rest.
  for (const int cell : {0, 1, 3, 4})
    EXPECT_LT(gapAt({400, 300}, cells[cell], shiftBy(1.5, 0)), 1e-3);
  EXPECT_LT(gapAt({0, 0}, cells[0], {}), 1e-3);
}

TEST(CellWeights, RewardManyWellSpreadPoints) {
  const PointSetList settings{.meshLevel = 0, .gridSide = 3};
  MatchedPairs pairs;
  for (int i = 0; i < 12; ++i) {
    pairs.Append({{i % 4 * 100 + 50.f, i / 4 * 100 + 50.f}, {}});
    pairs.Append({{410 + i * 34.f, 99 + i % 2 * 2.f}, {}});  // a line across two rows of parts
    pairs.Append({{810 + i * 34.f, 50}, {}});
  }
  const std::vector<float> weights = ComputeCellWeights(settings, pairs, kImage);
  // The first three cells hold 12 points each and differ in their spread, by factors of 1, 0.1 and
  // 0.01. The empty fourth one loses another factor of 0.3 for its count but stays above 0, so a
  // sum of weights can still be divided by.
  const float kExpected[] = {0.2f, 0.2f * 0.1f, 0.2f * 0.01f, 0.2f * 0.3f * 0.01f};
  for (int i = 0; i < 4; ++i) EXPECT_FLOAT_EQ(weights[i], kExpected[i]);
  // With 29 pairs in the whole image the list comes back empty instead of holding low weights.
  pairs.Resize(29);
  EXPECT_TRUE(ComputeCellWeights(settings, pairs, kImage).empty());
}

}  // namespace
}  // namespace lowlux::gloaming::align
