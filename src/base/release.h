// What the version records say about this release.
#pragma once

#define LOWLUX_MAKER "Corvane"
#define LOWLUX_BUILD 0
#define LOWLUX_REVISION 1
#define LOWLUX_BUILD_TAG "RELEASE"
#define LOWLUX_BUILD_DATE "12/26/2026"
#define LOWLUX_LEGAL_NOTICE "Copyright 2026 " LOWLUX_MAKER ". All rights reserved."

// "build.revision", as a string literal.
#define LOWLUX_BUILD_TEXT LOWLUX_QUOTE_VALUE(LOWLUX_BUILD) "." LOWLUX_QUOTE_VALUE(LOWLUX_REVISION)
#define LOWLUX_QUOTE_VALUE(macro) LOWLUX_QUOTE(macro)
#define LOWLUX_QUOTE(text) #text
