/*
 * Builds nets, runs them as a group and releases them. A net is filled while a local pointer owns
 * it and is handed over only when complete, so a failure at any step frees what was built. A group
 * is handed over in the same way, whole or not at all, which lets the forward pass use its entries
 * without checking each for null.
 */
#include "drova/drova.h"

namespace lowlux::drova {
namespace {

Result build(const PST_DROVASUPERNETINF& record, PST_DROVANET& net) {
  if (const Result failure = dvCreateModelProto(record.pfProto, record.astInpImgInf, net)) {
    return logged(failure, "dvCreateModelProto ERR %x \n");
  }
  if (const Result failure = dvCreateModelParam(record.pvdBin, record.astInpImgInf, net)) {
    return logged(failure, "dvCreateModelParam ERR %x \n");
  }
  return logged(dvCreateFeaturMapPond(net), "dvCreateFeaturMapPond Err: %x \n");
}

}  // namespace

Result dvNetCreate(const PST_DROVASUPERNETINF& record, PST_DROVANETCL& net) {
  net.reset();
  try {
    PST_DROVANETCL built = std::make_unique<PST_DROVANET>();
    if (const Result failure = build(record, *built)) return failure;
    net = std::move(built);
    return kOk;
  } catch (const std::bad_alloc&) {
    return fail(DROVA_ERR_MALLOC, "Malloc PST_DROVANET ERR \n");
  }
}

SuperNet dvSuperNetInit(std::span<const PST_DROVASUPERNETINF> records) {
  try {
    // This allocation needs the catch below, since dvNetCreate turns its own std::bad_alloc into a
    // code.
    std::vector<PST_DROVANETCL> nets(records.size());
    for (int i = 0; i < std::ssize(nets); ++i) {
      if (const Result failure = dvNetCreate(records[i], nets[i])) {
        logInfo("iNetIdx: %d Err: %x \n", i, failure);
        return std::nullopt;
      }
    }
    return nets;
  } catch (const std::bad_alloc&) {
    logInfo("malloc PST_DROVANETCL buffer error!\n");
    return std::nullopt;
  }
}

Result dvSuperNetForward(const SuperNet& nets, std::span<const PST_DROVANETINFERINF> records) {
  if (!nets || nets->size() < records.size()) {
    return fail(DROVA_ERR_FAIL, "NULL == pstDrovaNetHandle \n");
  }
  Result result = kOk;
  for (int i = 0; i < std::ssize(records); ++i) {
    // The OR may match no single code: 34 | 36 gives 38. Compare the sum with kOk only.
    result |= dvNetForward(records[i], *(*nets)[i]);
    if (result != kOk) logInfo("iNetIdx: %d Err: %x \n", i, result);
  }
  return result;
}

void dvSuperNetRelease(SuperNet& nets) {
  if (!nets) logInfo("NULL == pstDrovaNetHandle in dvSuperNetRelease.\n");
  nets.reset();
}

}  // namespace lowlux::drova
