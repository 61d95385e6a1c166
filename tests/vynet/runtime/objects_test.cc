/*
 * Exercises the memory inside a net image and what is built on it: the arena, lists, free ranges,
 * objects made by class id, op environments and the planner. Objects are addressed by offsets into
 * the image, and an offset of 0 reports failure. The fixture remembers the single free block an
 * empty net starts with, and several tests end by checking that the arena is back to exactly that
 * block, so a leak or a missed merge fails. The planner test binds nets of its own instead.
 */
#include "vynet/runtime/objects.h"

#include <gmock/gmock.h>

#include "vynet/bound_net.h"
#include "vynet/runtime/device.h"
#include "vynet/runtime/memory/arena.h"
#include "vynet/runtime/memory/planner.h"
#include "vynet/runtime/passes.h"

namespace lowlux::vynet {
namespace {

using testing::ElementsAre;
using Blocks = std::vector<FreeBlock>;

// An image without objects.
class Objects : public testing::Test {
 protected:
  Blocks arena() const {
    Blocks blocks;
    for (u32 i = 0; i < net->freeSlotCount; ++i) blocks.push_back(arenaEntry(net, i));
    return blocks;
  }
  Blocks blocksOf(Offset list) const {
    const auto& record = objectAt<VynFreeList>(net, list);
    const FreeBlock* first = &objectAt<FreeBlock>(net, record.offset);
    return {first, first + record.count};
  }
  // The last 8 bytes of the final block cannot be handed out, so they are subtracted as well to
  // leave `bytes` that can.
  void leaveOnly(u32 bytes) { mf_Vyn_Arena_Alloc(net, arena().back().size - bytes - 8); }
  Result createPlanner() {
    return net->device->interface->createPlanner(net->device, net, &net->planner);
  }

  ModelBuilder builder;
  VynNet* net = builder.net();
  // Members are initialized in the order of their declaration, so this must stay behind `builder`
  // and `net`, and it captures the arena before a test allocates.
  const FreeBlock top = arenaEntry(net, 0);
};

TEST_F(Objects, ArenaReusesAndMergesWhatIsFreed) {
  const Offset a = mf_Vyn_Arena_Alloc(net, 1), b = mf_Vyn_Arena_Alloc(net, 16),
               c = mf_Vyn_Arena_Alloc(net, 8), d = mf_Vyn_Arena_Alloc(net, 8);
  // Sizes are rounded up to 8: the single byte at 232 pushes the next block to 240, whose 16 bytes
  // push the third to 256.
  EXPECT_THAT((std::array{a, b, c, d}), ElementsAre(232, 240, 256, 264));
  mf_Vyn_Arena_Free(net, c, 8);
  mf_Vyn_Arena_Free(net, a, 1);
  // The four blocks took 40 bytes. Each free block beyond the first needs an entry of 8 bytes,
  // taken from the end of the last block, hence another 16.
  EXPECT_EQ(arena(), (Blocks{{a, 8}, {c, 8}, {272, top.size - 40 - 16}}));
  EXPECT_EQ(mf_Vyn_Arena_Alloc(net, 5), a);
  mf_Vyn_Arena_Free(net, a, 5);
  mf_Vyn_Arena_Free(net, b, 16);
  // Freeing `b` joins it with both neighbours, 8 + 16 + 8 = 32, and the entry no longer needed
  // returns its 8 bytes.
  EXPECT_EQ(arena(), (Blocks{{a, 32}, {272, top.size - 40 - 8}}));
  mf_Vyn_Arena_Free(net, d, 8);
  EXPECT_EQ(arena(), Blocks{top});

  EXPECT_EQ(mf_Vyn_Arena_Alloc(net, top.size), 0u);
  // Rounding this size up to a multiple of 8 would wrap around to 0 in 32 bits, so it has to be
  // refused rather than treated as tiny.
  EXPECT_EQ(mf_Vyn_Arena_Alloc(net, 0xFFFFFFFF), 0u);
  EXPECT_EQ(mf_Vyn_Arena_Alloc(net, top.size - 8), top.offset);
  mf_Vyn_Arena_Free(net, top.offset, 8);  // no room for its entry
  EXPECT_EQ(arena(), (Blocks{{top.end() - 8, 8}}));
}

TEST_F(Objects, ListsGrowShrinkAndGiveEverythingBack) {
  VynList list;
  mf_Vyn_List_Init(net, &list, 2);
  // An insert of the value 0 and one past the end, at index 9, change nothing. The others leave 5,
  // 6, 7, 8, 9, and removing index 1 takes out the 6.
  for (const auto& [index, value] :
       {std::pair{0, 7}, {0, 5}, {1, 6}, {3, 0}, {9, 1}, {3, 8}, {4, 9}}) {
    mf_Vyn_List_Insert(net, &list, index, value);
  }
  EXPECT_EQ(list.capacity, 7u);
  mf_Vyn_List_Remove(net, &list, 1);
  mf_Vyn_List_ShrinkToFit(net, &list);
  EXPECT_EQ(list.capacity, 4u);
  const auto values = elementsOf(net, list);
  EXPECT_THAT(std::vector(values.begin(), values.end()), ElementsAre(5, 7, 8, 9));
  EXPECT_EQ(mf_Vyn_BinarySearchU32(values.data(), 4, 8), 2u);
  EXPECT_EQ(mf_Vyn_BinarySearchU32(values.data(), 4, 6), kNotFound);
  mf_Vyn_List_Free(net, &list);
  EXPECT_EQ(arena(), Blocks{top});
}

TEST_F(Objects, FreeListKeepsItsRangesInOrder) {
  const Offset list = mf_Vyn_Arena_Alloc(net, sizeof(VynFreeList));
  mf_Vyn_FreeList_Init(net, list, 12, 100);
  mf_Vyn_FreeList_Free(net, list, 8, 4);
  mf_Vyn_FreeList_Free(net, list, 200, 7);
  mf_Vyn_FreeList_Free(net, list, 120, 80 - 4);
  // The range at 8 joined the initial one at 12 to form 104 bytes. Sizes round up to 4, so 7
  // became 8, and a gap of 4 bytes at 196 still separates the last two.
  EXPECT_EQ(blocksOf(list), (Blocks{{8, 104}, {120, 76}, {200, 8}}));
  mf_Vyn_FreeList_Free(net, list, 196, 4);
  EXPECT_EQ(mf_Vyn_FreeList_Alloc(net, list, 105), 0u);
  // 101 rounds up to 104 and uses up the first range, whereas 105 fitted neither it nor the merged
  // 88 bytes at 120.
  EXPECT_EQ(mf_Vyn_FreeList_Alloc(net, list, 101), 8u);
  EXPECT_EQ(mf_Vyn_FreeList_Alloc(net, list, 1), 120u);
  EXPECT_EQ(blocksOf(list), (Blocks{{124, 84}}));
}

TEST_F(Objects, AFullArenaMakesNothingAndHarmsNothing) {
  for (const u32 room : {0, 32, 48, 64}) {
    resetArena(net);
    // Takes the bytes in front of `top` first, so that the free space begins where it did before
    // the reset.
    mf_Vyn_Arena_Alloc(net, top.offset - net->arenaStart);
    leaveOnly(room);
    const Blocks before = arena();
    EXPECT_EQ(createPlanner(), kErrMemory) << room;
    EXPECT_EQ(mf_Vyn_Tensor_Create(net), 0u);
    VynArray array;
    mf_Vyn_Array_Init(net, &array, 100);
    EXPECT_EQ(array.count, 0u);
    EXPECT_EQ(net->planner, 0u);
    // A failed attempt may leave its returned memory in several blocks. Each block beyond the
    // first moves the end of the last one down by 8 bytes, so three blocks end 16 bytes lower.
    EXPECT_EQ(arena().back().end(), before.back().end() - 8 * (net->freeSlotCount - 1));
  }
}

TEST_F(Objects, EveryRegisteredClassIsMadeFoundAndDeleted) {
  u32 index = 0;
  for (u32 id = 0; id < 1000; ++id) {
    // Ids without a class yield 0 and are skipped, so the loop needs no list of the ids in use.
    const Offset object = mf_Vyn_NewObject(net, kClassIdFlag | id);
    if (object == 0) continue;
    u32& word = objectAt<u32>(net, object);
    EXPECT_EQ(word, kClassIdFlag | id);
    const VynClass* found = mf_Vyn_GetClass(net, &word);
    // The lookup replaces the id in the object's first word with a position counted from 1, in
    // ascending order of the ids. The next lookup starts from that position and must find the same
    // class.
    EXPECT_EQ(word, ++index);
    EXPECT_EQ(mf_Vyn_GetClass(net, &word), found);
    mf_Vyn_DeleteObject(net, object);
    ASSERT_EQ(arena(), Blocks{top}) << id;
  }
  EXPECT_EQ(index, 133u);
  // Zero, a position just past the last of 133, and an id without a class all find nothing.
  for (u32 word : {0u, 134u, kClassIdFlag | 653}) EXPECT_EQ(mf_Vyn_GetClass(net, &word), nullptr);
  EXPECT_TRUE(findLayerClass(OpType::kReshape)->isInplace());
  EXPECT_FALSE(findLayerClass(OpType::kConvolution)->isInplace());
}

TEST_F(Objects, FactoryChoosesByLayerAndOutputType) {
  const auto create = [&](const Layer& layer) {
    return net->device->interface->createOpEnv(net->device, net, layer.opOffset());
  };
  const Value floats = builder.input({}), bytes = builder.input({}, kBytes);
  const Layer convolution = builder.addLayer(OpType::kConvolution, {floats}, 1);
  EXPECT_EQ(create(convolution), kOk);
  EXPECT_EQ(classOf<VynOpEnvClass>(net, convolution.op().opEnv)->id, 109u);
  EXPECT_EQ(convolution.output().alignment, (Alignment{1, 4, 1, 1}));
  // The layer already has an environment, and a second one is refused.
  EXPECT_EQ(create(convolution), kErrArgument);

  const Layer scale = builder.addLayer(OpType::kScale, {bytes}, 1);
  EXPECT_EQ(create(scale), kErrMemory);
  // The output has its byte alignment even though making the environment failed.
  EXPECT_EQ(scale.output().alignment, (Alignment{1, 1, 1, 8}));
  EXPECT_EQ(create(builder.addLayer(OpType{74}, {floats}, 1)), kErrMemory);
  EXPECT_EQ(create(builder.addLayer(OpType::kOutput, {bytes}, 0)), kOk);
  // An output layer has no output of its own, so the alignment is expected on its input tensor.
  EXPECT_EQ(builder.tensor(bytes).alignment, (Alignment{1, 1, 1, 8}));
}

TEST(Planner, ReservesItsRangeAndGivesItBack) {
  for (const auto& [build, lead] : {std::pair{72u, 0u}, {36u, 8u}}) {
    ModelBuilder builder(build);
    const Value x = builder.input({1, 1, 4, 4});
    builder.output(builder.add(OpType::kEltwise, {x, x}));
    BoundNet bound(builder.finish());
    VynNet* net = bound.net();
    const auto start = reinterpret_cast<const u8*>(net->workspaceBase + kBaseLead);
    EXPECT_EQ(bound.layer().input().data, start + lead);
    // The input's 4 x 4 floats take 64 bytes, and the output follows directly.
    EXPECT_EQ(bound.layer().output().data, start + lead + 64);

    mf_Vyn_NetUnbind(net);
    // Unbinding again must not return the range a second time; the free space checked below would
    // show it.
    mf_Vyn_NetUnbind(net);
    EXPECT_EQ(bound.layer().input().data, nullptr);
    FreeBlock& space = objectAt<FreeBlock>(net, net->workspaceFreeList.offset);
    EXPECT_EQ(space, (FreeBlock{8, 0xC0000000}));
    // The two tensors need 64 bytes each, so 124 falls just short of the 128 required.
    space.size = 124;
    EXPECT_EQ(mf_Vyn_NetBind(net), kErrMemory);
    EXPECT_EQ(bound.forward({{}}), kErrArgument);
  }
}

}  // namespace
}  // namespace lowlux::vynet
