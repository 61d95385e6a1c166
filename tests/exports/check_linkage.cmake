# Fails unless LIBRARY exports the ten functions alone and needs only the standard libraries.
cmake_minimum_required(VERSION 3.25)

set(expected GetDefaultParam GetVersion Init Process SetCallback SetDeviceID SetFaceParam
             SetLogLevel SetProcessMode Uninit)
list(TRANSFORM expected PREPEND CRV_LX_)
execute_process(COMMAND ${NM} --dynamic --defined-only --format=just-symbols ${LIBRARY}
                OUTPUT_VARIABLE listing COMMAND_ERROR_IS_FATAL ANY)
string(REGEX MATCHALL "[^\n]+" exported "${listing}")
list(SORT exported)
if(NOT exported STREQUAL expected)
  message(FATAL_ERROR "Exported: ${exported}\nExpected: ${expected}")
endif()

set(allowed "ld-linux.*|libc|libm|libpthread|libgcc_s|libunwind|libstdc\\+\\+|libc\\+\\+(abi)?")
if(SANITIZED)
  string(APPEND allowed "|libasan|libtsan|libubsan")
endif()
execute_process(COMMAND ${OBJDUMP} --private-headers ${LIBRARY}
                OUTPUT_VARIABLE listing COMMAND_ERROR_IS_FATAL ANY)
string(REGEX MATCHALL "NEEDED +[^\n]+" needed "${listing}")
if(NOT needed)
  message(FATAL_ERROR "Found no list of needed libraries in:\n${listing}")
endif()
list(FILTER needed EXCLUDE REGEX " (${allowed})\\.so")
if(needed)
  message(FATAL_ERROR "Beyond the standard libraries: ${needed}")
endif()
