# How every line of the house is compiled.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE RelWithDebInfo)
endif()
# Line numbers are enough to read a customer's stack trace, and keep objects and links small.
set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O2 -g1")

set(SANITIZE "" CACHE STRING "Sanitizers to build with: address,undefined or thread")

# Messages and logs name a source by its place in the house, wherever the checkout lies.
add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers -ffile-prefix-map=${CMAKE_SOURCE_DIR}/=)
if(SANITIZE)
  add_compile_options(-fsanitize=${SANITIZE} -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${SANITIZE})
  add_compile_definitions(HOUSE_SANITIZED=1)
  if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    # gcc's flow analysis reports false finds in instrumented code.
    add_compile_options(-Wno-maybe-uninitialized -Wno-error=tsan)
  endif()
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # Checkouts share what one of them has compiled: the compiler sees the sources by their way from the build folder.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
  add_compile_options(-ffile-prefix-map=../=)
endif()
find_program(MOLD mold)
if(MOLD AND NOT SANITIZE)
  add_link_options(-fuse-ld=mold)
endif()

find_package(Threads REQUIRED)
include_directories(${CMAKE_SOURCE_DIR}/src ${CMAKE_SOURCE_DIR}/panel ${CMAKE_SOURCE_DIR}/platform)
