// Debug dumps: what a capture was given and what came out. The writers are safe on records that
// nobody has checked, and never fail a capture: what cannot be written is left out.
#pragma once

#include <string>

#include "api/tuning.h"
#include "pipelines/request.h"

namespace lowlux {

// Where the files of one capture go. The folder is not created.
struct DumpPlace {
  const char* folder;
  long long timestamp;  // milliseconds; part of every name
};

struct DumpMetadata {
  i32 iso;
  i32 processmode;
  FaceList faces;
  const InputFrameList& frames;
};

// The size, pitch and format in these files' names are always frame 0's.
void DumpInputFrames(const InputFrameList& frames, DumpPlace place);
void DumpTuningIni(const ImageRecord& frame0, const TuningRecord& tuning, DumpPlace place);
void DumpMetadataIni(const ImageRecord& frame0, const DumpMetadata& metadata, DumpPlace place);

void DumpResultImage(const ImageRecord& output, u32 initMode, const TuningRecord& tuning,
                     DumpPlace place);

// Writes the planes one after the other, with their row padding (0 behind the last row) and without
// a header; false unless all of them arrived. An image that lacks a plane or a GetImageDataSize
// leaves an empty file.
bool WriteRawImage(const ImageRecord& image, const std::string& path);

}  // namespace lowlux
