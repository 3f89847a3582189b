# What all targets share, and one function for each kind of target.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_C_STANDARD 11)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Release CACHE STRING "" FORCE)
endif()

set(NYXE_SANITIZE "" CACHE STRING "Sanitizers to build with, such as address,undefined or thread")

# x86-64 and arm64 agree bit for bit where the arithmetic is fixed: no contraction of a multiplication and an
# addition unless the source asks for it.
add_compile_options(-Wall -Wextra -Wshadow -Werror -ffp-contract=off)
# Nobody asks for floating-point exceptions or errno. Where compilers keep them, loops with a minimum, a maximum or a
# root get no vector code.
add_compile_options(-fno-trapping-math -fno-math-errno)
# Log lines name source files as seen from src/, also where the compiler's cache has made paths relative.
add_compile_options(-fmacro-prefix-map=${PROJECT_SOURCE_DIR}/src/= -fmacro-prefix-map=../src/=)
if(CMAKE_SYSTEM_PROCESSOR STREQUAL "x86_64")
    add_compile_options(-march=x86-64-v3)
endif()
option(NYXE_FUZZ "Build the fuzz targets to search for new inputs; needs clang" OFF)
if(NYXE_FUZZ)
    add_compile_options(-fsanitize=fuzzer-no-link)
endif()
if(NYXE_SANITIZE)
    # Reports need functions and lines alone: a fifth of the compile time goes into the rest of what a debugger wants.
    add_compile_options(-fsanitize=${NYXE_SANITIZE} -fno-omit-frame-pointer -fno-sanitize-recover=all -g1)
    add_link_options(-fsanitize=${NYXE_SANITIZE})
endif()

# nyxe_module(NAME SOURCES ... LINKS ...): one room of the library, linked only to what it may use.
function(nyxe_module name)
    cmake_parse_arguments(ARG "" "" "SOURCES;LINKS" ${ARGN})
    add_library(nyxe_${name} STATIC ${ARG_SOURCES})
    target_include_directories(nyxe_${name} PUBLIC ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/include)
    target_link_libraries(nyxe_${name} PUBLIC ${ARG_LINKS})
endfunction()

# Adds every folder here that has a CMakeLists.txt.
function(nyxe_add_folders)
    file(GLOB folders LIST_DIRECTORIES true CONFIGURE_DEPENDS *)
    foreach(folder ${folders})
        if(EXISTS ${folder}/CMakeLists.txt)
            add_subdirectory(${folder})
        endif()
    endforeach()
endfunction()

# nyxe_label(TARGET LABEL ...): builds the target with the tests of these labels.
function(nyxe_label target)
    foreach(label ${ARGN})
        if(NOT TARGET tests_${label})
            add_custom_target(tests_${label})
        endif()
        add_dependencies(tests_${label} ${target})
    endforeach()
endfunction()

# nyxe_test(NAME SOURCES ... LINKS ... LABELS ... PARTS n): one test program. The label "threads" runs it under the thread
# sanitizer too, "arithmetic" on arm64; the target tests_LABEL builds all that have it. Long ones run in several parts,
# beside each other.
function(nyxe_test name)
    cmake_parse_arguments(ARG "" "PARTS" "SOURCES;LINKS;LABELS" ${ARGN})
    set(patience 3600) # seconds, for one that hangs: the longest ones take minutes where much else runs
    add_executable(${name} ${ARG_SOURCES})
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
    target_link_libraries(${name} PRIVATE ${ARG_LINKS} GTest::gtest_main)
    nyxe_label(${name} ${ARG_LABELS})
    if(NOT ARG_PARTS)
        add_test(NAME ${name} COMMAND ${name})
        set_tests_properties(${name} PROPERTIES LABELS "${ARG_LABELS}" TIMEOUT ${patience})
        return()
    endif()
    foreach(part RANGE 1 ${ARG_PARTS})
        math(EXPR index "${part} - 1")
        add_test(NAME ${name}_${part} COMMAND ${name})
        set_tests_properties(${name}_${part} PROPERTIES LABELS "${ARG_LABELS}" TIMEOUT ${patience}
                             ENVIRONMENT "GTEST_TOTAL_SHARDS=${ARG_PARTS};GTEST_SHARD_INDEX=${index}")
    endforeach()
endfunction()

# nyxe_uses_gpu(TARGET): puts the GPU kernels, compiled for this machine's device, beside the file that looks for them.
function(nyxe_uses_gpu target)
    if(CMAKE_CROSSCOMPILING)
        return()
    endif()
    add_dependencies(${target} kernels)
    # Made here and not by the build, where several targets of one folder would make it at once.
    file(CREATE_LINK ${CMAKE_BINARY_DIR}/nyxe_kernels.pack ${CMAKE_CURRENT_BINARY_DIR}/nyxe_kernels.pack SYMBOLIC)
endfunction()

# nyxe_packs_network(FILE NAME OPTIONS ...): has netpack turn a network into NAME.net and its weights, for the folder's
# network_data.S to include.
function(nyxe_packs_network file name)
    # netpack runs on the machine that builds. For another one, scripts/build has made it before.
    if(NYXE_TOOLS AND NOT CMAKE_CROSSCOMPILING)
        set(netpack netpack)
    else()
        set(netpack ${PROJECT_SOURCE_DIR}/build/netpack)
    endif()
    set(net ${CMAKE_CURRENT_BINARY_DIR}/${name}.net)
    add_custom_command(
        OUTPUT ${net} ${net}.weights
        COMMAND ${netpack} ${file} ${net} ${ARGN}
        DEPENDS ${file} ${netpack}
        COMMENT "Packing the network ${name}"
        VERBATIM)
    set_property(SOURCE network_data.S APPEND PROPERTY OBJECT_DEPENDS ${net} ${net}.weights)
    set_property(SOURCE network_data.S PROPERTY COMPILE_OPTIONS "-Wa,-I${CMAKE_CURRENT_BINARY_DIR}")
endfunction()
