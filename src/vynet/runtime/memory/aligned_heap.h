#pragma once

#include <cstddef>

namespace lowlux::vynet {

// A block of the general heap at a multiple of 16, or null.
void* mf_Vyn_FastMalloc_Align16Byte(std::size_t size);
// Accepts null.
void mf_Vyn_FastFree_Align16Byte(void* block);

}  // namespace lowlux::vynet
