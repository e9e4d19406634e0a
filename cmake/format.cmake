find_program(CLANG_FORMAT clang-format)
if(CLANG_FORMAT)
    add_custom_target(format
        COMMAND sh -c "git ls-files '*.h' '*.cpp' | xargs ${CLANG_FORMAT} -i"
        WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
        VERBATIM)
endif()
