/*
 * Checks a pad record and puts the border around the planes of a feature map. dvPadFeatureMap logs
 * what is wrong and then hands over to dvMakeBorder3D_neon, which repeats the checks silently
 * because it can also be called alone.
 */
#include "drova/padding.h"

namespace lowlux::drova {

Result checkPad(const PST_DROVAPAD& pad) {
  // The type is unsigned, so one comparison also refuses a negative number stored in it.
  if (pad.enPadType > DROVA_PAD_REPLICATE) {
    return fail(kErrPadRecord, "pstPad->enPadType: %d,  pstPad->enPadType: %d \n", pad.enPadType,
                pad.enPadType);
  }
  if (!pad.pads().anyNegative()) return kOk;
  return fail(kErrPadRecord,
              "pstPad->iPadTop: %d,  pstPad->iPadBottom: %d, pstPad->iPadLeft: %d, "
              "pstPad->iPadRight: %d \n",
              pad.iPadTop, pad.iPadBottom, pad.iPadLeft, pad.iPadRight);
}

Result dvPadFeatureMap(nn::ConstTensor<float> src, const PST_DROVAPAD& pad, nn::Tensor<float> dst) {
  if (!src.data || !dst.data) {
    return fail(kErrPadNull, "pfSrc: %p,  pfDst: %p \n", address(src.data), address(dst.data));
  }
  if (const Result failure = checkPad(pad)) return failure;
  return dvMakeBorder3D_neon(src, pad, dst);
}

Result dvMakeBorder3D_neon(nn::ConstTensor<float> src, const PST_DROVAPAD& pad,
                           nn::Tensor<float> dst) {
  if (!src.data || !dst.data) return kErrPadNull;
  if (pad.enPadType > DROVA_PAD_REPLICATE || pad.pads().anyNegative()) return kErrPadRecord;
  // Zero pads succeed with `dst` unwritten, so the caller must go on with `src`.
  if (!pad.isZero()) nn::addBorder(src, pad.pads(), pad.outside(), dst);
  return kOk;
}

}  // namespace lowlux::drova
