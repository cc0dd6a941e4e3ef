# How a layer (a folder of the source tree) becomes a target, its tests and its benchmarks.
# Sources are found by folder: a new file needs no line here.

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(SQLite3 REQUIRED)
find_package(OpenSSL REQUIRED COMPONENTS Crypto SSL)
pkg_check_modules(CURL REQUIRED libcurl)
pkg_check_modules(DRAWING REQUIRED cairo freetype2 fontconfig libpng)
pkg_check_modules(XML REQUIRED IMPORTED_TARGET libxml-2.0)
pkg_search_module(TCL REQUIRED tcl8.6 tcl)
pkg_check_modules(SDL sdl2)  # without it there is no viewer

# Flags and include folders that every source of the tree is compiled with.
add_library(zq_common INTERFACE)
target_include_directories(zq_common INTERFACE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)
target_compile_options(zq_common INTERFACE
  -Wall -Wextra -Wshadow -Wnon-virtual-dtor
  $<$<CXX_COMPILER_ID:Clang>:-Wno-deprecated-declarations>  # it finds one inside std::stable_sort
  -fno-semantic-interposition  # exported functions may be inlined inside the kernel
  $<$<BOOL:${ZQ_FUZZ}>:-fsanitize-coverage=trace-pc,trace-cmp>)  # fuzz/main.cpp

# What the layers call. libcurl, libxml2, Tcl, unixODBC and the drawing libraries are loaded on first use: only their
# headers are needed here.
add_library(zq_dependencies INTERFACE)
target_include_directories(zq_dependencies SYSTEM INTERFACE
  ${CURL_INCLUDE_DIRS} ${DRAWING_INCLUDE_DIRS} ${XML_INCLUDE_DIRS} ${TCL_INCLUDE_DIRS})
target_link_options(zq_dependencies INTERFACE -Wl,--as-needed)
target_link_libraries(zq_dependencies INTERFACE
  SQLite::SQLite3 OpenSSL::Crypto Threads::Threads ${CMAKE_DL_LIBS})

# All objects of the kernel, for programs that look inside (tests and benchmarks).
add_library(zq_objects INTERFACE)
target_link_libraries(zq_objects INTERFACE zq_common zq_dependencies)
# Names and lines of call stacks, from the compiler's own reader of debug information where it has one.
include(CheckIncludeFileCXX)
check_include_file_cxx(backtrace.h ZQ_HAS_BACKTRACE)
if(ZQ_HAS_BACKTRACE)
  target_link_libraries(zq_dependencies INTERFACE backtrace)
  target_link_options(zq_dependencies INTERFACE -Wl,--exclude-libs,libbacktrace.a)
endif()

function(zq_layer layer)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${layer}/*.cpp)
  if(NOT sources)
    return()
  endif()
  add_library(zq_${layer} OBJECT ${sources})
  set_target_properties(zq_${layer} PROPERTIES CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON)
  target_link_libraries(zq_${layer} PRIVATE zq_common zq_dependencies)
  target_compile_options(zq_${layer} PRIVATE -ffunction-sections -fdata-sections)
  target_sources(zq_objects INTERFACE $<TARGET_OBJECTS:zq_${layer}>)
endfunction()

function(zq_kernel_library)
  add_library(zqkrnl SHARED)
  add_library(zqkrnl::zqkrnl ALIAS zqkrnl)
  set_target_properties(zqkrnl PROPERTIES OUTPUT_NAME zqkrnlv80u)
  target_link_libraries(zqkrnl PRIVATE $<BUILD_INTERFACE:zq_objects>)
  set(exports ${PROJECT_SOURCE_DIR}/cmake/exports.map)
  set_target_properties(zqkrnl PROPERTIES LINK_DEPENDS ${exports})
  target_link_options(zqkrnl PRIVATE
    -Wl,--version-script=${exports} -Wl,-Bsymbolic-functions
    -Wl,--gc-sections  # drops what only tests call
    -Wl,-z,nodelete  # its signal handlers and the state of the base services last as long as the process
    $<$<NOT:$<BOOL:${ZQ_SANITIZE}>>:-Wl,-z,defs>)
  target_compile_features(zqkrnl PUBLIC cxx_std_20)
  target_include_directories(zqkrnl PUBLIC
    $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include> $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)

  install(TARGETS zqkrnl EXPORT zqkrnl LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
  install(DIRECTORY ${PROJECT_SOURCE_DIR}/include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
  set(package ${CMAKE_INSTALL_LIBDIR}/cmake/zqkrnl)
  install(EXPORT zqkrnl NAMESPACE zqkrnl:: FILE zqkrnl-config.cmake DESTINATION ${package})
  include(CMakePackageConfigHelpers)
  write_basic_package_version_file(${PROJECT_BINARY_DIR}/zqkrnl-config-version.cmake COMPATIBILITY SameMajorVersion)
  install(FILES ${PROJECT_BINARY_DIR}/zqkrnl-config-version.cmake DESTINATION ${package})
  # The prefix may be given as late as the installation: the file finds it from its own place.
  file(RELATIVE_PATH prefix_from_pkgconfig ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_PREFIX})
  string(REGEX REPLACE "/$" "" prefix_from_pkgconfig ${prefix_from_pkgconfig})
  configure_file(${PROJECT_SOURCE_DIR}/cmake/zqkrnl.pc.in ${PROJECT_BINARY_DIR}/zqkrnl.pc @ONLY)
  install(FILES ${PROJECT_BINARY_DIR}/zqkrnl.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
endfunction()

# What tests, benchmarks and fuzzers see of the kernel from inside, and how they plan what happens to it.
set(ZQ_WITNESSES database_witness.cpp desktop_driver.cpp desktop_steps.cpp reset_all.cpp)
list(TRANSFORM ZQ_WITNESSES PREPEND ${PROJECT_SOURCE_DIR}/tests/support/)

# tests/support/*.cpp are part of every test program.
function(zq_test_support)
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/support/*.cpp)
  add_library(zq_test_support OBJECT ${sources})
  target_link_libraries(zq_test_support PRIVATE zq_common zq_dependencies GTest::gmock)
  target_compile_options(zq_test_support PRIVATE -O1)

  # One private database server for all tests with "OnServer" in their names (tests/support/server.h).
  set(script ${PROJECT_SOURCE_DIR}/tests/support/server)
  add_test(NAME server/starts COMMAND ${script} start parent ${PROJECT_BINARY_DIR}/server)
  add_test(NAME server/stops COMMAND ${script} stop ${PROJECT_BINARY_DIR}/server)
  set_tests_properties(server/starts PROPERTIES FIXTURES_SETUP server)
  set_tests_properties(server/stops PROPERTIES FIXTURES_CLEANUP server)
endfunction()

# tests/<layer>/*.cpp become one program; every test of it is a test of its own for ctest.
function(zq_layer_tests layer)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/${layer}/*.cpp)
  if(NOT sources)
    return()
  endif()
  add_executable(test_${layer} ${sources} $<TARGET_OBJECTS:zq_test_support>)
  target_link_libraries(test_${layer} PRIVATE zq_objects GTest::gmock GTest::gtest_main OpenSSL::SSL)
  target_compile_options(test_${layer} PRIVATE -O1)  # compiles in half the time
  include(GoogleTest)
  set(discovery test_${layer} TEST_PREFIX ${layer}/ DISCOVERY_MODE PRE_TEST)
  set(properties TIMEOUT 120 ENVIRONMENT "LC_ALL=C.UTF-8"
    # No test sees the settings of the user's desktop.
    ENVIRONMENT_MODIFICATION "XDG_CONFIG_HOME=set:${PROJECT_BINARY_DIR}/no-settings")
  gtest_discover_tests(${discovery} TEST_FILTER -*OnServer* PROPERTIES ${properties})
  # One that starts servers of its own takes 10 seconds, and minutes where dozens of programs wait for the CPU.
  gtest_discover_tests(${discovery} TEST_FILTER *OnServer* PROPERTIES ${properties} TIMEOUT 600 FIXTURES_REQUIRED server)
endfunction()

function(zq_layer_bench layer)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/bench/${layer}/*.cpp)
  if(NOT sources)
    return()
  endif()
  add_executable(bench_${layer} ${sources} ${PROJECT_SOURCE_DIR}/bench/touched_memory.cpp
    ${ZQ_WITNESSES})
  target_link_libraries(bench_${layer} PRIVATE zq_objects benchmark::benchmark_main)
endfunction()

# Each source in fuzz/ becomes a fuzzer; main.cpp is part of them all. libFuzzer comes with clang, and works with what
# any compiler has built.
function(zq_fuzzers)
  find_program(CLANG clang REQUIRED)
  execute_process(COMMAND ${CLANG} -print-resource-dir
    OUTPUT_VARIABLE resources OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)
  set(fuzzer ${resources}/lib/linux/libclang_rt.fuzzer-${CMAKE_SYSTEM_PROCESSOR}.a)
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/fuzz/*.cpp)
  set(main ${PROJECT_SOURCE_DIR}/fuzz/main.cpp)
  list(REMOVE_ITEM sources ${main})
  add_library(zq_fuzz_support OBJECT ${main} ${ZQ_WITNESSES} ${PROJECT_SOURCE_DIR}/tests/support/server.cpp)
  target_link_libraries(zq_fuzz_support PRIVATE zq_common zq_dependencies GTest::gmock)
  foreach(source IN LISTS sources)
    cmake_path(GET source STEM name)
    add_executable(fuzz_${name} ${source} $<TARGET_OBJECTS:zq_fuzz_support>)
    target_link_libraries(fuzz_${name} PRIVATE zq_objects GTest::gmock ${fuzzer})
    target_link_options(fuzz_${name} PRIVATE -Wl,--wrap=__sanitizer_cov_trace_pc)
  endforeach()
endfunction()
