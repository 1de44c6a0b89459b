# How every room of the house is built: the language, the warnings, and one library for each folder.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_AUTOMOC ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)

# All checkouts share one compiler cache: no path of this one gets into what it keeps. Debuggers find the sources when
# they are started in the project's folder.
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_C_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} ${CCACHE})
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_C_COMPILER_LAUNCHER})
    foreach(language C CXX)
        string(APPEND CMAKE_${language}_FLAGS " \"-ffile-prefix-map=${CMAKE_SOURCE_DIR}=.\"")
    endforeach()
endif()

option(MORVANE_SANITIZE "Build with the address and undefined-behaviour sanitizers" OFF)
add_library(house_rules INTERFACE)
# When it optimises, GCC 12 takes "text" + std::string for an overlap, and a moved std::variant for uninitialised.
target_compile_options(house_rules INTERFACE
    -Wall -Wextra -Werror "$<$<CONFIG:Release>:-Wno-restrict;-Wno-maybe-uninitialized>")
target_compile_definitions(house_rules INTERFACE QT_NO_KEYWORDS QT_NO_CAST_TO_ASCII)
target_include_directories(house_rules INTERFACE ${CMAKE_SOURCE_DIR})
if(MORVANE_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-sanitize=vptr -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
    # The sanitizers read their options from the executable, never from a library.
    set(is_executable $<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>)
    target_sources(house_rules INTERFACE $<${is_executable}:${CMAKE_SOURCE_DIR}/cmake/SanitizerOptions.cpp>)
endif()
if(BUILD_SHARED_LIBS)
    # A call along an arrow that the architecture doesn't have must not link.
    add_link_options(-Wl,-z,defs)
endif()

# add_room(NAME links...): the library of the current folder, from every .cpp that lies directly in it, but for a
# program's main.cpp. What it links, it passes on: the links say what the folder may include.
function(add_room name)
    file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h)
    list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
    add_library(${name} ${sources})
    target_link_libraries(${name} PUBLIC house_rules ${ARGN})
endfunction()

# add_room_tests(NAME links...): the tests of one folder, from every .cpp beside the caller.
function(add_room_tests name)
    file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h)
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE test_main ${ARGN})
    gtest_discover_tests(${name} TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST
                         DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 120)
endfunction()
