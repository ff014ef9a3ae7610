# The direct solver: METIS finds the separators of its ordering, and AMD orders graphs that need none.
find_library(ORVO_METIS metis REQUIRED)
find_path(ORVO_METIS_INCLUDE metis.h REQUIRED)
find_library(ORVO_AMD amd REQUIRED)
find_path(ORVO_AMD_INCLUDE amd.h PATH_SUFFIXES suitesparse REQUIRED)
target_include_directories(orvo_core PRIVATE ${ORVO_METIS_INCLUDE} ${ORVO_AMD_INCLUDE})
target_link_libraries(orvo_core PRIVATE ${ORVO_METIS} ${ORVO_AMD})

# This test measures our fill against that of METIS's own ordering.
if(TARGET tests.direct_solver.ordering)
  target_include_directories(tests.direct_solver.ordering PRIVATE ${ORVO_METIS_INCLUDE})
  target_link_libraries(tests.direct_solver.ordering PRIVATE orvo_core ${ORVO_METIS})
endif()

# Its small systems are to meet whole teams.
foreach(name IN LISTS test_names)
  if(name MATCHES "^front/solver/")
    set_property(TEST ${name} APPEND PROPERTY ENVIRONMENT ORVO_DYNAMIC=false)
  endif()
endforeach()
