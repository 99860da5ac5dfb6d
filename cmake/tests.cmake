# Every tests/<domain>/<name>_test.cpp is a program of its own, <domain>_<name>_test, and a CTest case; in a
# subfolder its name has that in between. A program may define a core kernel itself, and the dynamic linker then
# prefers its definition.
find_package(GTest REQUIRED)

file(GLOB kit_sources CONFIGURE_DEPENDS tests/kit/*.cpp)
add_library(test_kit STATIC ${kit_sources})
target_include_directories(test_kit PUBLIC ${PROJECT_SOURCE_DIR})
target_link_libraries(test_kit PUBLIC dod_corvane_thread GTest::gtest OpenMP::OpenMP_CXX
                      ${CMAKE_DL_LIBS})

# A program of tests/cpds runs on 1 to 4 processes of two threads, and on 3 whose messages go in small parts. Who
# waits for a process that has gone would wait for ever.
if(MPI_C_FOUND)
  add_library(dod_mpi_in_parts SHARED ${PROJECT_SOURCE_DIR}/core/mpi/library.c)
  target_compile_definitions(dod_mpi_in_parts PRIVATE DOD_MPI_LONGEST=1000)
  target_link_libraries(dod_mpi_in_parts PRIVATE MPI::MPI_C)
endif()
function(add_distributed_tests program)
  target_link_libraries(${program} PRIVATE MPI::MPI_C)
  add_dependencies(${program} dod_mpi_in_parts)
  set(run ${CMAKE_COMMAND} -E env OMP_NUM_THREADS=2 OMPI_ALLOW_RUN_AS_ROOT=1 OMPI_ALLOW_RUN_AS_ROOT_CONFIRM=1
      OMPI_MCA_mpi_yield_when_idle=1)
  set(together ${MPIEXEC_EXECUTABLE} --bind-to none --oversubscribe --timeout 300)
  set(cases)
  foreach(processes 1 2 3 4)
    add_test(NAME ${program}_${processes}
             COMMAND ${run} ${together} -n ${processes} $<TARGET_FILE:${program}>)
    math(EXPR threads "2 * ${processes}")
    set_tests_properties(${program}_${processes} PROPERTIES PROCESSORS ${threads})
    list(APPEND cases ${program}_${processes})
  endforeach()
  add_test(NAME ${program}_in_parts
           COMMAND ${run} DOD_MPI_LIBRARY=$<TARGET_FILE:dod_mpi_in_parts>
                   ${together} -n 3 $<TARGET_FILE:${program}>)
  set_tests_properties(${program}_in_parts PROPERTIES PROCESSORS 6)
  set(cases ${cases} ${program}_in_parts PARENT_SCOPE)
endfunction()

# ./test takes these words, each of which chooses some of the programs: a domain, a program's own name, or
# `sampled`: one for each way in which threads share work, for the sanitizers.
set(sampled blas_elementwise_test blas_gemv_test lapack_getrf_test spblas_csr_test service_callers_test service_team_test)
file(GLOB_RECURSE test_sources CONFIGURE_DEPENDS tests/*_test.cpp)
if(NOT MPI_C_FOUND)
  list(FILTER test_sources EXCLUDE REGEX "/tests/cpds/")
endif()
foreach(source ${test_sources})
  cmake_path(RELATIVE_PATH source BASE_DIRECTORY ${PROJECT_SOURCE_DIR}/tests OUTPUT_VARIABLE name)
  string(REGEX REPLACE "/.*" "" domain ${name})
  string(REGEX REPLACE "/|[.]cpp$" "_" test ${name})
  string(REGEX REPLACE "_$" "" test ${test})
  add_executable(${test} ${source})
  target_link_libraries(${test} PRIVATE test_kit)
  target_link_options(${test} PRIVATE -rdynamic)
  if(domain STREQUAL cpds)
    add_distributed_tests(${test})
  else()
    add_test(NAME ${test} COMMAND ${test})
    set_tests_properties(${test} PROPERTIES PROCESSORS 4)
    set(cases ${test})
  endif()
  set(groups ${domain})
  if(test IN_LIST sampled)
    list(APPEND groups sampled)
  endif()
  set_tests_properties(${cases} PROPERTIES LABELS "${test};${groups}" TIMEOUT 600)
  foreach(group ${groups})
    if(NOT TARGET ${group})
      add_custom_target(${group})
    endif()
    add_dependencies(${group} ${test})
  endforeach()
endforeach()

# Programs outside the project find the installed library; they know nothing of sanitizers.
if(NOT DOD_SANITIZE)
  add_custom_target(install_test DEPENDS dod_corvane_thread)
  add_test(NAME install_test COMMAND ${PROJECT_SOURCE_DIR}/tests/install/run ${PROJECT_BINARY_DIR}
           ${CMAKE_C_COMPILER} ${CMAKE_CXX_COMPILER})
endif()
