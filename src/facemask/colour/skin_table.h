// How like skin a Y, U, V colour is, whoever's face it may be.
#pragma once

#include "facemask/image/mask_image.h"

namespace lowlux::facemask {

// The box of colours that skin can have.
bool mayBeSkin(Colour yuv);

// 255 inside that box, falling to 0 within 16 levels of chroma; in cells of 16 x 2 x 2 levels.
u8 MaskColourLikelihoodTable(Colour yuv);

// Inside `rect`, moves the mask strength / 256 of the way down to its colour's likelihood.
// FaceMaskErrBadValue unless the image is kSkinLookup and of the mask's size.
FaceMaskStatus MaskRefineBySkinTable(const MaskImage& image, const Rect& rect, int strength,
                                     MaskPlaneView mask);

// Squared distances that weigh V most and Y hardly; the second is half as strict.
i64 MaskColourDistanceYuv(Colour yuv, Colour reference);
i64 MaskColourDistanceYuv2(Colour yuv, Colour reference);

}  // namespace lowlux::facemask
