#pragma once

#include <memory>

#include "base/memory/memory_pool.h"
#include "pipelines/capture.h"

namespace lowlux {

// The 30 MiB in which pipeline A looks for a face and paints its mask; null in B, or without room.
std::unique_ptr<MemoryPool> takeFaceMemory(const Capture& capture);

// Looks for a face in the reference and, given one, builds the masks that protect it. Without
// memory there is no face.
void protectFaces(Capture& capture, const MemoryPool* faceMemory);

// Given a face: makes faceArea, personWeight and personProtection from personScore and the
// work-size `protection` that was drawn around the face.
void combineFaceMasks(Capture& capture, ConstPlane<u8> protection);

}  // namespace lowlux
