// Full-range BT.601 in Q15, between BGR triples and the YUV layouts. Pixels beyond the last whole
// pair, quad or block are not touched.
#pragma once

#include "facemask/image/layout.h"

namespace lowlux::facemask {

// How the pixels that share a chroma sample arrive at it.
enum class ChromaMean { kOfRoundedBytes, kOfExactTerms };

struct BgrToYuvKernel {
  Layout layout;
  ChromaMean mean = ChromaMean::kOfRoundedBytes;

  void operator()(const PlaneSet& bgr, PlaneSet yuv, Size size) const;
};

// Works from the last pixel to the first, so packed 4:2:2 converts in place.
struct YuvToBgrKernel {
  Layout layout;

  void operator()(const PlaneSet& yuv, PlaneSet bgr, Size size) const;
};

inline constexpr BgrToYuvKernel MaskBgrToYuv444{kTriples};
inline constexpr BgrToYuvKernel MaskBgrToYuv444Planar{kI444Layout};
inline constexpr BgrToYuvKernel MaskBgrToYuyv{kYuyvLayout};
inline constexpr BgrToYuvKernel MaskBgrToNv16{kNv16Layout};
inline constexpr BgrToYuvKernel MaskBgrToI422{kI422Layout};
inline constexpr BgrToYuvKernel MaskBgrToI420{kI420Layout};
inline constexpr BgrToYuvKernel MaskBgrToNv12{kNv12Layout, ChromaMean::kOfExactTerms};
inline constexpr BgrToYuvKernel MaskBgrToNv21{kNv21Layout, ChromaMean::kOfExactTerms};
inline constexpr BgrToYuvKernel MaskBgrToYuvBlock8{kBlock8Layout, ChromaMean::kOfExactTerms};

inline constexpr YuvToBgrKernel MaskYuv444ToBgr{kTriples};
inline constexpr YuvToBgrKernel MaskYuv444PlanarToBgr{kI444Layout};
inline constexpr YuvToBgrKernel MaskYuyvToBgr{kYuyvLayout};
inline constexpr YuvToBgrKernel MaskNv16ToBgr{kNv16Layout};
inline constexpr YuvToBgrKernel MaskI420ToBgr{kI420Layout};
inline constexpr YuvToBgrKernel MaskNv12ToBgr{kNv12Layout};
inline constexpr YuvToBgrKernel MaskNv21ToBgr{kNv21Layout};
inline constexpr YuvToBgrKernel MaskYuvBlock8ToBgr{kBlock8Layout};

u8 MaskRgbPixelToLuma(u8 red, u8 green, u8 blue);
// Red comes first here.
void MaskRgbToLuma(const PlaneSet& rgb, PlaneSet luma, Size size);

}  // namespace lowlux::facemask
