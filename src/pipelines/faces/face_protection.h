#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Pipeline A: looks for a face in the reference and, given one, builds the masks that protect it.
// The detector and the mask painter live in a pool of 30 MiB; without room for it there is no face.
void protectFaces(Capture& capture);

// Given a face: makes faceArea, personWeight and personProtection from personScore and the
// work-size `protection` that was drawn around the face.
void combineFaceMasks(Capture& capture, ConstPlane<u8> protection);

}  // namespace lowlux
