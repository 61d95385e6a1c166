// Full-range BT.601 in the roundings that the converters use. Each works in place.
#pragma once

#include "toolkit/convert/pixel_run.h"

namespace lowlux::toolkit {

using Arithmetic = void (*)(PixelRun& run);

// YUV to RGB. The factors have five fraction bits, and the sum is rounded or each term floored.
void rgbRounded(PixelRun& run);
void rgbByTerms(PixelRun& run);
// Truncates. Green is summed in another order right of the last whole 16 columns.
void rgbInFloats(PixelRun& run);

// RGB to YUV. Y = (19 R + 38 G + 7 B) >> 6; U and V are B - Y and R - Y times two factors, floored.
void yuvFixed(PixelRun& run);           // 9/16 and 91/128
void yuvFixedInEighths(PixelRun& run);  // 4/8 and 7/8
void yuvFixedIn32nds(PixelRun& run);    // 18/32 and 23/32
// Truncates. The last one to eight columns are computed in double precision.
void yuvInFloats(PixelRun& run);

}  // namespace lowlux::toolkit
