# The direct solver: METIS finds the separators of its ordering, and AMD orders graphs that need none.
find_library(ORVO_METIS metis REQUIRED)
find_path(ORVO_METIS_INCLUDE metis.h REQUIRED)
find_library(ORVO_AMD amd REQUIRED)
find_path(ORVO_AMD_INCLUDE amd.h PATH_SUFFIXES suitesparse REQUIRED)
target_include_directories(orvo_core PRIVATE ${ORVO_AMD_INCLUDE})
target_link_libraries(orvo_core PRIVATE ${ORVO_AMD})

# liborvo_metis.so keeps METIS apart from any that the program has. An archive is hidden inside. Of a shared library it
# gets a copy with another name, since the loader takes two of the same name for one. That name also stands within the
# file, in the place of the old one, so it can't be longer.
orvo_adapter(orvo_metis metis_adapter/adapter.cpp)
target_include_directories(orvo_metis PRIVATE ${ORVO_METIS_INCLUDE})
if(ORVO_METIS MATCHES "\\.a$")
  target_link_libraries(orvo_metis PRIVATE ${ORVO_METIS})
  target_link_options(orvo_metis PRIVATE -Wl,--exclude-libs,ALL -Wl,--no-undefined)
else()
  set(own_metis ${CMAKE_BINARY_DIR}/libomet.so)
  add_custom_command(OUTPUT ${own_metis} DEPENDS ${ORVO_METIS} VERBATIM
                     COMMAND ${CMAKE_COMMAND} -E copy ${ORVO_METIS} ${own_metis}
                     COMMAND sed -i "s/libmetis\\.so/libomet.so\\x00/" ${own_metis})
  target_sources(orvo_metis PRIVATE ${own_metis})
  target_link_libraries(orvo_metis PRIVATE ${own_metis})
  set_target_properties(orvo_metis PROPERTIES INSTALL_RPATH "$ORIGIN")
  install(FILES ${own_metis} DESTINATION ${CMAKE_INSTALL_LIBDIR})
endif()

# This test measures our fill against that of METIS's own ordering. That METIS comes before our libraries,
# as it may in a program.
if(TARGET tests.direct_solver.ordering)
  target_include_directories(tests.direct_solver.ordering PRIVATE ${ORVO_METIS_INCLUDE})
  target_link_options(tests.direct_solver.ordering PRIVATE -Wl,--no-as-needed ${ORVO_METIS})
  target_link_libraries(tests.direct_solver.ordering PRIVATE orvo_core ${ORVO_METIS})
endif()

# Its small systems are to meet whole teams.
foreach(name IN LISTS test_names)
  if(name MATCHES "^front/solver/")
    set_property(TEST ${name} APPEND PROPERTY ENVIRONMENT ORVO_DYNAMIC=false)
  endif()
endforeach()
