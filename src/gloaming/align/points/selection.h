// Ways to thin a list of corners out, and to fill one up.
#pragma once

#include "base/plane.h"
#include "gloaming/align/points/keypoint.h"

namespace lowlux::gloaming::align {

// Strongest first; equals keep their order.
void SortByResponse(Keypoints& keypoints);

// Cuts a longer list to its `count` strongest, sorted. With `keepOrder` they stay as they were
// listed, and those that tie with the last of them stay too.
void RetainBest(Keypoints& keypoints, int count, bool keepOrder = false);

// Keeps those at least `border` pixels from every edge.
void FilterByBorder(Keypoints& keypoints, Size image, int border);

// When a corner lies in the square window around another, only the stronger of them stays; of
// equals the earlier. They must be in reading order.
void SuppressNonMaxima(Keypoints& keypoints, int window);

// Replaces the responses. Pixels up to block / 2 + 1 from a keypoint are read, also beyond the
// edge.
void HarrisResponses(ConstPlane<u8> image, Keypoints& keypoints, int block = 7, float k = 0.04f);

// About `target` corners from all over `area`: each of its side x side cells gives up to `perCell`
// strong ones, and the best of the others make up the number. Reads the image as HarrisResponses.
void distributeOverArea(Keypoints& keypoints, ConstPlane<u8> image, const Rect& area, int side,
                        int target, int perCell);
// The same over the whole image.
void DistributeOverGrid(Keypoints& keypoints, ConstPlane<u8> image, int side, int target);

// Gives each cell of a grid an equal share of `target` points: its strongest, and where those are
// too few, random ones on steep slopes.
void FillGridRandom(ConstPlane<u8> image, Keypoints& keypoints, int target, Size grid);
// The steeper half of 2 * `needed` draws, reading the table at `cursor`. A draw too near the
// image's edge gives (0, 0), which no tracker follows.
Keypoints FillCellRandom(ConstPlane<u8> image, int needed, const Rect& cell, int& cursor);

}  // namespace lowlux::gloaming::align
