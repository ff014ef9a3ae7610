# The direct solver: METIS finds the separators of its ordering.
find_library(ORVO_METIS metis REQUIRED)
find_path(ORVO_METIS_INCLUDE metis.h REQUIRED)
target_include_directories(orvo_core PRIVATE ${ORVO_METIS_INCLUDE})
target_link_libraries(orvo_core PRIVATE ${ORVO_METIS})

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
