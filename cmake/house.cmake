# The few words with which a folder says what it is:
#
#   house_library(libaxo LINK xml2 ssl)     lib/libaxo.so
#   house_module(web LINK libtvoapi)        lib/web.so, loaded by name; may use what the process has loaded already
#   house_program(webgated LINK libaxo)     sbin/webgated, whose entry is tvomain()
#
# Each takes all sources of its folder and of the folders below it, except tests/ and folders that are deliverables of
# their own. tests/*_test.cpp become test programs, pages/*.xml go to etc/xml/, and files/ is laid over the installation.
# `NAME AS FILE` in a program gives it another name in sbin/.

set(PANEL_DIR ${CMAKE_BINARY_DIR}/panel)

function(house_add_folders)
  foreach(wing ${ARGN})
    file(GLOB_RECURSE lists CONFIGURE_DEPENDS ${wing}/CMakeLists.txt)
    list(SORT lists)
    foreach(list ${lists})
      cmake_path(GET list PARENT_PATH folder)
      file(RELATIVE_PATH name ${CMAKE_SOURCE_DIR} ${folder})
      add_subdirectory(${folder} ${CMAKE_BINARY_DIR}/obj/${name})  # build/panel is the installation's
    endforeach()
  endforeach()
endfunction()

# All C++ sources that belong to the current folder.
function(house_sources out)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  file(GLOB_RECURSE others CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*/CMakeLists.txt)
  list(FILTER sources EXCLUDE REGEX "^${CMAKE_CURRENT_SOURCE_DIR}/(.*/)?tests/")
  foreach(other ${others})
    cmake_path(GET other PARENT_PATH folder)
    list(FILTER sources EXCLUDE REGEX "^${folder}/")
  endforeach()
  set(${out} ${sources} PARENT_SCOPE)
endfunction()

# Copies a folder's files into the installation, again whenever one changes.
function(house_files target from to)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR}/${from} ${CMAKE_CURRENT_SOURCE_DIR}/${from}/*)
  set(copies)
  foreach(file ${files})
    set(source ${CMAKE_CURRENT_SOURCE_DIR}/${from}/${file})
    set(copy ${PANEL_DIR}/${to}/${file})
    cmake_path(GET copy PARENT_PATH folder)
    add_custom_command(OUTPUT ${copy} DEPENDS ${source}
      COMMAND ${CMAKE_COMMAND} -E make_directory ${folder} COMMAND cp -p ${source} ${copy} COMMAND touch ${copy})
    list(APPEND copies ${copy})
    if(copy MATCHES "/etc/xml/[^/]*[.]xml$")
      set_property(GLOBAL APPEND PROPERTY HOUSE_PAGES ${source})
    elseif(copy MATCHES "/xmlschema/")
      set_property(GLOBAL APPEND PROPERTY HOUSE_SCHEMA ${copy})
    endif()
  endforeach()
  if(copies)
    string(MAKE_C_IDENTIFIER ${from} id)
    add_custom_target(${target}_${id} ALL DEPENDS ${copies})
  endif()
endfunction()

# Every tests/*_test.cpp is a test program of its own: they run side by side, and a crash takes one file down, not all.
function(house_tests target)
  file(GLOB tests CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/tests/*_test.cpp)
  foreach(test ${tests})
    cmake_path(GET test STEM stem)
    set(name ${target}.${stem})
    add_executable(${name} ${test})
    target_link_libraries(${name} PRIVATE ${ARGN} testkit)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests BUILD_RPATH ${PANEL_DIR}/lib)
    add_test(NAME ${name} COMMAND ${name})
  endforeach()
endfunction()

function(house_extras target)
  house_files(${target} pages etc/xml)
  house_files(${target} files .)
endfunction()

function(house_library target)
  cmake_parse_arguments(ARG "" "" "LINK" ${ARGN})
  house_sources(sources)
  add_library(${target} SHARED ${sources})
  target_link_libraries(${target} PUBLIC Threads::Threads ${ARG_LINK})
  set_target_properties(${target} PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY ${PANEL_DIR}/lib BUILD_RPATH "$ORIGIN")
  house_extras(${target})
  house_tests(${target} ${target})
endfunction()

function(house_module target)
  cmake_parse_arguments(ARG "" "" "LINK" ${ARGN})
  house_sources(sources)
  add_library(${target} SHARED ${sources})
  target_link_libraries(${target} PRIVATE ${ARG_LINK})
  set_target_properties(${target} PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY ${PANEL_DIR}/lib BUILD_RPATH "$ORIGIN")
  house_extras(${target})
  house_tests(${target} ${ARG_LINK})
endfunction()

function(house_program target)
  cmake_parse_arguments(ARG "" "AS" "LINK" ${ARGN})
  if(NOT ARG_AS)
    set(ARG_AS ${target})
  endif()
  house_sources(sources)
  add_library(${target} SHARED ${sources})
  target_link_libraries(${target} PRIVATE ${ARG_LINK})
  set_target_properties(${target} PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY ${PANEL_DIR}/lib BUILD_RPATH "$ORIGIN")
  add_dependencies(${target} launcher)
  # The launcher finds the program's library by the name under which it was started.
  add_custom_command(TARGET ${target} POST_BUILD
    COMMAND ${CMAKE_COMMAND} -E make_directory ${PANEL_DIR}/sbin
    COMMAND ln -sfn ../bin/launcher ${PANEL_DIR}/sbin/${ARG_AS}
    COMMAND test ${ARG_AS} = ${target} || ln -sfn ${target}.so ${PANEL_DIR}/lib/${ARG_AS}.so)
  house_extras(${target})
  house_tests(${target} ${ARG_LINK})
endfunction()

# A mistake in a page, or a text that it lacks, fails the build with file and line.
function(house_check_pages)
  get_property(pages GLOBAL PROPERTY HOUSE_PAGES)
  get_property(schema GLOBAL PROPERTY HOUSE_SCHEMA)
  list(JOIN pages "\n" lines)
  file(WRITE ${CMAKE_BINARY_DIR}/pages ${lines})  # the command stays short: the mistakes stand right below it
  add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/pages-checked DEPENDS ${pages} ${schema} xmlinstall launcher
    COMMAND xargs -d "\\n" -a ${CMAKE_BINARY_DIR}/pages ${PANEL_DIR}/sbin/xmlinstall --check
    COMMAND touch ${CMAKE_BINARY_DIR}/pages-checked VERBATIM)
  add_custom_target(check_pages ALL DEPENDS ${CMAKE_BINARY_DIR}/pages-checked)
endfunction()
