# Every models/NAME.bin becomes a list of its bytes, for a source to compile in:
#
#   alignas(16) constexpr u8 kWeights[] = {
#   #include "models/NAME.inc"
#   };
file(GLOB models CONFIGURE_DEPENDS models/*.bin)
foreach(model ${models})
  cmake_path(GET model STEM name)
  set(listing ${PROJECT_BINARY_DIR}/generated/models/${name}.inc)
  if(${model} IS_NEWER_THAN ${listing})
    file(READ ${model} bytes HEX)
    string(REGEX REPLACE "(..)" "0x\\1," bytes "${bytes}")
    file(WRITE ${listing} "${bytes}\n")
  endif()
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${model})
endforeach()
target_include_directories(base PUBLIC ${PROJECT_BINARY_DIR}/generated)
