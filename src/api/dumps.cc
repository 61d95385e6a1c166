/*
 * Writes what a capture was given and what it produced, as raw pixel files and small INI files
 * whose names carry the folder, the timestamp and the image size. The INI writers share dumpIni,
 * which loads the file of that name, lets a callback set keys and saves the result. The image
 * writers build a name and pass it to WriteRawImage. The four Dump functions work inside
 * ifMemoryAllows, so running out of memory cuts a dump short but does not reach the capture.
 */
#include "api/dumps.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <new>
#include <utility>

#include "api/file.h"
#include "api/formats.h"
#include "api/ini_parser.h"
#include "base/image.h"

namespace lowlux {
namespace {

constexpr const char* kPrefix = "Lowlux";
constexpr const char* kMainSection = "0";

using Section = MyINIParser::Section;

// Also: FormatIniText.
[[gnu::format(printf, 1, 2)]] std::string FormatBounded(const char* format, ...) {
  // Includes the terminating zero: vsnprintf cuts longer text to 4095 characters and still
  // terminates it.
  constexpr int kLongestPath = 4096;
  char text[kLongestPath];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  return text;
}

// Takes the work as a callable so that building names and keys, which allocates too, happens
// inside the try. Exceptions other than std::bad_alloc pass through.
template <typename Dump>
void ifMemoryAllows(Dump dump) {
  try {
    dump();
  } catch (const std::bad_alloc&) {
    // The capture matters more than its dump.
  }
}

int strideOf(const ImageRecord& image) {
  // An unknown format has hasStride false, so layoutOf is dereferenced only for formats in the
  // table. A pitch of 5120 bytes at 4 bytes per pixel gives a stride of 1280.
  const FormatInfo& format = formatInfoOf(image.u32Format);
  return format.hasStride ? image.i32Pitch[0] / layoutOf(format.code)->bytesPerPixel() : 0;
}

void set(Section& section, std::string_view key, i32 value) {
  MyINIParser::SetValue(section, key, FormatBounded("%d", value));
}

void set(Section& section, std::string_view key, float value) {
  // Four decimals are kept: 1.5 is stored as 1.5000.
  MyINIParser::SetValue(section, key, FormatBounded("%.4f", value));
}

void WriteTuningKeys(MyINIParser& ini, const TuningRecord& tuning) {
  Section& section = ini.GetSection(kMainSection);
  set(section, "lBrightness", tuning.params.lBrightness);
  set(section, "lCurveContrast", tuning.params.lCurveContrast);
  set(section, "lSharpness", tuning.params.lSharpness);
  set(section, "lISO", tuning.lISO);
  set(section, "lProcessMode", tuning.lProcessMode);
}

void writeFrameKeys(Section& section, const InputFrameList& frames) {
  // Generic over the array, so that the element type picks the overload of set. The keys are
  // numbered from 0, as in fEvCompVal_0.
  const auto setForEachFrame = [&](const char* key, const auto& values) {
    // The caller's count is unchecked: the cap keeps the index inside the arrays, and a negative
    // count gives no keys. mInputFrameNum itself is written uncapped.
    for (int i = 0; i < std::min(frames.mInputFrameNum, kMaxFrames); ++i) {
      set(section, FormatBounded("%s_%d", key, i), values[i]);
    }
  };
  set(section, "mInputFrameNum", frames.mInputFrameNum);
  setForEachFrame("fEvCompVal", frames.fEvCompVal);
  setForEachFrame("LuxIndex", frames.LuxIndex);
  setForEachFrame("fTotalGain", frames.fTotalGain);
  setForEachFrame("Shutter", frames.Shutter);
  setForEachFrame("fAdrcGain", frames.fAdrcGain);
  setForEachFrame("fSensorGain", frames.fSensorGain);
  setForEachFrame("fIspGain", frames.fIspGain);
}

void writeFaceKeys(Section& section, const FaceRect& rect, i32 orientation) {
  set(section, "left", rect.left);
  set(section, "top", rect.top);
  set(section, "right", rect.right);
  set(section, "bottom", rect.bottom);
  set(section, "orient", orientation);
}

void WriteMetadataKeys(MyINIParser& ini, const DumpMetadata& metadata) {
  const FaceList& faces = metadata.faces;
  Section& section = ini.GetSection(kMainSection);
  set(section, "iso", metadata.iso);
  set(section, "processmode", metadata.processmode);
  writeFrameKeys(section, metadata.frames);
  set(section, "facenum", faces.count);
  // A negative count writes no face sections, though facenum still shows it.
  for (int i = 0; i < faces.count; ++i) {
    writeFaceKeys(ini.GetSection(FormatBounded("face_%d", i)), faces.rects[i],
                  faces.orientations[i]);
  }
}

template <typename WriteKeys>
void dumpIni(const ImageRecord& frame0, DumpPlace place, const char* ending, WriteKeys writeKeys) {
  ifMemoryAllows([&] {
    // The fixed 0 stands where DumpInputFrames puts the frame index. Timestamp 1700 and a frame of
    // 4000 x 3000 give Lowlux_1700_0_4000X3000 plus the ending.
    const std::string path =
        FormatBounded("%s/%s_%lld_0_%dX%d%s", place.folder, kPrefix, place.timestamp,
                      frame0.i32Width, frame0.i32Height, ending);
    MyINIParser ini;
    // A writable parser fails to load only when the file cannot be opened. Keys already in a file
    // of this name survive unless writeKeys sets them again.
    if (!ini.Load(path)) return;
    writeKeys(ini);
    ini.Save();
  });
}

// Writes the row padding too, but zeros in place of the last row's: a plane may end with its last
// pixel.
void writePlane(ConstPlane<u8> plane, std::FILE* file) {
  for (int y = 0; y < plane.height; ++y) {
    // With a width of 100 bytes and a pitch of 128, the last row gives 100 bytes from the image
    // and 28 zeros. The clamp also holds back a width that is negative or beyond the pitch; it
    // needs a pitch of at least 0, which WriteRawImage has established through GetImageDataSize.
    const int readable =
        y + 1 < plane.height ? plane.pitch : std::clamp(plane.width, 0, plane.pitch);
    std::fwrite(plane.row(y), 1, readable, file);
    for (int x = readable; x < plane.pitch; ++x) std::fputc(0, file);
  }
}

}  // namespace

void DumpInputFrames(const InputFrameList& frames, DumpPlace place) {
  const ImageRecord& first = frames.frames[0];
  ifMemoryAllows([&] {
    // The result of each write is ignored, so one frame that cannot be written does not keep the
    // next ones from being dumped.
    for (int i = 0; i < std::min(frames.mInputFrameNum, kMaxFrames); ++i) {
      WriteRawImage(
          frames.frames[i],
          FormatBounded("%s/%s_%lld_%d_%dX%d_P_%dX%d%s", place.folder, kPrefix, place.timestamp, i,
                        first.i32Width, first.i32Height, strideOf(first), first.i32Height,
                        GetFormatExtension(first.u32Format)));
    }
  });
}

void DumpTuningIni(const ImageRecord& frame0, const TuningRecord& tuning, DumpPlace place) {
  dumpIni(frame0, place, ".txt", [&](MyINIParser& ini) { WriteTuningKeys(ini, tuning); });
}

void DumpMetadataIni(const ImageRecord& frame0, const DumpMetadata& metadata, DumpPlace place) {
  dumpIni(frame0, place, "_metadata.txt",
          [&](MyINIParser& ini) { WriteMetadataKeys(ini, metadata); });
}

void DumpResultImage(const ImageRecord& output, u32 initMode, const TuningRecord& tuning,
                     DumpPlace place) {
  const CoreParams& params = tuning.params;
  ifMemoryAllows([&] {
    // The three numbers after the size are brightness, contrast and sharpness, in that order.
    // CamType is the mode given at initialisation, cast because %d takes an int.
    const std::string path = FormatBounded(
        "%s/%s_RES_%lld_%dX%d_P_%dX%d-%d-%d-%d-ISO=%d-ProcessMode=%d-CamType=%d%s", place.folder,
        kPrefix, place.timestamp, output.i32Width, output.i32Height, strideOf(output),
        output.i32Height, params.lBrightness, params.lCurveContrast, params.lSharpness, tuning.lISO,
        tuning.lProcessMode, static_cast<int>(initMode), GetFormatExtension(output.u32Format));
    WriteRawImage(output, path);
  });
}

bool WriteRawImage(const ImageRecord& image, const std::string& path) {
  File file = openFile(path, "wb");
  // The size test bounds the height and the pitches before writePlane loops over them, and rules
  // out formats without planes, for which hasAllPlanes would be true. An early return closes the
  // file through its deleter.
  if (!file || GetImageDataSize(image) < 1 || !hasAllPlanes(image)) return false;
  const FormatLayout layout = storedLayoutOf(image.u32Format);
  for (int i = 0; i < layout.planes; ++i) writePlane(bytePlaneOf(image, i, layout), file.get());
  return finishWriting(std::move(file));
}

}  // namespace lowlux
