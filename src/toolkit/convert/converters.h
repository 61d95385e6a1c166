// The converters between pixel formats, a line for each. They are called as functions:
//
//   const ImgStatus status = ImgNv21ToRgb24(&frame, &picture);
//
// Those that convert an odd last row need (height + 1) / 2 rows of chroma in a 4:2:0 image, one
// more than imageCreate makes.
#pragma once

#include "toolkit/convert/converter.h"

namespace lowlux::toolkit {

// clang-format off
inline constexpr Walk kAllFrom1x1 {.smallest{1, 1}, .step{1, 1}};
// With a width of 5 a YUYV row counts as 10 bytes, so the fifth pixel has its U at byte 9, but a V
// at byte 11 would lie outside. Reading repeats the V before it, and writing leaves it out.
inline constexpr Walk kAllFrom2x1 {.smallest{2, 1}, .step{1, 1}};
// With a height of 5 in a 4:2:0 image, row 4 uses chroma row 2, so that row must exist. An odd
// last column gets a chroma sample of its own only where the chroma pitch has room for it.
inline constexpr Walk kAllFrom2x2 {.smallest{2, 2}, .step{1, 1}};
// A width of 7 converts 6 columns, but an odd last row is converted too. That suits only formats
// with a chroma row for each row of pixels.
inline constexpr Walk kWholePairs {.smallest{2, 2}, .step{2, 1}};
// A 7 x 5 destination gets 6 x 4 pixels. Column 6 and row 4 keep their old contents, and the call
// still returns ImgOk.
inline constexpr Walk kWholeBlocks{.smallest{2, 2}, .step{2, 2}};
// A height of 5 is refused before anything is written, while an odd last column is converted.
inline constexpr Walk kEvenHeights{.smallest{2, 2}, .step{1, 1}, .refusesOddHeights = true};
// As kEvenHeights, except that an odd last column is left as it was.
inline constexpr Walk kEvenInPairs{.smallest{2, 2}, .step{2, 1}, .refusesOddHeights = true};
// Row 3 takes its luma from row 3 and its chroma from row 2. This matters only for a source with
// chroma in each row; where two rows share a chroma row, both would read the same one anyway.
inline constexpr Walk kUpperChroma{.smallest{2, 2}, .step{2, 2}, .repeatsUpperChroma = true};

// YUV to 24-bit RGB. The first two write blue first, whatever their names say.
inline constexpr Converter ImgNv12ToRgb24         {kNv12,   kBgr24,  rgbRounded,        kWholeBlocks};
inline constexpr Converter ImgNv21ToRgb24         {kNv21,   kBgr24,  rgbRounded,        kWholeBlocks};
// Besides the byte order, the arithmetic function differs from the line above, so this is not
// simply that line with red and blue exchanged.
inline constexpr Converter ImgNv21ToRgb24RgbOrder {kNv21,   kRgb24,  rgbByTerms,        kWholeBlocks};
// The arithmetic does not depend on the byte order: it leaves R, G and B in channels 0, 1 and 2,
// and the writer of kBgr24 stores them at bytes 2, 1 and 0.
inline constexpr Converter ImgI420ToBgr24         {kI420,   kBgr24,  rgbByTerms,        kWholeBlocks};
inline constexpr Converter ImgI420ToRgb24         {kI420,   kRgb24,  rgbByTerms,        kWholeBlocks};
// Where the I420 lines stop at whole blocks, these two also convert an odd last row and column. A
// 5 x 5 image therefore needs three chroma rows here and two there.
inline constexpr Converter ImgYv12ToBgr24         {kYv12,   kBgr24,  rgbByTerms,        kAllFrom2x2};
inline constexpr Converter ImgYv12ToRgb24         {kYv12,   kRgb24,  rgbByTerms,        kAllFrom2x2};
// No rows share chroma in YUYV, so a single row is enough.
inline constexpr Converter ImgYuyvToBgr24         {kYuyv,   kBgr24,  rgbByTerms,        kAllFrom2x1};
inline constexpr Converter ImgYuyvToRgb24         {kYuyv,   kRgb24,  rgbByTerms,        kAllFrom2x1};

// YUV to 32-bit RGB, with the alpha as a third argument.
inline constexpr Converter ImgNv21ToBgra32        {kNv21,   kBgra32, rgbInFloats,       kWholeBlocks};
inline constexpr Converter ImgNv21ToRgba32        {kNv21,   kRgba32, rgbRounded,        kWholeBlocks};
inline constexpr Converter ImgNv12ToBgra32        {kNv12,   kBgra32, rgbByTerms,        kWholeBlocks};
inline constexpr Converter ImgNv12ToRgba32        {kNv12,   kRgba32, rgbByTerms,        kWholeBlocks};
inline constexpr Converter ImgI420ToBgra32        {kI420,   kBgra32, rgbByTerms,        kWholeBlocks};
inline constexpr Converter ImgI420ToRgba32        {kI420,   kRgba32, rgbByTerms,        kWholeBlocks};
// Each row has its own chroma row in NV16, so an odd height is converted in full and only an odd
// last column is left out.
inline constexpr Converter ImgNv16ToBgra32        {kNv16,   kBgra32, rgbByTerms,        kWholePairs};
inline constexpr Converter ImgNv16ToRgba32        {kNv16,   kRgba32, rgbByTerms,        kWholePairs};
inline constexpr Converter ImgYuyvToRgba32        {kYuyv,   kRgba32, rgbByTerms,        kAllFrom2x1};

// RGB to YUV 4:2:0.
inline constexpr Converter ImgBgr24ToNv12         {kBgr24,  kNv12,   yuvFixed,          kAllFrom2x2};
// The arithmetic sees one row at a time, and the writer skips chroma on odd rows. The lower row of
// a 2 x 2 block thus has no influence on the block's chroma.
inline constexpr Converter ImgRgb24ToNv12         {kRgb24,  kNv12,   yuvFixed,          kAllFrom2x2};
inline constexpr Converter ImgBgra32ToNv12        {kBgra32, kNv12,   yuvFixed,          kAllFrom2x2};
inline constexpr Converter ImgRgba32ToNv12        {kRgba32, kNv12,   yuvFixed,          kAllFrom2x2};
inline constexpr Converter ImgBgr24ToNv21         {kBgr24,  kNv21,   yuvFixed,          kAllFrom2x2};
inline constexpr Converter ImgRgb24ToNv21         {kRgb24,  kNv21,   yuvFixed,          kAllFrom2x2};
// This line and the next use yuvInFloats where their NV12 counterparts use yuvFixed, so a change
// to the fixed-point arithmetic does not reach them.
inline constexpr Converter ImgBgra32ToNv21        {kBgra32, kNv21,   yuvInFloats,       kAllFrom2x2};
inline constexpr Converter ImgRgba32ToNv21        {kRgba32, kNv21,   yuvInFloats,       kAllFrom2x2};
inline constexpr Converter ImgBgr24ToI420         {kBgr24,  kI420,   yuvFixed,          kAllFrom2x2};
inline constexpr Converter ImgRgb24ToI420         {kRgb24,  kI420,   yuvFixed,          kAllFrom2x2};
inline constexpr Converter ImgBgra32ToI420        {kBgra32, kI420,   yuvFixed,          kAllFrom2x2};
inline constexpr Converter ImgRgba32ToI420        {kRgba32, kI420,   yuvFixed,          kAllFrom2x2};

// RGB to YUV 4:2:2 and 4:4:4.
inline constexpr Converter ImgRgba32ToYuyv        {kRgba32, kYuyv,   yuvFixed,          kAllFrom2x1};
inline constexpr Converter ImgBgr24ToYuyv         {kBgr24,  kYuyv,   yuvFixed,          kAllFrom2x1};
inline constexpr Converter ImgRgb24ToYuyv         {kRgb24,  kYuyv,   yuvFixed,          kAllFrom2x1};
// The packed 4:2:2 formats differ only in where the writer puts the bytes of a pair. YUYV has luma
// at 0 and 2, U at 1 and V at 3; YVYU exchanges U and V; UYVY has U at 0, luma at 1 and 3, and V
// at 2; VYUY is UYVY with U and V exchanged.
inline constexpr Converter ImgBgr24ToYvyu         {kBgr24,  kYvyu,   yuvFixed,          kAllFrom2x1};
inline constexpr Converter ImgRgb24ToYvyu         {kRgb24,  kYvyu,   yuvFixed,          kAllFrom2x1};
inline constexpr Converter ImgBgr24ToUyvy         {kBgr24,  kUyvy,   yuvFixed,          kAllFrom2x1};
inline constexpr Converter ImgRgb24ToUyvy         {kRgb24,  kUyvy,   yuvFixed,          kAllFrom2x1};
inline constexpr Converter ImgBgr24ToVyuy         {kBgr24,  kVyuy,   yuvFixed,          kAllFrom2x1};
inline constexpr Converter ImgRgb24ToVyuy         {kRgb24,  kVyuy,   yuvFixed,          kAllFrom2x1};
// The chroma planes have half the width and the full height. For a width of 5 the third sample is
// at byte 2 of a chroma row, and is stored only if the pitch is at least 3.
inline constexpr Converter ImgBgr24ToI422h        {kBgr24,  kI422H,  yuvFixed,          kAllFrom2x1};
inline constexpr Converter ImgRgb24ToI422h        {kRgb24,  kI422H,  yuvFixed,          kAllFrom2x1};
// V is in plane 1 and U in plane 2, both at full size. With nothing shared, a single pixel is
// enough.
inline constexpr Converter ImgRgb24ToYv24         {kRgb24,  kYv24,   yuvFixed,          kAllFrom1x1};
// The two byte orders have an arithmetic function each, so a change to one leaves the other line
// as it is.
inline constexpr Converter ImgBgra32ToNv16        {kBgra32, kNv16,   yuvFixedInEighths, kAllFrom2x2};
inline constexpr Converter ImgRgba32ToNv16        {kRgba32, kNv16,   yuvFixedIn32nds,   kAllFrom2x2};

// YUV to YUV. Chroma is picked or repeated, never blended.
inline constexpr Converter ImgNv21ToI420          {kNv21,   kI420,   nullptr,           kWholeBlocks};
// Between 4:2:0 formats the samples keep their values: the reader repeats each over its pair, and
// the writer picks it up again at the even column.
inline constexpr Converter ImgNv12ToI420          {kNv12,   kI420,   nullptr,           kWholeBlocks};
inline constexpr Converter ImgI420ToNv21          {kI420,   kNv21,   nullptr,           kWholeBlocks};
// An odd height loses its last row here, but is refused by the NV12 and NV21 lines that follow.
inline constexpr Converter ImgI420ToYuyv          {kI420,   kYuyv,   nullptr,           kWholeBlocks};
inline constexpr Converter ImgNv12ToYuyv          {kNv12,   kYuyv,   nullptr,           kEvenHeights};
inline constexpr Converter ImgNv21ToYuyv          {kNv21,   kYuyv,   nullptr,           kEvenHeights};
// The chroma of odd source rows is dropped, so rows 0 and 1 both end up with that of row 0.
inline constexpr Converter ImgYuyvToNv12          {kYuyv,   kNv12,   nullptr,           kEvenHeights};
inline constexpr Converter ImgYuv24ToNv21         {kYuv24,  kNv21,   nullptr,           kEvenHeights};
inline constexpr Converter ImgNv21ToYuv24         {kNv21,   kYuv24,  nullptr,           kEvenHeights};
// Chroma rows 0, 2, 4 and so on of the source are kept and the others dropped.
inline constexpr Converter ImgI422hToI420         {kI422H,  kI420,   nullptr,           kEvenInPairs};
inline constexpr Converter ImgI422hToNv21         {kI422H,  kNv21,   nullptr,           kEvenInPairs};
inline constexpr Converter ImgI422hToNv12         {kI422H,  kNv12,   nullptr,           kEvenInPairs};
inline constexpr Converter ImgI422hToYuyv         {kI422H,  kYuyv,   nullptr,           kWholePairs};
inline constexpr Converter ImgI422hToNv16         {kI422H,  kNv16,   nullptr,           kWholePairs};
// The source has chroma at full width and half height, so here every second column of it is
// dropped and no row.
inline constexpr Converter ImgI422vToI420         {kI422V,  kI420,   nullptr,           kWholeBlocks};
inline constexpr Converter ImgI422vToNv21         {kI422V,  kNv21,   nullptr,           kWholeBlocks};
inline constexpr Converter ImgI422vToNv12         {kI422V,  kNv12,   nullptr,           kWholeBlocks};
inline constexpr Converter ImgI422vToYuyv         {kI422V,  kYuyv,   nullptr,           kWholeBlocks};
inline constexpr Converter ImgI422vToNv16         {kI422V,  kNv16,   nullptr,           kWholeBlocks};
inline constexpr Converter ImgI444ToI420          {kI444,   kI420,   nullptr,           kWholeBlocks};
inline constexpr Converter ImgI444ToNv21          {kI444,   kNv21,   nullptr,           kWholeBlocks};
inline constexpr Converter ImgI444ToNv12          {kI444,   kNv12,   nullptr,           kWholeBlocks};
// Destination rows 0 and 1 both carry the chroma of source row 0. ImgI444ToNv16 keeps the chroma
// of each row instead.
inline constexpr Converter ImgI444ToYuyv          {kI444,   kYuyv,   nullptr,           kUpperChroma};
inline constexpr Converter ImgI444ToNv16          {kI444,   kNv16,   nullptr,           kWholePairs};

// RGB to RGB.
inline constexpr Converter ImgBgr24ToB5g6r5       {kBgr24,  kB5G6R5, nullptr,           kAllFrom2x2};
// The low bits are cut off, not rounded. R 255, G 128, B 8 gives 1 << 11 | 32 << 5 | 31, which is
// 0x0C1F.
inline constexpr Converter ImgRgb24ToB5g6r5       {kRgb24,  kB5G6R5, nullptr,           kAllFrom2x2};
inline constexpr Converter ImgBgr24ToR5g6b5       {kBgr24,  kR5G6B5, nullptr,           kAllFrom2x2};
inline constexpr Converter ImgRgb24ToR5g6b5       {kRgb24,  kR5G6B5, nullptr,           kAllFrom2x2};
// The alpha goes to byte 0, before red.
inline constexpr Converter ImgBgr24ToArgb32       {kBgr24,  kArgb32, nullptr,           kAllFrom1x1};
inline constexpr Converter ImgRgb24ToArgb32       {kRgb24,  kArgb32, nullptr,           kAllFrom1x1};
// The source's alpha is dropped without being multiplied in.
inline constexpr Converter ImgRgba32ToBgr24       {kRgba32, kBgr24,  nullptr,           kAllFrom1x1};

// These do not look at the records' formats. The swap may work in place.
inline constexpr Converter ImgYuyvToI420{kYuyv,  kI420,  nullptr, kEvenHeights, false};
// A run is read completely before it is written back to the same bytes, which is what lets it work
// in place. As the exchange is symmetrical, it also turns RGB into BGR.
inline constexpr Converter ImgSwapRb24  {kBgr24, kRgb24, nullptr, kAllFrom1x1, false};
// clang-format on

// Between buffers whose rows and planes follow each other without gaps. Their chroma planes have
// half the size, rounded down.
ImgStatus ImgYuyvToI420Packed(const u8* src, u8* dst, Size size);
ImgStatus ImgI420ToNv12Packed(const u8* src, u8* dst, Size size);
ImgStatus ImgSwapRb24Packed(const u8* src, u8* dst, Size size);

}  // namespace lowlux::toolkit
