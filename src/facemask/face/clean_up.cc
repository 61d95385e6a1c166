/*
 * Decides which connected pieces of a cut mask belong to the face and erases the others. Thin runs
 * are removed first, so that pieces joined by a strand are already apart when they are labelled.
 * The main piece is then chosen by its pixels in the face's rectangle, and the other pieces are
 * judged against it in a frame turned so that the chin points down. Painting still happens in the
 * mask as it lies.
 */
#include "facemask/face/clean_up.h"

#include <cstdlib>

#include "facemask/raster/components.h"
#include "facemask/raster/runs.h"
#include "facemask/shapes/landmarks.h"

namespace lowlux::facemask {
namespace {

constexpr int kSlackAbove = 11;
constexpr int kSlackBeside = 9;
constexpr int kShortestRunBesideRectangle = 4;
constexpr int kShortestRunBesideLandmarks = 5;

// Of the three largest pieces that meet the face, the one with most pixels in it. The first piece
// stands in for those that are missing.
const MaskComponent& mainPieceOf(const Pieces& pieces, const Rect& face) {
  struct Candidate {
    const MaskComponent* piece;
    i64 pixels;
  };
  // The list must hold at least one piece, which the caller checks first. If none meets the face,
  // this first piece becomes the main one.
  const Candidate standIn{&pieces.list[0], 0};
  std::array largest{standIn, standIn, standIn};
  for (const MaskComponent& piece : pieces.list) {
    const Rect& box = piece.box;
    if (box.left >= face.right || box.right <= face.left || box.top >= face.bottom ||
        box.bottom <= face.top) {
      continue;
    }
    Candidate moving{&piece, piece.area};
    bool placed = false;
    for (Candidate& place : largest) {
      // Once a piece has found its place, `placed` stays true and the rest move down by one. With
      // areas 50, 30 and 10, a piece of 40 takes the second place, 30 moves to the third and 10
      // drops out.
      placed |= moving.pixels > place.pixels;
      if (placed) std::swap(moving, place);
    }
  }
  Candidate best = standIn;
  for (const Candidate& candidate : largest) {
    // Area alone chose the three candidates; counting within the face lets a smaller piece that
    // fills it beat a larger one that barely touches it.
    const i64 pixels = pieces.pixelsIn(*candidate.piece, candidate.piece->box.intersected(face));
    if (pixels > best.pixels) best = {candidate.piece, pixels};
  }
  return *best.piece;
}

// Judges pieces in the frame in which the face stands upright.
class PieceJudge {
 public:
  PieceJudge(const FaceMaskFaceInfo& face, Size size, KeepMode mode, const MaskComponent& main)
      : angle_(face.angle),
        size_(size),
        mode_(mode),
        face_(upright(face.rect)),
        main_(upright(main)) {
    // Four points or none leave landmarks_ empty, which switches off liesAmongLandmarks.
    if (kindOf(face) != FaceKind::kRectangle) landmarks_ = upright(boxOf(face.points));
  }

  bool keeps(const MaskComponent& asItLies) const {
    const MaskComponent piece = upright(asItLies);
    if (piece.label == main_.label) return mode_ <= KeepMode::kWithNeighbours || landmarks_;
    return belongsToMain(piece) || liesAmongLandmarks(piece);
  }

 private:
  Rect upright(const Rect& box) const { return FaceMaskRotateToUpright(angle_, size_, box); }
  MaskComponent upright(const MaskComponent& piece) const {
    return {piece.label, upright(piece.box), piece.area,
            FaceMaskRotateToUpright(angle_, size_, piece.centre)};
  }

  bool belongsToMain(const MaskComponent& piece) const {
    constexpr int kSmallestArea = 20;
    if (piece.area < kSmallestArea) return false;
    const int sideways = std::abs(piece.centre.x - main_.centre.x);
    if (mode_ == KeepMode::kWithNeck) {
      // With a face 90 wide and 120 high, the piece's centre may lie up to 29 columns aside and
      // its top at most 11 rows below the main box.
      return piece.centre.y >= main_.box.bottom && sideways < face_.width() / 3 &&
             piece.box.top - main_.box.bottom < face_.height() / 10;
    }
    return mode_ == KeepMode::kWithNeighbours && face_.left < piece.centre.x &&
           piece.centre.x < face_.right && sideways < face_.width() / 2 &&
           piece.box.bottom >= main_.box.top - kSlackAbove;
  }

  bool liesAmongLandmarks(const MaskComponent& piece) const {
    constexpr int kSpeckArea = 10;
    // With a main piece of 1000 pixels, this lets through pieces of 11 to 499.
    if (!landmarks_ || piece.area <= kSpeckArea || piece.area >= main_.area / 2) return false;
    const auto [left, top, right, bottom] = *landmarks_;
    return within(piece.box.bottom, top - kSlackAbove, bottom - 1) &&
           piece.box.left >= left - kSlackBeside && piece.box.right <= right + kSlackBeside &&
           left < piece.centre.x && piece.centre.x < right;
  }

  // The angle and the size must stay declared before the boxes: members are initialised in this
  // order, and upright() reads both while face_ and main_ are being set.
  int angle_;
  Size size_;
  KeepMode mode_;
  Rect face_;
  MaskComponent main_;
  std::optional<Rect> landmarks_;
};

void clearLoneBorderPixels(MaskPlaneView mask) {
  const auto clearIfLone = [](u8& outer, u8 inner) {
    if (outer == kFace && inner != kFace) outer = 0;
  };
  // The width test keeps out a mask of one column, which has no inner neighbour to read.
  for (int y = 0; y < mask.height && mask.width > 1; ++y) {
    clearIfLone(mask.at(0, y), mask.at(1, y));
    clearIfLone(mask.at(mask.width - 1, y), mask.at(mask.width - 2, y));
  }
  for (int x = 0; x < mask.width && mask.height > 1; ++x) {
    clearIfLone(mask.at(x, 0), mask.at(x, 1));
    clearIfLone(mask.at(x, mask.height - 1), mask.at(x, mask.height - 2));
  }
}

}  // namespace

FaceKind kindOf(const FaceMaskFaceInfo& face) {
  if (face.points.size() == kShortSet) return FaceKind::k16Points;
  return face.points.size() == kFullSet ? FaceKind::k95Points : FaceKind::kRectangle;
}

void MaskKeepFaceComponents(MemoryManager* memory, MaskPlaneView mask, KeepMode mode, FaceKind kind,
                            const FaceMaskFaceInfo& face) {
  MaskRemoveThinRunsForFace(mask, face, kind, mask);
  const Pieces pieces(memory, mask);
  if (pieces.list.size() == 0) return;
  const PieceJudge judge(face, mask.size(), mode, mainPieceOf(pieces, face.rect));
  for (const MaskComponent& piece : pieces.list) {
    if (!judge.keeps(piece)) pieces.paint(piece, mask, 0, [](u8 value) { return value == kFace; });
  }
  clearLoneBorderPixels(mask);
}

FaceMaskStatus MaskRemoveThinRunsForFace(ConstMask src, const FaceMaskFaceInfo& face, FaceKind kind,
                                         MaskPlaneView dst) {
  if (src.size() != dst.size()) return FaceMaskErrBadValue;
  copyPlane(src, dst);
  const FaceMaskLandmarkSet p = face.points;
  const auto clearOutside = [=](int left, int top, int right, int minimum) {
    MaskRemoveThinRunsOutside(dst, {left, std::max(top, 0), right}, minimum);
  };
  // The head ends as far above the brow as the chin lies below it.
  const auto clearOutsideHead = [&](int left, int right, int brow, int chin) {
    // A brow at row 100 and a chin at row 180 put the top of the head at 2 * 100 - 180 = 20;
    // clearOutside raises a negative row to 0.
    clearOutside(p[left].x, 2 * p[brow].y - p[chin].y, p[right].x, kShortestRunBesideLandmarks);
  };
  if (kind == FaceKind::kRectangle) {
    clearOutside(face.rect.left, face.rect.top - face.rect.height() / 5, face.rect.right,
                 kShortestRunBesideRectangle);
  } else if (kind == FaceKind::k16Points) {
    // The kind comes from the caller, so the count is checked before points are indexed. On this
    // failure `dst` already holds the plain copy.
    if (p.size() < kShortSet) return FaceMaskErrBadValue;
    clearOutsideHead(of16::kLeftCheek, of16::kRightCheek, of16::kLeftBrowInner, of16::kChin);
  } else if (kind == FaceKind::k95Points) {
    if (p.size() < kFullSet) return FaceMaskErrBadValue;
    clearOutsideHead(of95::kLeftTemple + 1, of95::kRightTemple - 1, of95::kLeftBrowMiddle,
                     of95::kChin);
  }
  return FaceMaskOk;
}

MaskPoint FaceMaskRotateToUpright(int angle, Size plane, MaskPoint point) {
  // In a plane of 100 by 80 with the chin to the right, (10, 20) goes to (79 - 20, 10) = (59, 10),
  // and the turned plane is 80 by 100.
  const MaskPoint mirrored{plane.width - 1 - point.x, plane.height - 1 - point.y};
  const Chin chin = chinOf(angle);
  if (chin == Chin::kRight) return {mirrored.y, point.x};
  if (chin == Chin::kUp) return mirrored;
  if (chin == Chin::kLeft) return {point.y, mirrored.x};
  return point;
}

Rect FaceMaskRotateToUpright(int angle, Size plane, const Rect& box) {
  // A turn changes which corner is top left, so boxOf puts the two turned corners back in order.
  return boxOf(std::array{FaceMaskRotateToUpright(angle, plane, MaskPoint{box.left, box.top}),
                          FaceMaskRotateToUpright(angle, plane, MaskPoint{box.right, box.bottom})});
}

}  // namespace lowlux::facemask
