// Connected components: the regions that the samples of one value form in a mask.
#pragma once

#include <vector>

#include "base/owned_plane.h"

namespace lowlux::wicken {

struct Component {
  int area = 0;
  Rect bounds;  // right and bottom are exclusive, as in every Rect

  friend bool operator==(const Component&, const Component&) = default;
};

// Components are numbered from 1 as the scan meets them: from the top, each row from the right.
struct ComponentSet {
  std::vector<Component> records;  // records[n - 1] describes component n
  OwnedPlane<i16> labels;          // each sample's component number; 0 for none
};

enum class Connectivity { kFour, kEight };

struct ComponentParams {
  u8 value = 255;
  Connectivity connectivity = Connectivity::kFour;
  // Each run of samples that touches no labelled run above takes a provisional label, counted down
  // from maximumCount - 1. When they are used up, such runs belong to no component.
  int maximumCount = 1024;
  bool relabel = true;  // false leaves the provisional labels in the label plane
};

// Finds and measures the regions of params.value; to search only a rectangle, crop the mask.
// A maximumCount outside 1 .. 32768 is logged and finds nothing.
ComponentSet componentsLabel(MemoryManager* memory, ConstPlane<u8> mask,
                             const ComponentParams& params);

}  // namespace lowlux::wicken
