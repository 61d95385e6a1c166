// The free space inside an image. Its table of FreeBlocks grows downwards from the image's end; the
// last of them, the top block, reaches up to the table and is never used up.
#pragma once

#include "vynet/runtime/image_format.h"

namespace lowlux::vynet {

// Makes everything from the header's arenaStart on the top block.
void resetArena(VynNet* net);

// First fit, in multiples of 8 bytes. 0 if nothing fits.
Offset mf_Vyn_Arena_Alloc(VynNet* net, u32 size);
// Accepts offset 0. A range that the table has no room to record is lost.
void mf_Vyn_Arena_Free(VynNet* net, Offset offset, u32 size);

// The entry of the table with that index; freeSlotCount - 1 is the top block.
FreeBlock& arenaEntry(VynNet* net, u32 index);

}  // namespace lowlux::vynet
