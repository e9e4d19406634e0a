# quillfaren_resources(FOLDER <file>...)
#
# Keeps copies of the files in bin/res/FOLDER, where programs and tests find them ("quillfaren/font", "vantrel/shaders" ...). Call
# it wherever a module's resources lie. A file may be the output of an add_custom_command in the same
# CMakeLists.txt, such as a compiled shader.
add_custom_target(resources ALL)

function(quillfaren_resources folder)
    set(destination ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/res/${folder})
    set(files)
    set(copies)
    foreach(file IN LISTS ARGN)
        cmake_path(ABSOLUTE_PATH file)
        cmake_path(GET file FILENAME name)
        list(APPEND files ${file})
        list(APPEND copies ${destination}/${name})
    endforeach()
    add_custom_command(
        OUTPUT ${copies}
        COMMAND ${CMAKE_COMMAND} -E make_directory ${destination}
        COMMAND ${CMAKE_COMMAND} -E copy ${files} ${destination}
        DEPENDS ${files}
        COMMENT "Copying resources to res/${folder}"
        VERBATIM)
    string(MAKE_C_IDENTIFIER "resources_${folder}" target)
    # Several modules may add to one folder.
    while(TARGET ${target})
        string(APPEND target _more)
    endwhile()
    add_custom_target(${target} DEPENDS ${copies})
    add_dependencies(resources ${target})
endfunction()
