/* Lowlux: turns a burst of dark, noisy camera frames into one bright, clean picture.
 *
 * Call CRV_LX_Init once, the setters at any time, CRV_LX_Process once per capture and
 * CRV_LX_Uninit last. A handle serves one capture at a time, which keeps the settings that it
 * started with; different handles may work on different threads at once. The library keeps none of
 * the caller's buffers after a call. */
#ifndef LOWLUX_H_
#define LOWLUX_H_

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#define CRV_LX_API __attribute__((visibility("default")))

/* Results; the system's log says why a capture was refused. Memory that runs out gives
 * CRV_LX_OUT_OF_MEMORY, except in some steps that look for a face or person: those are left out,
 * and the picture comes without their protection. Should an engine inside fail for another reason,
 * its code passes through unchanged. */
enum {
  CRV_LX_OK = 0,
  CRV_LX_INVALID_ARGUMENT = 2,
  CRV_LX_UNSUPPORTED = 3,
  CRV_LX_OUT_OF_MEMORY = 4
};

/* The pixel formats of a capture: 8-bit 4:2:0, a luma plane and a plane of chroma pairs. */
enum { CRV_LX_FORMAT_NV12 = 0x801, CRV_LX_FORMAT_NV21 = 0x802 };

enum { CRV_LX_MAX_FRAMES = 20, CRV_LX_MAX_FACES = 10 };

typedef struct ApiHandle ApiHandle;

/* Describes an image in somebody's memory. Unused planes are null and have pitch 0. */
typedef struct ImageRecord {
  uint32_t u32Format;
  int32_t i32Width;
  int32_t i32Height;
  uint8_t* ppu8Plane[4];
  int32_t i32Pitch[4]; /* bytes from one row to the next */
} ImageRecord;

/* A burst. Only the frames and their EVs shape the picture; the rest goes into debug dumps. */
typedef struct InputFrameList {
  int32_t reserved;
  int32_t mInputFrameNum;
  ImageRecord frames[CRV_LX_MAX_FRAMES];
  float fEvCompVal[CRV_LX_MAX_FRAMES]; /* in any unit; 0 is the normal exposure */
  float fTotalGain[CRV_LX_MAX_FRAMES];
  float fAdrcGain[CRV_LX_MAX_FRAMES];
  float fSensorGain[CRV_LX_MAX_FRAMES];
  float fIspGain[CRV_LX_MAX_FRAMES];
  int32_t LuxIndex[CRV_LX_MAX_FRAMES];
  int32_t Shutter[CRV_LX_MAX_FRAMES];
} InputFrameList;

/* In pixels of the frames. */
typedef struct FaceRect {
  int32_t left;
  int32_t top;
  int32_t right;
  int32_t bottom;
} FaceRect;

typedef struct FaceParam {
  FaceRect* rects;
  int32_t* orients; /* 0, 90, 180 or 270 degrees; at 90 the chin points to the picture's right */
  int32_t facenum;
} FaceParam;

typedef struct DefaultParam {
  int32_t lBrightness;
  int32_t lCurveContrast;
  int32_t lSharpness;
} DefaultParam;

typedef struct VersionInfo {
  int64_t major;
  int64_t minor;
  int64_t build;
  int64_t revision;
  const char* version;
  const char* buildDate; /* month/day/year */
  const char* legalNotice;
} VersionInfo;

typedef void (*CRV_LX_Callback)(void* userData);

/* Makes a handle with its own 300 MB of working memory. Mode 1 gives a bright picture and finds a
 * face by itself. Modes 0 and 2 only clean the normal exposure, and differ in their tuning. Any
 * other number is accepted, but has no tuning. On failure *outHandle is null. */
CRV_LX_API int32_t CRV_LX_Init(uint32_t mode, ApiHandle** outHandle);

/* Releases the handle and clears *handle. */
CRV_LX_API int32_t CRV_LX_Uninit(ApiHandle** handle);

/* Fuses a burst into `output`. All frames and the output have one format (NV12 or NV21) and one
 * size, from 1280 x 720 to 16384 x 16384; each pitch lies between the width and 65536. Frames
 * share no planes, but the output may be one of them. At least two must have the highest EV;
 * when all EVs are 0 they are taken as -18, -12, -6, 0, 6, 6, ... Frames past the 20th are
 * ignored. THE FRAMES' PIXELS ARE OVERWRITTEN: they serve as working memory. The 300 MB are enough
 * for 8 frames of 9248 x 6936 and for 20 of 6944 x 5208. Larger bursts may need more, and then
 * give CRV_LX_OUT_OF_MEMORY.
 * The work is spread over up to six threads, on the processors that the calling thread may use. A
 * camera gains by calling from a thread that may use the fast ones.
 * `param` is reserved: it must not be null and is never read.
 * Frames below 1280 x 720 give CRV_LX_UNSUPPORTED, and the output gets the normal exposure. */
CRV_LX_API int32_t CRV_LX_Process(ApiHandle* handle, int32_t iso, const InputFrameList* frames,
                                  ImageRecord* output, void* param);

/* Never null; valid as long as the library is loaded. */
CRV_LX_API const VersionInfo* CRV_LX_GetVersion(void);

/* The tuning a capture with these settings gets; zeros for an unknown mode or device. */
CRV_LX_API int32_t CRV_LX_GetDefaultParam(DefaultParam* out, int32_t iso, uint32_t mode,
                                          uint32_t deviceId, uint32_t processMode);

/* Chooses mode 0's tuning: 1 or 2 (the default). Captures in any mode refuse other numbers. */
CRV_LX_API int32_t CRV_LX_SetDeviceID(ApiHandle* handle, uint32_t deviceId);

/* Mode 2 sharpens more with any value but 0, the default. The other modes ignore it. */
CRV_LX_API int32_t CRV_LX_SetProcessMode(ApiHandle* handle, uint32_t processMode);

/* Copies up to ten faces, which hold for all later captures. Mode 1 ignores them and finds its own.
 * The other modes read whether there is a face and how the first one is turned, not where it is.
 * They refuse a capture with another orientation or a negative count: CRV_LX_INVALID_ARGUMENT. Its
 * frames are then untouched, so it can be repeated with other faces. */
CRV_LX_API int32_t CRV_LX_SetFaceParam(ApiHandle* handle, const FaceParam* faces);

/* Accepted for compatibility: the callback is never called, the level has no effect. */
CRV_LX_API int32_t CRV_LX_SetCallback(ApiHandle* handle, CRV_LX_Callback callback, void* userData);
CRV_LX_API int32_t CRV_LX_SetLogLevel(int32_t level);

#ifdef __cplusplus
}
#endif

#endif /* LOWLUX_H_ */
