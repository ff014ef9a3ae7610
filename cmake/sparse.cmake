# The peer of the sparse handles' sums, products and conversions; without it their benchmark says so and ends.
if(TARGET bench.sparse_handle.sparse_sparse)
  find_library(ORVO_GRAPHBLAS graphblas)
  if(ORVO_GRAPHBLAS)
    target_link_libraries(bench.sparse_handle.sparse_sparse PRIVATE ${ORVO_GRAPHBLAS})
    target_compile_definitions(bench.sparse_handle.sparse_sparse PRIVATE ORVO_HAVE_GRAPHBLAS)
  endif()
endif()
