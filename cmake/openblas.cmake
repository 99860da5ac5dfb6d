# The kernels come from OpenBLAS with 64-bit integers. They are linked in from its pthread archive and
# hidden: a process may hold another BLAS under the same names, and the system may swap the shared
# library for a variant that is not thread-safe.
find_package(Threads REQUIRED)
find_library(OPENBLAS_ARCHIVE libopenblas64.a REQUIRED
  PATHS /usr/lib/${CMAKE_LIBRARY_ARCHITECTURE}/openblas64-pthread NO_DEFAULT_PATH)
add_library(openblas_kernels INTERFACE)
target_link_libraries(openblas_kernels INTERFACE
  ${OPENBLAS_ARCHIVE} gfortran m Threads::Threads -Wl,--exclude-libs,ALL)
# core/blas/openblas.cpp, core/blas/symv.cpp and core/lapack/lasyf.cpp have these in their place.
foreach(function gotoblas_quit blas_thread_init blas_memory_alloc blas_memory_free
                 ssymv_ dsymv_ slasyf_ dlasyf_ clasyf_ zlasyf_ clahef_ zlahef_)
  target_link_libraries(openblas_kernels INTERFACE -Wl,--wrap=${function})
endforeach()
# These go beyond their operands or take NaN for 0, and core/blas/openblas_repairs.cpp stands
# before them. Every processor has its own; the names are those in the archive's index.
file(STRINGS ${OPENBLAS_ARCHIVE} kernels LIMIT_INPUT 1000000
  REGEX "^([sdcz]scal_k|caxpyc?_k|[cz]gemv_[nors]|[cz]dot[cu]_k|z(he|sy)mv_U)_[A-Z0-9_]+$")
list(REMOVE_DUPLICATES kernels)
set(repairs)
foreach(kernel ${kernels})
  target_link_libraries(openblas_kernels INTERFACE -Wl,--wrap=${kernel})
  string(REGEX REPLACE "^(.(scal|axpy|gemv|dot|hemv|symv)).*" "\\1(${kernel})\n" line ${kernel})
  string(APPEND repairs "${line}")
endforeach()
file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/generated/openblas_repairs.inc CONTENT "${repairs}")
target_include_directories(openblas_kernels INTERFACE ${PROJECT_BINARY_DIR}/generated)
