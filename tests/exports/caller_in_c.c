/* The public header, alone, in C. */
#include "lowlux.h"

int32_t defaultSharpnessSeenFromC(void) {
  DefaultParam tuning = {0, 0, 0};
  ApiHandle* handle = 0;
  if (CRV_LX_Init(1, &handle) != CRV_LX_OK) return -1;
  CRV_LX_GetDefaultParam(&tuning, 100, 1, 2, 0);
  return CRV_LX_Uninit(&handle) == CRV_LX_OK ? tuning.lSharpness : -1;
}
