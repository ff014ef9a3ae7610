# cmake --install: the three libraries, the headers, a CMake package and orvo.pc. All paths in them are relative, so the
# prefix may be moved.
include(CMakePackageConfigHelpers)

set(libraries orvo orvo_tavrin_thread orvo_core)
set_target_properties(${libraries} PROPERTIES
  VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR} INSTALL_RPATH "$ORIGIN"
  INSTALL_RPATH_USE_LINK_PATH ON  # AMD may lie in a folder of the user's own
  BUILD_WITH_INSTALL_RPATH ON)    # a build's own gets empty entries, which stand for the working directory
install(TARGETS ${libraries} EXPORT orvo LIBRARY INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

# The headers, with every prototype spelled out
file(GLOB_RECURSE headers CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} include/*.h)
set(forms include/orvo/spblas_forms.h)  # macros that spblas.h is made of
list(REMOVE_ITEM headers ${forms})
set(expand ${CMAKE_SOURCE_DIR}/cmake/expand_header.sh)
list(TRANSFORM headers PREPEND ${CMAKE_SOURCE_DIR}/ OUTPUT_VARIABLE header_sources)
list(TRANSFORM headers PREPEND ${CMAKE_BINARY_DIR}/ OUTPUT_VARIABLE expanded_headers)
foreach(source expanded IN ZIP_LISTS header_sources expanded_headers)
  add_custom_command(OUTPUT ${expanded} COMMAND ${expand} ${CMAKE_C_COMPILER} ${source} ${expanded}
                     DEPENDS ${expand} ${header_sources} ${CMAKE_SOURCE_DIR}/${forms})
endforeach()
add_custom_target(orvo_headers DEPENDS ${expanded_headers})
install(DIRECTORY ${CMAKE_BINARY_DIR}/include/orvo DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

add_custom_target(orvo_package ALL)  # all that is installed
add_dependencies(orvo_package orvo orvo_adapters orvo_headers)

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/orvo)
install(EXPORT orvo NAMESPACE orvo:: FILE orvo-config.cmake DESTINATION ${package})
write_basic_package_version_file(orvo-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/orvo-config-version.cmake DESTINATION ${package})

file(RELATIVE_PATH include_from_lib ${CMAKE_INSTALL_FULL_LIBDIR} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(cmake/orvo.pc.in orvo.pc @ONLY)
install(FILES ${CMAKE_BINARY_DIR}/orvo.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

# A user's program can't link libraries that were built for a sanitizer.
if(ORVO_TESTS AND NOT CMAKE_CXX_FLAGS MATCHES "-fsanitize")
  foreach(name install headers)
    add_test(NAME package/${name} COMMAND ${CMAKE_SOURCE_DIR}/tests/package/${name}.sh ${CMAKE_BINARY_DIR})
  endforeach()
endif()
