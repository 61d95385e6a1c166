#include "facedetect/networks/detector_net.h"

#include <algorithm>

#include "facedetect/suppression.h"
#include "nn/values/exponential.h"

namespace lowlux::facedetect {
namespace {

// The anchors' sides and grids, on which the network was trained (tools/people/networks.py).
constexpr float kSmall[] = {16, 24};
constexpr float kMedium[] = {32, 48, 64, 80};
constexpr float kLarge[] = {96, 128, 160, 192};
constexpr float kWhole[] = {256};
constexpr float kVariances[] = {0.1f, 0.1f, 0.2f, 0.2f};
constexpr AnchorLevel kLevels[] = {{{32, 32}, {8, 8}, kSmall, kVariances},
                                   {{16, 16}, {16, 16}, kMedium, kVariances},
                                   {{8, 8}, {32, 32}, kLarge, kVariances},
                                   {{4, 4}, {64, 64}, kWhole, kVariances}};

constexpr int kOffsets = 4;
constexpr int kMostClasses = 5;  // the background and each Chin

// Whether the network scores and adjusts each anchor.
bool headsFit(std::span<const FaceTensor> heads, const DetectorConfig& config) {
  if (heads.size() != 2 * config.levels.size()) return false;
  for (std::size_t i = 0; i < config.levels.size(); ++i) {
    const AnchorLevel& level = config.levels[i];
    const auto shapeOf = [&](int valuesPerAnchor) {
      return nn::Shape{valuesPerAnchor * anchorsInCell(level), level.cells.height,
                       level.cells.width};
    };
    if (heads[2 * i].shape != shapeOf(config.classes)) return false;
    if (heads[2 * i + 1].shape != shapeOf(kOffsets)) return false;
  }
  return true;
}

// Of each class, from the scores that one anchor has in a cell.
std::array<float, kMostClasses> probabilitiesOf(nn::ConstTensor<float> scores, int cell) {
  std::array<float, kMostClasses> all{};
  const std::span values(all.data(), scores.channels);
  for (int c = 0; c < scores.channels; ++c) values[c] = scores.values(c)[cell];
  const float highest = std::ranges::max(values);
  float sum = 0;
  for (float& value : values) {
    value = nn::expExact(value - highest);
    sum += value;
  }
  for (float& value : values) value /= sum;
  return all;
}

// Appends the anchors of one level that fire, and gives the next level's first anchor.
const Anchor* collectLevel(nn::ConstTensor<float> scores, nn::ConstTensor<float> offsets,
                           const Anchor* anchor, const DetectorConfig& config,
                           FaceList& candidates) {
  const int classes = config.classes;
  for (int cell = 0; cell < scores.size().area(); ++cell) {
    for (int a = 0; a < scores.channels / classes; ++a, ++anchor) {
      const auto probabilities =
          probabilitiesOf(scores.slice({a * classes, (a + 1) * classes}), cell);
      const auto offset = [&](int i) { return offsets.values(kOffsets * a + i)[cell]; };
      for (int c = 1; c < classes; ++c) {
        if (!(probabilities[c] >= config.scoreThreshold)) continue;
        const FaceBox box = decodedBox(*anchor, {offset(0), offset(1), offset(2), offset(3)});
        if (box.isFinite()) candidates.append({box, probabilities[c], Chin{c - 1}});
      }
    }
  }
  return anchor;
}

void keepBest(FaceList& faces, int count) {
  if (faces.size() <= count) return;
  sortFaces(faces, SortKey::kScore);
  faces.keepFirst(count);
}

}  // namespace

DetectorConfig FaceDetectorNetConfig(const FaceModel& model) {
  return {.net = {.model = model,
                  .crop = {.centred = false},
                  // Red's mean goes to the blue plane and blue's to the red: it was trained so.
                  .mean = {123.68f, 116.78f, 103.94f},
                  .scale = {0.017f, 0.017f, 0.017f}},
          .levels = kLevels,
          .scoreThreshold = 0.3f,
          .mostCandidates = 200};
}

Result FaceDetectorNetCreate(MemoryManager* memory, const DetectorConfig& config,
                             FaceDetectorNet& net) {
  if (config.classes < 2 || config.classes > kMostClasses) return kInvalidArgument;
  net.config = config;
  net.anchors = makeAnchors(memory, config.levels);
  net.candidates = FaceList(memory, net.anchors.size() * (config.classes - 1));
  if (const Result result = VynetNetHolderCreate(memory, config.net, net.holder)) return result;
  return headsFit(net.holder.outputs, config) ? kOk : kInvalidArgument;
}

Result FaceDetectorNetRun(FaceDetectorNet& net) {
  if (const Result result = VynetNetHolderRun(net.holder)) return result;
  const std::vector<FaceTensor>& heads = net.holder.outputs;
  const Anchor* anchor = net.anchors.begin();
  net.candidates.clear();
  for (std::size_t head = 0; head < heads.size(); head += 2) {
    anchor = collectLevel(heads[head].firstItem(), heads[head + 1].firstItem(), anchor, net.config,
                          net.candidates);
  }
  assert(anchor == net.anchors.end());
  keepBest(net.candidates, net.config.mostCandidates);
  FaceNms(net.candidates, SortKey::kScore, kSameFaceOverlap);
  return kOk;
}

void FaceBoxesUnrotate(std::span<FaceRecord> faces, Size input, CropRotation rotation) {
  const float right = input.width - 1;
  const float bottom = input.height - 1;
  for (FaceRecord& face : faces) {
    const auto [x0, y0, x1, y1] = face.box;
    if (rotation == CropRotation::kClockwise) {
      face.box = {y0, right - x1, y1, right - x0};
      face.chin = Chin::kRight;
    } else if (rotation == CropRotation::kHalfTurn) {
      face.box = {right - x1, bottom - y1, right - x0, bottom - y0};
      face.chin = Chin::kUp;
    } else if (rotation == CropRotation::kAnticlockwise) {
      face.box = {bottom - y1, x0, bottom - y0, x1};
      face.chin = Chin::kLeft;
    }
  }
}

}  // namespace lowlux::facedetect
