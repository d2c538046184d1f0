# Installs the files that programs and functions outside the library need: what `render` and the examples include,
# directly or indirectly, what functions are built from, and the entry points of a library.
cmake_minimum_required(VERSION 3.22)
file(GLOB files RELATIVE ${SOURCE_FOLDER} ${SOURCE_FOLDER}/apps/render/* ${SOURCE_FOLDER}/examples/*.cpp
     ${SOURCE_FOLDER}/module/* ${SOURCE_FOLDER}/platform/toolkit/binding/*.h
     ${SOURCE_FOLDER}/platform/toolkit/catalogs/*.h ${SOURCE_FOLDER}/platform/toolkit/inputs/*.h
     ${SOURCE_FOLDER}/platform/toolkit/loops/*.h)
set(pending ${files})
while(pending)
  list(POP_FRONT pending file)
  file(STRINGS ${SOURCE_FOLDER}/${file} lines REGEX "^#include \"")
  foreach(line ${lines})
    string(REGEX REPLACE "^#include \"([^\"]+)\".*" "\\1" header ${line})
    if(NOT header IN_LIST files)
      list(APPEND files ${header})
      list(APPEND pending ${header})
    endif()
  endforeach()
endwhile()
list(FILTER files EXCLUDE REGEX "^(apps|examples)/")
foreach(file ${files})
  get_filename_component(folder ${file} DIRECTORY)
  file(INSTALL ${SOURCE_FOLDER}/${file} DESTINATION ${CMAKE_INSTALL_PREFIX}/${HEADER_FOLDER}/${folder})
endforeach()
