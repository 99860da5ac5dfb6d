# The programs behind ./demo and ./bench/run; they are built when asked for, not with everything.

# Every bench/<domain>/<name>.cpp is a benchmark of its own, bench_<domain>_<name>.
find_package(benchmark QUIET)
if(benchmark_FOUND)
  add_library(bench_kit OBJECT EXCLUDE_FROM_ALL bench/kit/compare.cpp)
  target_include_directories(bench_kit PUBLIC ${PROJECT_SOURCE_DIR})
  target_link_libraries(bench_kit PUBLIC dod_corvane_thread benchmark::benchmark ${CMAKE_DL_LIBS})

  file(GLOB bench_sources CONFIGURE_DEPENDS bench/*/*.cpp)
  list(FILTER bench_sources EXCLUDE REGEX "/(kit|demo)/[^/]*$")
  if(NOT MPI_C_FOUND)
    list(FILTER bench_sources EXCLUDE REGEX "/cpds/")
  endif()
  foreach(source ${bench_sources})
    cmake_path(GET source PARENT_PATH folder)
    cmake_path(GET folder FILENAME domain)
    cmake_path(GET source STEM name)
    add_executable(bench_${domain}_${name} EXCLUDE_FROM_ALL ${source})
    target_link_libraries(bench_${domain}_${name} PRIVATE bench_kit OpenMP::OpenMP_CXX)
    if(domain STREQUAL cpds)
      target_link_libraries(bench_${domain}_${name} PRIVATE MPI::MPI_C)
    endif()
  endforeach()
  # Spectra includes Eigen's headers by their own names.
  find_package(Eigen3 QUIET NO_MODULE)
  if(Eigen3_FOUND)
    target_link_libraries(bench_sparse_eigen PRIVATE Eigen3::Eigen)
  endif()
  # gemmlowp chooses its kernels when it is compiled.
  set_source_files_properties(bench/blas/low_precision.cpp PROPERTIES COMPILE_OPTIONS -mavx2)
  # The plain loops that we compare with know the processor.
  set_source_files_properties(bench/spblas/csrmv.cpp bench/sparse/mv.cpp
                              PROPERTIES COMPILE_OPTIONS -march=native)
endif()

# Every bench/demo/<routine>.cpp adds a row to ./demo.
file(GLOB demo_sources CONFIGURE_DEPENDS bench/demo/*.cpp)
add_executable(demo EXCLUDE_FROM_ALL bench/kit/demo.cpp ${demo_sources})
target_include_directories(demo PRIVATE ${PROJECT_SOURCE_DIR})
target_link_libraries(demo PRIVATE dod_corvane_thread OpenMP::OpenMP_CXX)
