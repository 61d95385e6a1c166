// The domain transform in its recursive form: a blur along rows and columns for which the distance
// between two neighbours grows with the guide's step between them. Runs on the calling thread.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux::wicken {

// Blurs `image` in place over about sigmaS samples, but not across steps of a few sigmaR in the
// guide, which may be the image itself. More than 2 iterations are logged, and run all the same.
void domainTransformFilter(MemoryManager* memory, ConstPlane<float> guide, Plane<float> image,
                           int iterations, float sigmaS, float sigmaR);

// One sweep forward and one back, in place. `distances` has the image's size and holds each
// sample's distance to the next one in its row, or in its column.
void recursiveFilterRows(MemoryManager* memory, ConstPlane<float> distances, Plane<float> image,
                         float sigma);
void recursiveFilterColumns(MemoryManager* memory, ConstPlane<float> distances, Plane<float> image,
                            float sigma);

}  // namespace lowlux::wicken
