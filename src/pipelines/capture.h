// Everything that belongs to one capture. It is made when the run starts and is gone, with all its
// memory, when the run ends. Fields stand in the order in which the stages fill them, under the
// stage's name, and each stage makes the planes that it fills. Planes are of work size, an eighth
// of the frames' per side.
#pragma once

#include <optional>
#include <vector>

#include "base/image.h"
#include "base/orientation.h"
#include "base/owned_plane.h"
#include "core/fusion/guided_weights.h"
#include "core/fusion/pyramid_fusion.h"
#include "core/motion/motion_model.h"
#include "core/reduce/reduced_frame.h"
#include "core/tones/brightness_map.h"
#include "pipelines/request.h"
#include "pipelines/traits.h"
#include "threadpool/thread_pool.h"

namespace lowlux {

inline constexpr int kDownscaleFactor = 8;

// In Capture::regionOwner: no ghost here.
inline constexpr u8 kNoOwner = 255;

struct Frame {
  ImageRecord image{};  // the caller's pixels, of Capture::size
  float evComp = 0;

  // registerFrames
  OwnedPlane<u8> sampledLuma{};  // before any alignment
  BrightnessLut lut{};           // to the brightness of the anchor
  MotionModel model{};           // from the anchor to this frame, at work size

  // matchBrightness
  ReducedFrame work{};
  OwnedPlane<u8> mappedLuma{};  // work.luma through lut

  // buildColourMask
  OwnedPlane<u8> colourR{}, colourG{}, colourB{};

  // buildExposureWeights; changed by fuseExposures
  OwnedPlane<u8> weightMap{};  // the frame's share of the work-size fusion

  // buildFrameMasks
  OwnedPlane<u8> frameMask{};  // 0..128: how much it covers the darker frames at full size

  // fitFrameMasks
  GuideCoefs maskFit{};  // frameMask by luma; the darkest frame has none

  // weighColours, in A
  OwnedPlane<u8> colourWeight{};  // takes the place of weightMap in the fusion of the chroma
};

// A face in the reference frame, before the merge, and the person behind it.
struct Portrait {
  FaceRect face;  // in the frame's pixels
  OrientationCode orientation;
  OwnedPlane<u8> personMask;  // at full size: high on the person
};

struct Capture {
  // Sorts the frames (of still frames, eight at most) and rounds their size; takes no working
  // memory yet. The caller's records are copied, never changed.
  Capture(MemoryManager* manager, const PipelineTraits& pipeline, const FrameList& list,
          ImageRecord outputImage, const CoreParams& tuning,
          std::optional<OrientationCode> face = {});

  int activeCount() const { return static_cast<int>(frames.size()); }
  bool isBurst() const { return listType == ListType::kBurst; }
  Size workSize() const { return {size.width / kDownscaleFactor, size.height / kDownscaleFactor}; }

  Frame& reference() { return frames[refIndex]; }
  const Frame& reference() const { return frames[refIndex]; }
  // Null when all frames share one EV.
  Frame* belowReference() { return refIndex > 0 ? &frames[refIndex - 1] : nullptr; }
  const Frame* belowReference() const { return refIndex > 0 ? &frames[refIndex - 1] : nullptr; }
  // The anchor is the frame that the others are aligned to.
  int anchorIndex() const {
    return traits.road.registersBelowReference && refIndex > 0 ? refIndex - 1 : refIndex;
  }
  bool hasPerson() const { return !personWeight.empty(); }  // Also: hasFaceMask.
  // An image like the frames' whose pixels nobody needs, with room for the output's size. A frame
  // is warped into it, and then the two change places. In the end it takes the picture.
  ImageRecord& spareImage();

  MemoryManager* const memory;
  const PipelineTraits& traits;
  const CoreParams params;
  const std::optional<OrientationCode> callersFace;  // how the first one is turned
  const ListType listType;
  ImageRecord output;  // of the frames' size on entry; written by the last stage only
  const Size size;     // rounded down to multiples of 16 and 8
  Rect* cropRectOut = nullptr;
  OwnedThreadPool helpers;  // for all stages; null where no thread can be started

  std::vector<Frame> frames;  // darkest first
  int refIndex = 0;           // the first of the frames with the highest EV

  // findPortrait, in A
  std::optional<Portrait> portrait;  // until the merge has used it
  OwnedPlane<u8> personScore;        // 0..255: how surely there is the person; all 0 without a face

  // mergeReferenceGroup, for a burst: the reference becomes the merged group and the last of
  // `frames`. One more frame of the group stays until the motion mask has compared the two.
  std::optional<Frame> motionWitness;

  // buildMotionMask, for a burst
  OwnedPlane<u8> motionBuffer;  // 255 around what moved
  Image spare;                  // the witness's pixels; see spareImage()

  // computeNeuralMask in B, protectFaces in A, given a face
  OwnedPlane<u8> personWeight;  // 0..128. Also: nnMask.

  // matchBrightness
  Rect cropRect;  // at full size: what all aligned frames cover

  // buildColourMask
  OwnedPlane<u8> colourMask;  // 255 around strongly coloured lights

  // protectFaces in A, given a face
  OwnedPlane<u8> personProtection;  // 0..128: personWeight, but for highlights. Also: faceMask.
  OwnedPlane<u8> faceArea;          // 0..255: the face itself. Also: combinedMask.

  // markGhostRegions
  OwnedPlane<u8> regionOwner;  // the one frame that fills a ghost region, or kNoOwner

  // fuseExposures
  OwnedPlane<i32> exposedLuma;  // in 12 bits, but highlights reach beyond
  double targetMean = 0;        // from 0 to 1, for the picture's tones

  // mapTones
  OwnedPlane<u16> tonedLuma;  // 0..4095

  // weighColours
  std::optional<Pyramids<i16>> chromaWeights;  // as the fusion of the chroma takes them

  // processLuma, processChroma; changed by saturateColours
  OwnedPlane<u8> fusedLuma, fusedU, fusedV;
  OwnedPlane<u8> edgeMask;  // high where there is texture

  // saturateColours
  int meanRgbLevel = 0;  // before the change

  // composeOutput: of the output's size and format, but painted only within `size`.
  ImageRecord picture{};
};

}  // namespace lowlux
