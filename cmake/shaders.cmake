# quillfaren_shader(OUTPUT <file> SOURCE <file> [DEFINES <name>[=<value>]...] [AS_STRING])
#
# Makes a shader ready to be loaded: expands its #include "..." lines (searched beside the including file), defines the names right
# after #version, and has glslangValidator check the result, so that a mistake stops the build. The source ends in .vert, .frag or
# .comp. One source may give several outputs with different defines. Put the output among a target's sources or into
# quillfaren_resources().
#
# AS_STRING writes a C++ string literal for #include in a .cpp, for shaders that belong to the program itself.
find_program(GLSLANG_VALIDATOR glslangValidator REQUIRED)

function(quillfaren_shader)
    cmake_parse_arguments(ARG "AS_STRING" "OUTPUT;SOURCE" "DEFINES" ${ARGN})
    cmake_path(ABSOLUTE_PATH ARG_SOURCE)
    cmake_path(ABSOLUTE_PATH ARG_OUTPUT BASE_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR})
    string(JOIN "," defines ${ARG_DEFINES})
    add_custom_command(
        OUTPUT ${ARG_OUTPUT}
        COMMAND ${CMAKE_COMMAND} -D SOURCE=${ARG_SOURCE} -D OUTPUT=${ARG_OUTPUT} -D DEFINES=${defines}
                -D AS_STRING=${ARG_AS_STRING} -D VALIDATOR=${GLSLANG_VALIDATOR} -P ${CMAKE_SOURCE_DIR}/cmake/expand_shader.cmake
        DEPENDS ${ARG_SOURCE} ${CMAKE_SOURCE_DIR}/cmake/expand_shader.cmake
        DEPFILE ${ARG_OUTPUT}.d
        COMMENT "Checking shader ${ARG_SOURCE}"
        VERBATIM)
endfunction()
