# Clang 19, or the system's own where that is newer.
find_program(CMAKE_C_COMPILER NAMES clang-19 clang)
find_program(CMAKE_CXX_COMPILER NAMES clang++-19 clang++)
