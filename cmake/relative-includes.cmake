# Has the installed headers find each other, also when a host has folders named "base" or "audio" of
# its own.
cmake_path(ABSOLUTE_PATH headers BASE_DIRECTORY ${CMAKE_INSTALL_PREFIX})
set(headers $ENV{DESTDIR}${headers})
file(GLOB_RECURSE files RELATIVE ${headers} ${headers}/*.h)
foreach(file IN LISTS files)
    cmake_path(GET file PARENT_PATH folder)
    string(REGEX REPLACE "[^/]+" ".." up ${folder})
    file(READ ${headers}/${file} text)
    string(REGEX REPLACE "#include \"([a-z]+/)" "#include \"${up}/\\1" changed "${text}")
    if(NOT changed STREQUAL text)
        # With its old date, or the next installation would copy it again and have hosts rebuilt.
        file(TIMESTAMP ${headers}/${file} date "%s")
        file(WRITE ${headers}/${file} "${changed}")
        execute_process(COMMAND touch -d @${date} ${headers}/${file})
    endif()
endforeach()
