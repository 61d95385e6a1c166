/*
 * Checks what the calls on a handle leave behind: the pipeline a mode picks, the dump folder a
 * property picks, and the faces kept in the settings.
 */
#include "api/handle.h"

#include <gtest/gtest.h>

namespace lowlux {
namespace {

TEST(Handle, OnlyModeOneAsksForPipelineA) {
  for (const u32 mode : {0, 1, 2}) {
    EXPECT_EQ(CreateHandle(mode)->coreContext->initFlag == kInitPipelineA, mode == 1);
  }
}

TEST(Handle, DumpPropertyMustBeOneLetter) {
  const std::pair<const char*, const char*> kCases[] = {{"A", "/data/vendor/camera/lowlux"},
                                                        {"AB", ""},
                                                        {"B", "/sdcard/DCIM/Camera/lowlux"},
                                                        {"b", ""}};
  // One handle serves all cases, so a refused property must also clear the folder set by the case
  // before it.
  ApiHandle handle;
  for (const auto& [property, folder] : kCases) {
    SetDumpConfig(handle, property);
    EXPECT_EQ(handle.dumpFolder, folder);
  }
}

TEST(Handle, KeepsTenFacesUntilASoundCallReplacesThem) {
  FaceRect rects[12] = {};
  i32 orientations[12] = {};
  // Index 9 is the last of the ten faces kept from the twelve passed.
  rects[9].bottom = 77;
  orientations[9] = 270;
  Settings settings;
  EXPECT_EQ(storeFaces(settings, {rects, orientations, 12}), kOk);
  EXPECT_EQ(storeFaces(settings, {rects, nullptr, 1}), kInvalidArgument);
  EXPECT_EQ(facesOf(settings).count, 10);
  EXPECT_EQ(facesOf(settings).rects[9].bottom, 77);
  EXPECT_EQ(facesOf(settings).orientations[9], 270);

  // A negative count is stored as it is, and the null arrays that come with it are no error.
  EXPECT_EQ(storeFaces(settings, {nullptr, nullptr, -1}), kOk);
  EXPECT_EQ(facesOf(settings).count, -1);
}

}  // namespace
}  // namespace lowlux
