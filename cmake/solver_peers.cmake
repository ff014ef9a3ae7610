# The peers of the direct solver's benchmarks (bench/support/direct_solvers.hpp). bench/run installs them.
find_path(ORVO_SUITESPARSE_INCLUDE cholmod.h PATH_SUFFIXES suitesparse)
foreach(name IN LISTS bench_names)
  if(name MATCHES "^front/solver/" AND ORVO_SUITESPARSE_INCLUDE)
    string(REPLACE "/" "." target bench.${name})
    target_include_directories(${target} SYSTEM PRIVATE ${ORVO_SUITESPARSE_INCLUDE})
    target_link_libraries(${target} PRIVATE cholmod umfpack dmumps_seq zmumps_seq)
  endif()
endforeach()
