// The two pipelines are one road: A serves init mode 1, and B modes 0 and 2. These are the forks
// and the numbers in which they differ. Distances are in work-size pixels unless they say
// otherwise.
#pragma once

#include <array>

#include "pipelines/request.h"

namespace lowlux {

struct PipelineTraits {
  // In the order in which the stages ask for them.
  struct Road {
    bool findsFaces;          // else it takes the caller's
    bool alignsGroupInBatch;  // for the merge; else frame by frame
    bool printsEngineVersion;
    bool registersBelowReference;      // to the frame below the reference, if there is one
    bool printsAnchor;                 // the index of the frame that the others are registered to
    bool alwaysCarriesHighlights;      // also when the brightness of another frame alone is matched
    bool fitsPersonToEdges;            // before exposing; else that was done with the face
    bool exposesForPerson;             // judges the person by luma alone
    bool takesLightsFromDarkerFrames;  // the strongly coloured ones
    bool borderErodesMasks;
    bool takesPersonFromReference;  // alone
    bool fixedSmoothingReach;       // of the highlights' base; else a share of the picture
    bool printsMeanLuminance;
    bool darkensColourHighlights;
    bool liftsPerson;       // in a burst that needed compressing
    bool weighsChromaAnew;  // else by the luma's weights
    bool seeksEdgesBeforeDithering;
    bool keepsPersonsTones;  // as the reference shows them
    bool scalesChroma;       // with the luma; else a frame's chroma is only offset
    bool dithersChromaUpward;
    bool denoisesBeforeRefining;
    bool keepsRoundedSize;  // of an output that is left uncropped
  } road;

  struct Tuning {
    int lowestTone;       // of the brightness and the saturation
    int lowestDenoising;  // of the denoise level and both luma strengths
    bool clampsRefused;   // a refused field, in the caller's record
  } tuning;

  struct Group {
    int witnessOffset;   // of the frame that is compared with the merged one; at most the last
    bool denoisesBelow;  // the frame below the group, with lBlockDenoiseSigma
  } group;

  struct Motion {
    bool matchesBrightness;  // to the anchor's, before frames are compared
    int blurRadius;
    int threshold;  // luma difference that counts as motion
    int coreGrowth;
    int widening;
  } motion;

  struct Transfer {
    int meanRadius;  // full-size pixels
    int rampStart;   // the source's local mean from which the transfer fades in
    int rampLength;  // levels over which it fades in, and out again towards 255
    bool halfWay;    // the target moves only half way to the source
  } transfer;

  struct Exposure {
    int brightLevel;  // above this in the darkest frame, that frame is taken
    int darkLevel;    // else, below this in the reference, the reference is
    int clippingCost;
  } exposure;

  struct Ghosts {
    // How far a mask's solid, thin and narrow parts are grown.
    struct Growth {
      int solid, thin, narrow;
    };
    Growth darkFrameGrowth;  // frames 0 and 1
    Growth brightFrameGrowth;
    int firstGrowth, lastGrowth;  // of the whole mask, before and after that
    int halvingLevel;             // from this luma of the baseline on, differences count half
    int secondFrameLimit;         // frame 1 has no ghosts where the baseline is brighter
    int wellExposedFrom, wellExposedTo;
  } ghosts;

  struct Tones {
    float fillExponent;  // brightens the frame below the reference to fill ghost regions
    int targetShare;     // in 256ths: how far the luminance follows its local target
    // With white as 1: the peak from which highlights are compressed, the tone above which they
    // are, and the room that they are compressed into.
    float compressAbove;
    double compressionKnee;
    double compressionSpan;
    int gammaKnee;       // 12-bit luma up to which the gamma fit changes nothing
    double lowestGamma;  // at 0, all above the knee is white
  } tones;

  struct Luma {
    int darkFrameDetail;  // in thousandths, where neither of the two brightest frames is chosen
    int belowReferenceDetail;
    double shadowGain;
  } luma;

  struct Chroma {
    std::array<int, 2> transferRadii;
  } chroma;

  struct Composition {
    int chromaRadius;
    std::array<int, 4> detailGains;  // in 32nds, from the last frame downward; others have 36
    int refinerGain;
  } composition;
};

// Finds faces by itself and registers to the frame below the reference.
inline constexpr PipelineTraits kPipelineA{
    .road = {.findsFaces = true,
             .alignsGroupInBatch = true,
             .printsEngineVersion = false,
             .registersBelowReference = true,
             .printsAnchor = true,
             .alwaysCarriesHighlights = false,
             .fitsPersonToEdges = false,
             .exposesForPerson = false,
             .takesLightsFromDarkerFrames = true,
             .borderErodesMasks = true,
             .takesPersonFromReference = true,
             .fixedSmoothingReach = true,
             .printsMeanLuminance = false,
             .darkensColourHighlights = true,
             .liftsPerson = false,
             .weighsChromaAnew = true,
             .seeksEdgesBeforeDithering = true,
             .keepsPersonsTones = true,
             .scalesChroma = true,
             .dithersChromaUpward = true,
             .denoisesBeforeRefining = true,
             .keepsRoundedSize = true},
    .tuning = {.lowestTone = 0, .lowestDenoising = -1, .clampsRefused = true},
    .group = {.witnessOffset = kMaxFrames, .denoisesBelow = true},
    .motion = {.matchesBrightness = false,
               .blurRadius = 1,
               .threshold = 10,
               .coreGrowth = 7,
               .widening = 6},
    .transfer = {.meanRadius = 2, .rampStart = 178, .rampLength = 32, .halfWay = false},
    .exposure = {.brightLevel = 224, .darkLevel = 16, .clippingCost = 60},
    .ghosts = {.darkFrameGrowth = {6, 2, 3},
               .brightFrameGrowth = {8, 2, 5},
               .firstGrowth = 0,
               .lastGrowth = 2,
               .halvingLevel = 221,
               .secondFrameLimit = 241,
               .wellExposedFrom = 40,
               .wellExposedTo = 212},
    .tones = {.fillExponent = 0.67f,
              .targetShare = 256,
              .compressAbove = 1.01f,
              .compressionKnee = 0.18,
              .compressionSpan = 0.82,
              .gammaKnee = 256,
              .lowestGamma = 0},
    .luma = {.darkFrameDetail = 160, .belowReferenceDetail = 100, .shadowGain = 0.25},
    .chroma = {.transferRadii = {16, 8}},
    .composition = {.chromaRadius = 4, .detailGains = {32, 34, 36, 36}, .refinerGain = 30},
};

// Takes the caller's faces and registers to the reference.
inline constexpr PipelineTraits kPipelineB{
    .road = {.findsFaces = false,
             .alignsGroupInBatch = false,
             .printsEngineVersion = true,
             .registersBelowReference = false,
             .printsAnchor = false,
             .alwaysCarriesHighlights = true,
             .fitsPersonToEdges = true,
             .exposesForPerson = true,
             .takesLightsFromDarkerFrames = false,
             .borderErodesMasks = false,
             .takesPersonFromReference = false,
             .fixedSmoothingReach = false,
             .printsMeanLuminance = true,
             .darkensColourHighlights = false,
             .liftsPerson = true,
             .weighsChromaAnew = false,
             .seeksEdgesBeforeDithering = false,
             .keepsPersonsTones = false,
             .scalesChroma = false,
             .dithersChromaUpward = false,
             .denoisesBeforeRefining = false,
             .keepsRoundedSize = false},
    .tuning = {.lowestTone = -100, .lowestDenoising = 0, .clampsRefused = false},
    .group = {.witnessOffset = 3, .denoisesBelow = false},
    .motion = {.matchesBrightness = true,
               .blurRadius = 3,
               .threshold = 20,
               .coreGrowth = 8,
               .widening = 10},
    .transfer = {.meanRadius = 1, .rampStart = 208, .rampLength = 16, .halfWay = true},
    .exposure = {.brightLevel = 168, .darkLevel = 48, .clippingCost = 0},
    .ghosts = {.darkFrameGrowth = {5, 1, 2},
               .brightFrameGrowth = {4, 2, 3},
               .firstGrowth = 5,
               .lastGrowth = 0,
               .halvingLevel = 225,
               .secondFrameLimit = 249,
               .wellExposedFrom = 64,
               .wellExposedTo = 224},
    .tones = {.fillExponent = 0.8f,
              .targetShare = 200,
              .compressAbove = 1.03f,
              .compressionKnee = 0.13,
              .compressionSpan = 0.87,
              .gammaKnee = 512,
              .lowestGamma = 0.8},
    .luma = {.darkFrameDetail = 300, .belowReferenceDetail = 120, .shadowGain = 0.1},
    .chroma = {.transferRadii = {42, 36}},
    .composition = {.chromaRadius = 1, .detailGains = {32, 30, 24, 24}, .refinerGain = 25},
};

}  // namespace lowlux
