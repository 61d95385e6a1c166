/*
 * Stores settings one at a time, pulling numbers into range instead of rejecting them, so a caller
 * gets no sign that a value was changed. The setters do not depend on each other's order. Values
 * outside their ranges, such as a negative denoise level, have to be written to the field
 * directly.
 */
#include "gloaming/control/params.h"

#include <algorithm>

namespace lowlux::gloaming {

void GloamingSetRefIndex(GloamingParams& params, int index) {
  params.refIndex = std::min(index, kGloamingMaxFrames - 1);
  // Old candidates are cleared so that at most one flag is set. Index 15 is stored as 11 and marks
  // frame 11; -1 is stored as it is and marks none.
  params.refFlags = {};
  if (index >= 0) params.refFlags[params.refIndex] = true;
}

void GloamingSetFaceRect(GloamingParams& params, const GloamingFace& face) {
  if (face.count == 1) params.face = face;
}

void GloamingSetReservedValue(GloamingParams& params, u64 value) { params.reservedValue = value; }

void GloamingSetAlignMode(GloamingParams& params, int value) {
  params.alignMode = std::clamp(value, 0, 2);
}

void GloamingSetDenoiseLevel(GloamingParams& params, int value) {
  // A value of -1 ends up as 0, which copies the reference, and not as the noise measurement that
  // a negative field asks for.
  params.denoiseLevel = std::clamp(value, 0, 10);
}

void GloamingSetRefineEnable(GloamingParams& params, int value) {
  params.refineEnable = std::clamp(value, 0, 1);
}

void GloamingSetRefineStrength(GloamingParams& params, int value) {
  params.refineStrength = std::clamp(value, 0, 6);
}

void GloamingSetRefineRadius(GloamingParams& params, int value) {
  params.refineRadius = std::clamp(value, 0, 6);
}

void GloamingSetPrefilterKind(GloamingParams& params, int value) {
  params.prefilterKind = std::clamp(value, 0, 1);
}

void GloamingSetPrefilterSizeY(GloamingParams& params, int value) {
  params.prefilterSizeY = std::clamp(value, 1, 5);
}

void GloamingSetPrefilterSizeUV(GloamingParams& params, int value) {
  params.prefilterSizeUV = std::clamp(value, 1, 5);
}

void GloamingSetPrefilterDownscaleUV(GloamingParams& params, int value) {
  params.prefilterDownscaleUV = std::clamp(value, 0, 1);
}

void GloamingSetLearnedFilterSet(GloamingParams& params, int value) {
  params.learnedFilterSet = std::clamp(value, 0, 3);
}

void GloamingSetLumaDenoiseMode(GloamingParams& params, int value) {
  // The upper bounds of the three post-process mode setters are the last values of their enums and
  // have to grow with them.
  params.lumaDenoiseMode = std::clamp(value, 0, 2);
}

void GloamingSetLumaDenoiseStrength(GloamingParams& params, int value) {
  params.lumaDenoiseStrength = std::clamp(value, 0, 20);
}

void GloamingSetChromaDenoiseMode(GloamingParams& params, int value) {
  params.chromaDenoiseMode = std::clamp(value, 0, 2);
}

void GloamingSetChromaDenoiseStrength(GloamingParams& params, int value) {
  params.chromaDenoiseStrength = std::clamp(value, 0, 20);
}

void GloamingSetLumaPostDenoiseMode(GloamingParams& params, int value) {
  params.lumaPostDenoiseMode = std::clamp(value, 0, 4);
}

void GloamingSetLumaPostDenoiseStrength(GloamingParams& params, int value) {
  params.lumaPostDenoiseStrength = std::clamp(value, 0, 20);
}

}  // namespace lowlux::gloaming
