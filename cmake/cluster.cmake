# The cluster solver's adapter, and the programs that start MPI. Without an MPI none of them is built; the library then
# runs the cluster solver on one process only.
set(MPI_CXX_SKIP_MPICXX ON)
find_package(MPI COMPONENTS CXX)
if(MPI_CXX_FOUND)
  orvo_adapter(orvo_mpi mpi_adapter/adapter.cpp)
  target_link_libraries(orvo_mpi PRIVATE MPI::MPI_CXX)
endif()

# orvo_needs_mpi(TARGET)
function(orvo_needs_mpi target)
  if(MPI_CXX_FOUND)
    target_link_libraries(${target} PRIVATE MPI::MPI_CXX)
  else()
    set_target_properties(${target} PROPERTIES EXCLUDE_FROM_ALL ON)
  endif()
endfunction()

add_executable(orvo_cluster_example examples/cluster/grid.cpp)
target_link_libraries(orvo_cluster_example PRIVATE orvo orvo_adapters)
orvo_needs_mpi(orvo_cluster_example)
add_custom_target(orvo_examples DEPENDS orvo_example orvo_offload_example)  # what ./run shows
if(MPI_CXX_FOUND)
  add_dependencies(orvo_examples orvo_cluster_example)
endif()

if(ORVO_TESTS)
  add_library(orvo_test_ranks OBJECT tests/support/ranks.cpp)
  target_link_libraries(orvo_test_ranks PRIVATE orvo_options GTest::gtest)
  orvo_needs_mpi(orvo_test_ranks)

  # Ranks may outnumber the cores, so they yield when idle; a hang ends all of them. MPI keeps memory to the end.
  set(mpirun_options --oversubscribe --bind-to none --mca pml ob1 --mca btl self,vader --mca mpi_yield_when_idle 1
                     --timeout 600)
  set(mpirun_environment OMPI_ALLOW_RUN_AS_ROOT=1 OMPI_ALLOW_RUN_AS_ROOT_CONFIRM=1 ASAN_OPTIONS=detect_leaks=0)
  set(names ${test_names})
  list(FILTER names INCLUDE REGEX "${tests_on_ranks}")
  foreach(name IN LISTS names)
    string(REPLACE "/" "." target tests.${name})
    target_link_libraries(${target} PRIVATE orvo_test_ranks)
    orvo_needs_mpi(${target})
    if(MPI_CXX_FOUND)
      file(STRINGS tests/${name}.cpp asked REGEX "^// ranks: [0-9]+$")
      string(REGEX MATCH "[0-9]+" ranks "${asked} 4")
      add_test(NAME ${name} COMMAND ${MPIEXEC_EXECUTABLE} -n ${ranks} ${mpirun_options} $<TARGET_FILE:${target}>)
      # Before all others: later on there are hardly ever four processors free at once.
      set_tests_properties(${name} PROPERTIES TIMEOUT 900 PROCESSORS 4 COST 1000
                                              ENVIRONMENT "${test_environment};${mpirun_environment}")
    endif()
  endforeach()

  if(MPI_CXX_FOUND)
    add_test(NAME examples/cluster
             COMMAND ${MPIEXEC_EXECUTABLE} -n 3 ${mpirun_options} $<TARGET_FILE:orvo_cluster_example> 12)
    set_tests_properties(examples/cluster PROPERTIES ENVIRONMENT "${test_environment};${mpirun_environment}")
  endif()
endif()

# The benchmarks' peer is MUMPS over the same MPI; CHOLMOD counts operations. bench/run installs them.
foreach(name IN LISTS bench_names)
  if(name MATCHES "^front/cluster/" AND ORVO_SUITESPARSE_INCLUDE)
    string(REPLACE "/" "." target bench.${name})
    target_include_directories(${target} SYSTEM PRIVATE ${ORVO_SUITESPARSE_INCLUDE})
    target_link_libraries(${target} PRIVATE cholmod dmumps zmumps)
    orvo_needs_mpi(${target})
  endif()
endforeach()
