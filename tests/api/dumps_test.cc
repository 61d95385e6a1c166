/*
 * Checks the files that a capture leaves in its dump folder: their names, their bytes and the
 * settings written beside them. The tests build a small burst, run ProcessFrames or
 * DumpInputFrames on it, and compare the folder's contents with what they work out from the same
 * images. They also feed in broken records, a missing folder and a full device, where the dump
 * must neither crash nor claim success.
 */
#include "api/dumps.h"

#include <gmock/gmock.h>

#include <climits>
#include <cstring>
#include <ctime>

#include "api/front_end.h"
#include "api/temp_folder.h"
#include "exports/camera.h"

namespace lowlux::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

constexpr ImageShape kShape{4, 2, 2, 1};

// The planes end with their last pixel; the padding behind it is 0 in a file.
std::string bytesOf(const CameraImage& image) {
  // For kShape these are 10 luma bytes, with the first row's padding inside, then 2 zeros, 4
  // chroma bytes and 1 zero: 17 in all.
  std::string bytes(image.row(0, 0), image.row(0, 1) + kShape.width);
  bytes.append(kShape.lumaPadding, '\0').append(image.row(1, 0), image.row(1, 0) + kShape.width);
  return bytes.append(kShape.chromaPadding, '\0');
}

// One line for each word.
std::string lines(std::string words) {
  for (std::size_t at; (at = words.find(' ')) != words.npos;) words.replace(at, 1, "\r\n");
  return words + "\r\n";
}

class Dumps : public testing::Test {
 protected:
  // The order matters, since members are built from top to bottom: place_ takes its path from
  // folder_, and list_ is made from burst_.
  TempFolder folder_;
  const DumpPlace place_{folder_.path().c_str(), 1700000000123};
  Burst burst_{{-6, 0}, kShape};
  InputFrameList list_ = burst_.list();
};

TEST_F(Dumps, ACaptureLeavesItsInputsSettingsAndResultEvenWhenItFails) {
  const auto handle = CreateHandle(2);
  handle->dumpFolder = folder_.path();
  handle->settings.processMode = 5;
  FaceRect face{1, 2, 3, 4};
  i32 orientation = 90;
  ASSERT_EQ(storeFaces(handle->settings, {&face, &orientation, 1}), kOk);
  // Frame 1 alone gets values, a different one for each field, so a mixed-up index or field would
  // show in the metadata.
  list_.LuxIndex[1] = 11;
  list_.fTotalGain[1] = 1.25;
  list_.Shutter[1] = 33;
  list_.fAdrcGain[1] = 2;
  list_.fSensorGain[1] = 3;
  list_.fIspGain[1] = 4;
  CameraImage output(kShape);
  // The capture fails, yet the output holds a copy of frame 1, which the result file below must
  // match.
  EXPECT_EQ(ProcessFrames(*handle, 800, list_, output.record()), kUnsupported);

  const auto files = folder_.files();
  ASSERT_THAT(files, testing::SizeIs(5));
  // The clock decides the time in the names, so it is read back from one. Digits sort before the R
  // of RES, so the first name has its 13 digits of milliseconds right after the prefix.
  const std::string time = files.begin()->first.substr(std::strlen("Lowlux_"), 13);
  const std::string start = "Lowlux_" + time;
  EXPECT_NEAR(std::stoll(time) / 1000, std::time(nullptr), 60);
  EXPECT_THAT(
      files,
      UnorderedElementsAre(
          Pair(start + "_0_4X2_P_6X2.NV21", bytesOf(burst_.frames[0])),
          Pair(start + "_1_4X2_P_6X2.NV21", bytesOf(burst_.frames[1])),
          Pair(start + "_0_4X2.txt",
               lines("[0] lBrightness=-20 lCurveContrast=0 lSharpness=30 lISO=800 lProcessMode=5")),
          Pair(start + "_0_4X2_metadata.txt",
               lines("[0] iso=800 processmode=5 mInputFrameNum=2 "
                     "fEvCompVal_0=-6.0000 fEvCompVal_1=0.0000 LuxIndex_0=0 LuxIndex_1=11 "
                     "fTotalGain_0=0.0000 fTotalGain_1=1.2500 Shutter_0=0 Shutter_1=33 "
                     "fAdrcGain_0=0.0000 fAdrcGain_1=2.0000 fSensorGain_0=0.0000 "
                     "fSensorGain_1=3.0000 fIspGain_0=0.0000 fIspGain_1=4.0000 facenum=1 "
                     "[face_0] left=1 top=2 right=3 bottom=4 orient=90")),
          Pair("Lowlux_RES_" + time + "_4X2_P_6X2--20-0-30-ISO=800-ProcessMode=5-CamType=2.NV21",
               bytesOf(burst_.frames[1]))));
}

TEST_F(Dumps, NamesGiveTheStrideInPixelsWhereTheFormatHasOne) {
  list_.mInputFrameNum = 1;
  // The luma pitch stays 6 bytes: 3 pixels of two bytes in P010, 2 of three bytes in BGR24, and 0
  // where the name gives no stride.
  for (const u32 format : {0xF01, 0x201, 0x701, 0x999}) {
    list_.frames[0].u32Format = format;
    DumpInputFrames(list_, place_);
  }
  using testing::Key;
  EXPECT_THAT(folder_.files(), ElementsAre(Key("Lowlux_1700000000123_0_4X2_P_0X2"),
                                           Key("Lowlux_1700000000123_0_4X2_P_0X2.GRAY"),
                                           Key("Lowlux_1700000000123_0_4X2_P_2X2.BGR24"),
                                           Key("Lowlux_1700000000123_0_4X2_P_3X2.P010_MSB")));
}

TEST_F(Dumps, RecordsThatDescribeNoImageGiveEmptyFiles) {
  std::ranges::fill(list_.frames, burst_.frames[0].record());
  // The count must be cut to the 20 records that the list holds, or the dump would read past them.
  list_.mInputFrameNum = INT_MAX;
  list_.frames[0].ppu8Plane[1] = nullptr;
  list_.frames[1].i32Pitch[1] = -1;
  list_.frames[2].i32Pitch[0] = INT_MAX;
  list_.frames[3].i32Height = INT_MIN;
  list_.frames[4].i32Height = INT_MAX;
  list_.frames[5].u32Format = 0xD01;
  DumpInputFrames(list_, place_);

  const auto files = folder_.files();
  EXPECT_EQ(files.size(), 20);
  // Six records were spoilt above, each in its own way; the other 14 must still be written in
  // full.
  EXPECT_EQ(std::ranges::count_if(files, [](auto& file) { return file.second.empty(); }), 6);
}

TEST_F(Dumps, AMissingFolderIsNotMadeAndAFullDiskIsNoSuccess) {
  const auto handle = CreateHandle(0);
  handle->dumpFolder = folder_.path() + "/missing";
  CameraImage output(kShape);
  EXPECT_EQ(ProcessFrames(*handle, 800, list_, output.record()), kUnsupported);
  // A dump that cannot be written does not keep the image from the caller.
  EXPECT_EQ(output.samples(), burst_.frames[1].samples());
  EXPECT_THAT(folder_.files(), IsEmpty());

  EXPECT_TRUE(WriteRawImage(output.record(), "/dev/null"));
  // On Linux a write to /dev/full fails for lack of space. For so few bytes a buffered writer
  // learns of it only when it flushes or closes.
  EXPECT_FALSE(WriteRawImage(output.record(), "/dev/full"));
  EXPECT_FALSE(WriteRawImage(CameraImage().record(), "/dev/full"));
}

}  // namespace
}  // namespace lowlux::test
