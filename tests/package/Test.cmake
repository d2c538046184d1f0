# Installs the output of BUILD_FOLDER into FOLDER, builds the program in this folder with it, and runs the program.
cmake_minimum_required(VERSION 3.22)
function(run)
  execute_process(COMMAND ${ARGN} COMMAND_ERROR_IS_FATAL ANY OUTPUT_VARIABLE output)
  set(output "${output}" PARENT_SCOPE)
endfunction()

file(REMOVE_RECURSE ${FOLDER})
run(${CMAKE_COMMAND} --install ${BUILD_FOLDER} --prefix ${FOLDER}/installed)
run(${CMAKE_COMMAND} -G Ninja -S ${CMAKE_CURRENT_LIST_DIR} -B ${FOLDER}/build -DCMAKE_PREFIX_PATH=${FOLDER}/installed
    -DCMAKE_CXX_COMPILER=${COMPILER} -DCMAKE_CXX_FLAGS=${FLAGS} -DCMAKE_CXX_COMPILER_LAUNCHER=${LAUNCHER})
run(${CMAKE_COMMAND} --build ${FOLDER}/build)

# Flat ground with a slope of 45 degrees in the east.
set(heights "ncols 8\nnrows 4\nxllcorner 0\nyllcorner 0\ncellsize 1\n")
foreach(row RANGE 1 4)
  string(APPEND heights "0 0 0 0 1 2 3 4\n")
endforeach()
file(WRITE ${FOLDER}/heights.asc ${heights})
run(${FOLDER}/build/host ${FOLDER}/heights.asc)
# The host prints steep cells as #, and others as dots.
if(NOT output MATCHES "\\.\\.\\.###")
  message(FATAL_ERROR "The host printed:\n${output}")
endif()
run(${FOLDER}/build/pressures ${FOLDER}/build/plugin/libplugin.so ${FOLDER}/heights.asc)
# The international standard atmosphere at 0 to 4000 m.
if(NOT output STREQUAL "1013 1013 1013 1013 899 795 701 616 ")
  message(FATAL_ERROR "The function outside the library computed:\n${output}")
endif()
run(/usr/bin/python3 ${CMAKE_CURRENT_LIST_DIR}/tiles.py ${FOLDER}/build/tiles ${FOLDER}/installed/bin/render)
