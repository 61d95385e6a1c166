/*
 * Builds models from lists in text, then checks the values and workspace size of one net and the
 * exact messages for lists with mistakes.
 */
#include "layer_list.h"

#include <gmock/gmock.h>

#include <sstream>

#include "vynet/bound_net.h"

namespace lowlux::vynet {
namespace {

Model modelOf(const std::string& text, const Floats& weights = {}) {
  std::istringstream list(text);
  return modelFromList(list, weights);
}

TEST(LayerList, TensorsShareTheirBytesOnlyWhenTheyAreDoneWith) {
  std::string text = "input x channels=1 height=1 width=2\nupsample first x\nadd y first first\n";
  // Each line reads the old y and gives its name to a new tensor. Together with the add before the
  // loop, y ends as 2 + 8 = 10 times first, whose bytes must stay intact up to the last add.
  for (int i = 0; i < 8; ++i) text += "add y y first  # again\n";
  const Model model = modelOf(text + "output y x");
  // The nine tensors called y have 8 floats each and would need 288 bytes without sharing.
  EXPECT_LE(mf_Vyn_GetSize(model.image.data(), kWorkspaceSize), 200u);
  BoundNet net(model);
  EXPECT_EQ(net.run({{1, 2}}), (Floats{10, 10, 20, 20, 10, 10, 20, 20}));
  EXPECT_EQ(net.output(1), (Floats{1, 2}));
}

TEST(LayerList, NamesTheLineThatIsWrong) {
  const std::string input = "input x channels=2 height=2 width=2\n";
  const std::pair<const char*, const char*> cases[] = {
      {"conv y z outputs=1", "line 2: nothing is called z"},
      {"conv y x", "line 2: outputs is missing"},
      {"conv y x outputs=1 kernal=3", "line 2: conv has no kernal"},
      {"conv y x outputs=2", "line 2: the weights end here"},
      {"conv y x outputs=1 groups=2", "line 2: the groups do not divide the channels"},
      {"softmax y x relu", "line 2: softmax has no activation"},
      {"output x", "3 weights are left over"}};
  for (const auto& entry : cases) {
    const auto build = [&] { modelOf(input + entry.first, {1, 2, 3}); };
    EXPECT_THAT(build, testing::ThrowsMessage<std::runtime_error>(testing::StrEq(entry.second)));
  }
}

}  // namespace
}  // namespace lowlux::vynet
