// Camera processes are compiled apart from the library: these layouts can never change.
#include <cstddef>

#include "lowlux.h"

// Pins sizes and field offsets at compile time, so a change that moves one of these fields stops
// the build instead of making callers read wrong bytes. The numbers assume 8-byte pointers:
// ppu8Plane starts at 16, after 4 bytes of padding, and the 32 bytes up to i32Pitch have room for
// four pointers.
static_assert(sizeof(ImageRecord) == 64);
static_assert(offsetof(ImageRecord, u32Format) == 0);
static_assert(offsetof(ImageRecord, i32Width) == 4);
static_assert(offsetof(ImageRecord, i32Height) == 8);
static_assert(offsetof(ImageRecord, ppu8Plane) == 16);
static_assert(offsetof(ImageRecord, i32Pitch) == 48);

// The frames take 1288 - 8 = 1280 bytes, which is 20 records of 64. Each array after them takes 80
// bytes, or 20 values of 4, and the last ends at 1768 + 80 = 1848.
static_assert(sizeof(InputFrameList) == 1848);
static_assert(offsetof(InputFrameList, mInputFrameNum) == 4);
static_assert(offsetof(InputFrameList, frames) == 8);
static_assert(offsetof(InputFrameList, fEvCompVal) == 1288);
static_assert(offsetof(InputFrameList, fTotalGain) == 1368);
static_assert(offsetof(InputFrameList, fAdrcGain) == 1448);
static_assert(offsetof(InputFrameList, fSensorGain) == 1528);
static_assert(offsetof(InputFrameList, fIspGain) == 1608);
static_assert(offsetof(InputFrameList, LuxIndex) == 1688);
static_assert(offsetof(InputFrameList, Shutter) == 1768);

static_assert(sizeof(FaceRect) == 16);
static_assert(offsetof(FaceRect, left) == 0);
static_assert(offsetof(FaceRect, top) == 4);
static_assert(offsetof(FaceRect, right) == 8);
static_assert(offsetof(FaceRect, bottom) == 12);

// The size includes 4 bytes of tail padding if facenum takes 4.
static_assert(sizeof(FaceParam) == 24);
static_assert(offsetof(FaceParam, rects) == 0);
static_assert(offsetof(FaceParam, orients) == 8);
static_assert(offsetof(FaceParam, facenum) == 16);

static_assert(sizeof(DefaultParam) == 12);
static_assert(offsetof(DefaultParam, lBrightness) == 0);
static_assert(offsetof(DefaultParam, lCurveContrast) == 4);
static_assert(offsetof(DefaultParam, lSharpness) == 8);

// Seven fields, 8 bytes apart: 7 * 8 = 56.
static_assert(sizeof(VersionInfo) == 56);
static_assert(offsetof(VersionInfo, major) == 0);
static_assert(offsetof(VersionInfo, minor) == 8);
static_assert(offsetof(VersionInfo, build) == 16);
static_assert(offsetof(VersionInfo, revision) == 24);
static_assert(offsetof(VersionInfo, version) == 32);
static_assert(offsetof(VersionInfo, buildDate) == 40);
static_assert(offsetof(VersionInfo, legalNotice) == 48);
