# Every tests/<domain>/<name>_test.cpp is a program of its own, <domain>_<name>_test, and a CTest case; in a
# subfolder its name has that in between. A program may define a core kernel itself, and the dynamic linker then
# prefers its definition.
find_package(GTest REQUIRED)

file(GLOB kit_sources CONFIGURE_DEPENDS tests/kit/*.cpp)
add_library(test_kit STATIC ${kit_sources})
target_include_directories(test_kit PUBLIC ${PROJECT_SOURCE_DIR})
target_link_libraries(test_kit PUBLIC dod_corvane_thread GTest::gtest OpenMP::OpenMP_CXX
                      ${CMAKE_DL_LIBS})

# ./test takes these words, each of which chooses some of the programs: a domain, a program's own name, or
# `sampled`: one for each way in which threads share work, for the sanitizers.
set(sampled blas_elementwise_test blas_gemv_test lapack_getrf_test spblas_csr_test service_callers_test service_team_test)
file(GLOB_RECURSE test_sources CONFIGURE_DEPENDS tests/*_test.cpp)
foreach(source ${test_sources})
  cmake_path(RELATIVE_PATH source BASE_DIRECTORY ${PROJECT_SOURCE_DIR}/tests OUTPUT_VARIABLE name)
  string(REGEX REPLACE "/.*" "" domain ${name})
  string(REGEX REPLACE "/|[.]cpp$" "_" test ${name})
  string(REGEX REPLACE "_$" "" test ${test})
  add_executable(${test} ${source})
  target_link_libraries(${test} PRIVATE test_kit)
  target_link_options(${test} PRIVATE -rdynamic)
  add_test(NAME ${test} COMMAND ${test})
  set(groups ${domain})
  if(test IN_LIST sampled)
    list(APPEND groups sampled)
  endif()
  set_tests_properties(${test} PROPERTIES LABELS "${test};${groups}" PROCESSORS 4 TIMEOUT 600)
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
