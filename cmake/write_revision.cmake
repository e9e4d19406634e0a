# cmake -D SOURCE=<folder> -D OUTPUT=<file> -P write_revision.cmake
#
# Writes the commit that the folder is at as a C++ string literal. The file keeps its date while that stays the same.
execute_process(COMMAND git -C ${SOURCE} describe --always --dirty --abbrev=12
    OUTPUT_VARIABLE revision OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(revision STREQUAL "")
    set(revision "<unknown>")
endif()
file(CONFIGURE OUTPUT ${OUTPUT} CONTENT "\"${revision}\"\n")
