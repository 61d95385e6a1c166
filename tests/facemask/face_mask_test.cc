/*
 * Runs the whole face mask on drawn portraits, from an image and a list of faces to the finished
 * mask. The portrait knows which pixels belong to the person, so results are judged by overlap and
 * by single points; a second test pins the exact pixels with weighted sums. The rest covers the
 * edges of the interface: masks lent by the handle, refused arguments, random faces and pictures,
 * and memory that runs out. Most tests go through run(), which makes a new handle for every call.
 */
#include "facemask/face_mask.h"

#include "facemask/colour/colour_bins.h"
#include "facemask/face/face_list.h"
#include "facemask/roi/roi_plane.h"
#include "facemask/scenes.h"
#include "support/test_memory.h"

namespace lowlux::facemask {
namespace {

using enum MaskFormat;

// The handle ends with this function and takes any mask it lent with it. Callers therefore pass a
// plane of their own when they want to look at the pixels, and an empty view when only the status
// matters.
FaceMaskStatus run(const MaskImage& image, const FaceMaskFaceList& faces, MaskPlaneView mask,
                   MemoryManager* memory = nullptr) {
  FaceMaskHandle handle;
  if (const auto status = FaceMaskCreate(memory, handle)) return status;
  return FaceMaskRun(*handle, image, faces, mask);
}

TEST(FaceMaskRun, CoversThePersonAndLittleElse) {
  const struct {
    MaskFormat format;
    int angle;
    std::size_t points;
    int noise = 3;
  } cases[] = {{kUv420, 0, 0},       {kVu420, 90, 0},         {kPlanar420, 180, 0},
               {kPacked422, 270, 0}, {kSemiPlanar422, 90, 4}, {kPlanar422, 180, 16},
               {kUv420, 270, 95},    {kUv420, 0, 0, 0}};
  for (const auto& [format, angle, count, noise] : cases) {
    SCOPED_TRACE(testing::Message()
                 << angle << " degrees, " << count << " points, noise " << noise);
    const Portrait portrait{.angle = angle, .noise = noise};
    const std::vector<MaskPoint> points = portrait.landmarks(count);
    // The mask starts at 99, a value no result is expected to hold, so a pixel that was never
    // written shows up. The check on the wall below needs a written 0.
    auto mask = test::flatPlane<u8>(Portrait::kSize, 99);
    // Landmarks tell the angle themselves.
    ASSERT_EQ(run(portrait.image(format),
                  {std::array{portrait.rect()}, std::array{count ? 0 : angle},
                   std::array{FaceMaskLandmarkSet(points)}},
                  mask),
              FaceMaskOk);
    EXPECT_GT(portrait.overlap(mask), 0.85);
    // The points are given for the upright portrait, and place() turns them with it, so the same
    // three serve every angle.
    EXPECT_EQ(at(mask, portrait.place({10, -6})), kFace) << "an eye";
    EXPECT_EQ(at(mask, portrait.place({0, 38})), kFace) << "the neck";
    EXPECT_EQ(at(mask, portrait.place({-29, -41})), 0) << "the patch on the wall";
  }
}

// Under heavy noise many pixels hang on a single unit of capacity, and the forehead on its grading.
// The sums were confirmed by a plain program written apart from this one.
TEST(FaceMaskRun, DecidesDoubtfulPixelsTheSameWayEverywhere) {
  // The lean is an error in the angle handed over: 180 with a lean of 25 is passed as 205 while
  // the portrait stands at 180. The second case asks for a mask of half the side.
  const struct {
    int angle;
    int lean;
    std::size_t points;
    int maskSide;
    i64 sum;
  } cases[] = {{0, 0, 0, 160, 4449207934},    {90, 0, 0, 80, 273570687},
               {180, 25, 0, 160, 3665474550}, {270, 0, 4, 160, 4141109475},
               {0, 0, 16, 160, 4483587813},   {180, 0, 95, 160, 3722886141}};
  for (const auto& [angle, lean, count, side, expected] : cases) {
    const Portrait portrait{.angle = angle, .shift = {33, -41}, .noise = 30};
    const std::vector<MaskPoint> points = portrait.landmarks(count);
    auto mask = test::flatPlane<u8>({side, side}, 99);
    ASSERT_EQ(run(portrait.image(),
                  {std::array{portrait.rect()}, std::array{angle + lean},
                   std::array{FaceMaskLandmarkSet(points)}},
                  mask),
              FaceMaskOk);
    i64 sum = 0;
    // Each value is weighted by its position, so a pixel that moves changes the sum even if the
    // count stays the same. The + 1 lets the first pixel count too. A full mask of 160 x 160 would
    // give 83,561,664,000, which needs 64 bits.
    forEachPixel(mask.size(), [&](MaskPoint p) { sum += at(mask, p) * (p.y * side + p.x + 1); });
    EXPECT_EQ(sum, expected) << angle << " degrees, " << count << " points";
  }
}

TEST(FaceMaskRun, LendsMasksThatLiveAsLongAsTheHandle) {
  test::TestMemory memory;
  FaceMaskHandle handle;
  ASSERT_EQ(FaceMaskCreate(&memory, handle), FaceMaskOk);
  const Portrait portrait;
  // Both views start empty, which asks the handle to lend a mask; the call points them at it.
  MaskPlaneView first;
  MaskPlaneView second;
  EXPECT_EQ(FaceMaskRun(*handle, portrait.image(), {std::array{portrait.rect()}}, first),
            FaceMaskOk);
  EXPECT_EQ(
      FaceMaskRun(*handle, portrait.image(), {std::array{FaceRect{10, 10, 150, 150}}}, second),
      FaceMaskOk);
  EXPECT_EQ(first.size(), Portrait::kSize);
  // The picture is the same, but the larger face gets a coarser mask.
  EXPECT_EQ(second.size(), (Size{80, 80}));
  // Read after the second run, because the second mask must not take over the memory of the first.
  EXPECT_GT(portrait.overlap(first), 0.85);
}

TEST(FaceMaskRun, RefusesBadArgumentsAndKeepsFinishedFaces) {
  const Portrait portrait;
  const OwnedMaskImage image = portrait.image();
  // The second face has no height, so it fails only after the first one has been drawn.
  const std::array rects{portrait.rect(), FaceRect{20, 30, 60, 30}};
  auto mask = test::flatPlane<u8>({80, 80}, 99);
  // A list without any rectangles is told apart from one that points to rectangles but has a
  // length of 0.
  EXPECT_EQ(run(image, {}, mask), FaceMaskErrNull);
  EXPECT_EQ(run(image, {std::span(rects).first(0)}, mask), FaceMaskErrEmptyList);
  EXPECT_EQ(run(portrait.image(kYuv444), {rects}, mask), FaceMaskErrFormat);
  EXPECT_EQ(run(image, {rects}, mask.rows({0, 50})), FaceMaskErrSizeMismatch);
  // A stride of 79 is too short for rows of 80.
  EXPECT_EQ(run(image, {rects}, {mask.data, 80, 80, 79}), FaceMaskErrSizeMismatch);
  // Must come before the calls below that write: up to here every request was refused without
  // touching a pixel.
  EXPECT_EQ(countOf(mask, 99), 80 * 80);
  // One angle for two faces.
  EXPECT_EQ(run(image, {rects, std::array{0}}, mask), FaceMaskErrBadValue);
  EXPECT_EQ(run(image, {rects}, mask), FaceMaskErrEmptyRegion);
  EXPECT_GT(portrait.overlap(mask), 0.8);
}

// The sanitizers are the main judge here.
TEST(FaceMaskRun, SurvivesAnyFaceOnAnyPicture) {
  test::Random random;
  // Counts the runs that gave a mask. Without the check at the end the test would also pass if
  // every picture were refused.
  int drawn = 0;
  for (int i = 0; i < 300; ++i) {
    const Size size{random.between(1, 40), random.between(1, 40)};
    const auto format = std::array{kPacked422, kVu420, kPlanar420, kSemiPlanar422}[i % 4];
    const auto image =
        drawImage(format, size, [&](MaskPoint) { return random.between(0, 3) ? kSkin : kWall; });
    // Every tenth round uses coordinates up to the largest int, where careless sums and
    // differences would overflow.
    const int reach = i % 10 == 0 ? std::numeric_limits<int>::max() : 45;
    const std::array rects{FaceRect{random.between(-reach, 20), random.between(-reach, 20),
                                    random.between(0, reach), random.between(0, reach)}};
    // The formats repeat every 4 rounds and the landmark counts every 7, so 300 rounds meet each
    // pairing at least ten times.
    std::vector<MaskPoint> points(std::array{0, 0, 4, 5, 16, 95, 0}[i % 7]);
    for (MaskPoint& point : points) point = {random.between(-5, reach), random.between(-5, reach)};
    auto mask = test::flatPlane<u8>(size, 0);
    const auto status =
        run(image,
            {rects, std::array{random.between(-20, 380)}, std::array{FaceMaskLandmarkSet(points)}},
            mask);
    drawn += status == FaceMaskOk;
    EXPECT_TRUE(status == FaceMaskOk || within(status, FaceMaskErrBadValue, FaceMaskErrEmptyRegion))
        << status;
  }
  EXPECT_GT(drawn, 100);
}

TEST(FaceMaskRun, ReportsEveryRefusedRequest) {
  const Portrait portrait;
  const OwnedMaskImage image = portrait.image();
  const std::vector<MaskPoint> points = portrait.landmarks(16);
  // Each round refuses a later memory request than the one before and must report it. The loop
  // ends with the first run that gets by without a refusal, when every request has had its turn.
  // The empty mask brings the lent one into the count.
  for (int request = 0;; ++request) {
    test::TestMemory memory(request);
    const auto status =
        run(image, {std::array{portrait.rect()}, {}, std::array{FaceMaskLandmarkSet(points)}}, {},
            &memory);
    ASSERT_EQ(status, memory.hasRefused() ? FaceMaskErrNoMemory : FaceMaskOk) << request;
    if (!memory.hasRefused()) break;
  }
}

TEST(FaceMaskMemory, ReturnsBeforeItsOwnersEnd) {
  MaskColourBins bins;
  FaceListCopy list;
  OwnedMaskImage image;
  OwnedRoiPlane plane;
  test::TestMemory memory;  // ends first, and must have every block back by then

  bins = MaskColourBinsAlloc(&memory, {8, 8, 8});
  ASSERT_EQ(FaceMaskFaceListCopy(&memory, {std::array{Portrait().rect()}}, list), FaceMaskOk);
  ASSERT_EQ(MaskImageCreate(&memory, MaskFormat::kVu420, {8, 8}, image), FaceMaskOk);
  plane = MaskRoiPlaneCreate(&memory, {8, 8});
  // The four holders are destroyed after the memory, so these calls must also leave them with
  // nothing to give back.
  MaskColourBinsFree(bins);
  FaceMaskFaceListRelease(list);
  MaskImageRelease(image);
  MaskRoiPlaneFree(plane);
}

}  // namespace
}  // namespace lowlux::facemask
