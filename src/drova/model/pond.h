// The pond is the few buffers that all feature maps of a net share. While it is planned, a node
// stands for each.
#pragma once

#include "drova/model/net.h"

namespace lowlux::drova {

struct PST_DROVAIMGNODE {
  PST_DROVAIMG first;  // the map that it was made for, which fixes its capacity
  bool busy = true;    // its map still has readers to come
};

using NodeList = std::vector<PST_DROVAIMGNODE>;

// Takes the first free node that is large enough, or else a new one, and writes its number into the
// image's ID. A list of one node always grows. DROVA_ERR_POND beyond 255 nodes.
Result dvGetImgFromImgNodeList(PST_DROVAIMG& image, NodeList& nodes);
// Frees the image's node.
Result dvThrowImgToImgList(const PST_DROVAIMG& image, NodeList& nodes);

// Points the image at the buffer of its node.
Result dvPickImgFromPond(std::span<PST_DROVAPONDIMG> pond, PST_DROVAIMG& image);

}  // namespace lowlux::drova
