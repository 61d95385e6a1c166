// The segment test: a pixel is a corner when 9 pixels in a row, of the 16 on a circle of radius 3
// around it, are all darker or all brighter than it by more than a threshold.
#pragma once

#include "base/plane.h"
#include "gloaming/align/points/keypoint.h"

namespace lowlux::gloaming::align {

// The largest threshold at which the pixel is a corner, or -1. Its circle must lie in the image.
int FastScore(ConstPlane<u8> image, int x, int y);

// The corners in reading order. With `suppress`, only those whose score, which is then their
// response, is above that of the eight pixels around them. Neighbours that tie both go, so a drawn
// picture of flat areas without any noise may have no corners at all.
Keypoints DetectFast(int threshold, bool suppress, ConstPlane<u8> image);
// The same for the corners in some of the rows.
Keypoints FastRows(int threshold, bool suppress, ConstPlane<u8> image, Range rows);

}  // namespace lowlux::gloaming::align
