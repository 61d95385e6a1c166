#include "lowlux.h"
