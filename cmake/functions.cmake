# How sources become libraries and programs.

# orvo_sources(OUT ROOM...): the sources of the rooms and their sub-folders
function(orvo_sources out)
  list(TRANSFORM ARGN APPEND "/*.cpp" OUTPUT_VARIABLE patterns)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${patterns})
  if(ORVO_WITHOUT)
    list(FILTER sources EXCLUDE REGEX "${ORVO_WITHOUT}")
  endif()
  set(${out} ${sources} PARENT_SCOPE)
endfunction()

# orvo_floor(NAME ARCHIVE archive OVER library SOURCES ...): a shared library that exports only C names. The same objects
# also form an archive, through which the tests reach what the library hides.
function(orvo_floor name)
  cmake_parse_arguments(PARSE_ARGV 1 floor "" "ARCHIVE;OVER" SOURCES)
  set(objects ${floor_ARCHIVE}_objects)
  if(NOT floor_SOURCES)  # ORVO_WITHOUT has left none
    set(floor_SOURCES ${CMAKE_BINARY_DIR}/empty.cpp)
    file(CONFIGURE OUTPUT ${floor_SOURCES} CONTENT "")
  endif()
  add_library(${objects} OBJECT ${floor_SOURCES})
  target_link_libraries(${objects} PUBLIC orvo_options)

  add_library(${floor_ARCHIVE} STATIC $<TARGET_OBJECTS:${objects}>)
  target_link_libraries(${floor_ARCHIVE} PUBLIC orvo_core)

  set(exports ${CMAKE_SOURCE_DIR}/cmake/exports.map)
  add_library(${name} SHARED $<TARGET_OBJECTS:${objects}>)
  target_link_libraries(${name} PUBLIC ${floor_OVER})
  target_link_options(${name} PRIVATE -Wl,--version-script=${exports})
  set_target_properties(${name} PROPERTIES LINK_DEPENDS ${exports})
endfunction()

# orvo_adapter(NAME SOURCE): libNAME.so, which lies beside the core and is opened by it (core/serv/adapter.hpp). It asks
# for no runtime that it doesn't use: in a process that ends, opening it would start that a second time.
function(orvo_adapter name source)
  add_library(${name} MODULE ${source})
  target_link_libraries(${name} PRIVATE orvo_options)
  target_link_options(${name} PRIVATE -Wl,--as-needed)
  set_target_properties(${name} PROPERTIES BUILD_WITH_INSTALL_RPATH ON)
  add_dependencies(orvo_adapters ${name})
  install(TARGETS ${name} LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
endfunction()

# orvo_programs(FOLDER OUT): one program a file, named by its path. tests/blas/level2/gemv.cpp is the target
# tests.blas.level2.gemv, and OUT lists it as blas/level2/gemv.
function(orvo_programs folder out)
  orvo_sources(sources ${folder})
  list(FILTER sources EXCLUDE REGEX "^${folder}/support/")
  set(names)
  foreach(source IN LISTS sources)
    string(REGEX REPLACE "^${folder}/(.*)\\.cpp$" "\\1" name ${source})
    string(REPLACE "/" "." target ${folder}.${name})
    add_executable(${target} ${source})
    set_target_properties(${target} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/${folder})
    list(APPEND names ${name})
  endforeach()
  set(${out} ${names} PARENT_SCOPE)
endfunction()
