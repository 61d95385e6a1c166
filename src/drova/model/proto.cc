// From a proto to the layers of a net and the names of its inputs and outputs.
#include "drova/model/layer_records.h"

namespace lowlux::drova {
namespace {

// The numbers run on after kPlatformWord, so the layer count is word 6 and the body starts at word
// 7.
enum HeaderWord : std::size_t {
  kFrameworkWord = 0,
  kPlatformWord = 5,
  kLayerCountWord,
  kHeaderWords
};
constexpr i32 kAlsoFrameworkAA = 1;
constexpr int kNameWords = 10;

// A name ends at its first space or zero.
std::string readName(ProtoReader& words) {
  // Each word carries two characters, the low byte first: 0x6261 gives "ab". All ten words are
  // taken even if the name ends early, so that the reader stands at the next entry.
  std::string name;
  for (int i = 0; i < kNameWords; ++i) {
    const u32 pair = words.code();
    name += {static_cast<char>(pair), static_cast<char>(pair >> 8)};
  }
  return name.substr(0, name.find_first_of({' ', '\0'}));
}

std::vector<NameID> readNameTable(ProtoReader& words) {
  // The reader bounds the count by the words that are left, so a wrong count can't ask for a huge
  // table. Braces evaluate from left to right, which keeps the ID ahead of the name.
  std::vector<NameID> table(words.count());
  for (NameID& entry : table) entry = {words.code(), readName(words)};
  return table;
}

}  // namespace

std::optional<u32> dvGetImgIDByName(std::string_view name, std::span<const NameID> table) {
  // A stored name has at most 20 characters, so a longer one is cut to that before the comparison.
  // The first match wins.
  const auto entry = std::ranges::find(table, name.substr(0, 2 * kNameWords), &NameID::name);
  return entry == table.end() ? std::nullopt : std::optional(entry->iImgID & kNameBits);
}

Result dvCreateNetInOutImgNameIDMapTabel(Proto tables, PST_DROVANET& net) {
  ProtoReader words(tables);
  net.NetInputImgIDMapTable = readNameTable(words);
  net.NetOutputImgIDMapTable = readNameTable(words);
  return words.failed() ? DROVA_ERR_PROTO : kOk;
}

Result dvNetPreCalc(Proto proto, PST_DROVANET& net) {
  if (proto.size() < kHeaderWords) return DROVA_ERR_PROTO;
  const auto integer = truncateTo<i32, float>;
  // The size check above has to come first, because the header words are indexed directly.
  const i32 framework = integer(proto[kFrameworkWord]);
  net.iFramework = framework == kAlsoFrameworkAA ? DROVA_FRAMEWORK_AA : framework;
  if (const i32 platform = integer(proto[kPlatformWord]); platform != DROVA_PLATFORM_ARM) {
    return fail(DROVA_ERR_FAIL, "Platform is error: %d \n", platform);
  }
  net.iLayerNum = integer(proto[kLayerCountWord]);

  const Proto body = proto.subspan(kHeaderWords);
  // Parameter words that look like a layer code are counted too, so this is only an upper bound.
  // It keeps the later resize within the size of the proto. A negative number passes and is taken
  // as no layers.
  if (net.iLayerNum > std::ranges::count_if(body, isLayerCode, integer)) {
    return fail(DROVA_ERR_PROTO, "ERR: Lost Some Layer!\n");
  }
  // The tables follow the last end mark, hence the search from the back. With ten words and the
  // mark at index 6, the distance is 3 and words 7 to 9 are the tables. Without a mark they are
  // empty, and reading them fails.
  const auto lastEnd =
      std::ranges::find(body.rbegin(), body.rend(), DROVA_PROTO_LAYER_END, integer);
  const Proto tables = lastEnd == body.rend() ? Proto() : body.last(lastEnd - body.rbegin());
  return logged(dvCreateNetInOutImgNameIDMapTabel(tables, net),
                "dvCreateNetInOutImgNameIDMapTabel Err: %x \n");
}

Result dvCreateModelProto(Proto proto, std::span<const PST_DROVAINPIMGINF> inputs,
                          PST_DROVANET& net) {
  // This must run first: it sets the layer count and the input table that the loop relies on.
  if (const Result failure = dvNetPreCalc(proto, net)) {
    return logged(failure, "dvNetPreCalc Err: %x \n");
  }
  ProtoReader words(proto.subspan(kHeaderWords));
  net.pstLayerUnitHead.resize(std::max(net.iLayerNum, 0));
  for (int layers = 0; PST_DROVALAYERUNIT & unit : net.pstLayerUnitHead) {
    const u32 code = words.code();
    if (!isLayerCode(code)) continue;  // Planning refuses the empty unit.
    if (code == DROVA_LAYER_INPIMG && inputs.size() != net.NetInputImgIDMapTable.size()) {
      return fail(DROVA_ERR_PROTO, "Input Image Num Err: %d %d \n", int(inputs.size()),
                  int(net.NetInputImgIDMapTable.size()));
    }
    unit.iLayerIdx = layers++;
    unit.iLayerCode = LayerCode(code);
    unit.pfnLayerRun = entryFor(unit.iLayerCode);
    if (const Result failure = readLayerRecord({words, unit, net, inputs})) return failure;
  }
  return kOk;
}

}  // namespace lowlux::drova
