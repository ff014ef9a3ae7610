# liborvo_fftw.so: FFTW is under the GPL, so it stays in a library of its own, which only transforms open. Its archives
# are hidden inside, and share no planner with a program's own FFTW.
find_path(ORVO_FFTW_INCLUDE fftw3.h)
find_library(ORVO_FFTW libfftw3.a DOC "FFTW in double precision, as an archive")
find_library(ORVO_FFTW_SINGLE libfftw3f.a DOC "FFTW in single precision, as an archive")
if(ORVO_FFTW_INCLUDE AND ORVO_FFTW AND ORVO_FFTW_SINGLE)
  orvo_adapter(orvo_fftw fft_adapter/adapter.cpp)
  target_sources(orvo_fftw PRIVATE platform/names_of_programs.cpp)
  target_include_directories(orvo_fftw PRIVATE ${ORVO_FFTW_INCLUDE})
  target_link_libraries(orvo_fftw PRIVATE ${ORVO_FFTW} ${ORVO_FFTW_SINGLE})
  target_link_options(orvo_fftw PRIVATE -Wl,--exclude-libs,ALL)
else()
  message(STATUS "FFTW not found: transforms and Poisson solves will answer that they are not installed")
endif()

# The benchmarks' peer is the threaded FFTW.
foreach(target bench.fft.transforms bench.poisson.solve)
  if(TARGET ${target} AND TARGET orvo_fftw)
    target_include_directories(${target} PRIVATE ${ORVO_FFTW_INCLUDE})
    target_link_libraries(${target} PRIVATE fftw3_omp fftw3 fftw3f_omp fftw3f)
  elseif(TARGET ${target})
    set_target_properties(${target} PROPERTIES EXCLUDE_FROM_ALL ON)
  endif()
endforeach()
