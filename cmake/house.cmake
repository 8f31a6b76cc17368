# The few words with which a folder says what it is:
#
#   house_library(libaxo LINK xml2 ssl)     lib/libaxo.so
#   house_module(web LINK libtvoapi)        lib/web.so, loaded by name; may use what the process has loaded already
#   house_program(webgated LINK libaxo)     sbin/webgated, whose entry is tvomain()
#
# Each takes all sources of its folder and of the folders below it, except tests/ and folders that are deliverables of
# their own. Each of these folders may have tests/, pages/ and files/: tests/*_test.cpp become test programs, pages/*.xml
# go to etc/xml/, and files/ is laid over the installation. `NAME AS FILE` in a program gives it another name in sbin/.
#
# `ninja` builds the installation alone. A test program is built by its name, and all of them as `test_programs`.

set(PANEL_DIR ${CMAKE_BINARY_DIR}/panel)
add_custom_target(test_programs)
add_custom_target(test_helpers)  # what lies below a tests/ folder with a CMakeLists.txt: the kit, modules for trials

function(house_add_folders)
  foreach(wing ${ARGN})
    file(GLOB_RECURSE lists CONFIGURE_DEPENDS ${wing}/CMakeLists.txt)
    list(SORT lists)
    foreach(list ${lists})
      cmake_path(GET list PARENT_PATH folder)
      file(RELATIVE_PATH name ${CMAKE_SOURCE_DIR} ${folder})
      set(objects ${CMAKE_BINARY_DIR}/obj/${name})  # build/panel is the installation's
      if(NOT name MATCHES "(^|/)tests/")
        add_subdirectory(${folder} ${objects})
        continue()
      endif()
      add_subdirectory(${folder} ${objects} EXCLUDE_FROM_ALL)
      get_directory_property(helpers DIRECTORY ${folder} BUILDSYSTEM_TARGETS)
      list(FILTER helpers EXCLUDE REGEX "_test$")
      if(helpers)
        add_dependencies(test_helpers ${helpers})
      endif()
    endforeach()
  endforeach()
endfunction()

# The files of that pattern, at any depth, that belong to the current folder and to no deliverable below it.
function(house_own out pattern)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR}/${pattern})
  file(GLOB_RECURSE others CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR}/*/CMakeLists.txt)
  foreach(other ${others})
    cmake_path(GET other PARENT_PATH folder)
    list(FILTER files EXCLUDE REGEX "^${folder}/")
  endforeach()
  set(${out} ${files} PARENT_SCOPE)
endfunction()

function(house_sources out)
  house_own(sources *.cpp)
  list(FILTER sources EXCLUDE REGEX "(^|/)tests/")
  list(TRANSFORM sources PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  set(${out} ${sources} PARENT_SCOPE)
endfunction()

# Copies the files of each folder called `from` into the installation, again whenever one changes.
function(house_files target from to)
  house_own(files *)
  list(FILTER files EXCLUDE REGEX "(^|/)tests/")
  list(FILTER files INCLUDE REGEX "(^|/)${from}/")
  set(copies)
  foreach(file ${files})
    string(REGEX MATCH "(^|/)${from}/(.*)" ignored ${file})
    set(source ${CMAKE_CURRENT_SOURCE_DIR}/${file})
    set(copy ${PANEL_DIR}/${to}/${CMAKE_MATCH_2})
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
    add_custom_target(${target}_${from} ALL DEPENDS ${copies})
  endif()
endfunction()

# Every tests/*_test.cpp is a test program of its own: they run side by side, and a crash takes one file down, not all.
function(house_tests target)
  house_own(tests *_test.cpp)
  foreach(test ${tests})
    cmake_path(GET test STEM stem)
    set(name ${target}.${stem})
    add_executable(${name} EXCLUDE_FROM_ALL ${test})
    target_compile_options(${name} PRIVATE -O0)  # a test spends its time in what it tests, and compiles in half
    target_link_libraries(${name} PRIVATE ${ARGN} testkit)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests BUILD_RPATH ${PANEL_DIR}/lib)
    add_dependencies(test_programs ${name})
    add_test(NAME ${name} COMMAND ${name})
  endforeach()
endfunction()

function(house_extras target)
  house_files(${target} pages etc/xml)
  house_files(${target} files .)
endfunction()

# Puts what is built into a folder of the installation. It looks for libraries in `libraries` alone: CMake would add the
# build folder, before the system's own, and whoever can write there one day would have root load his.
function(house_place target kind folder libraries)
  set_target_properties(${target} PROPERTIES PREFIX "" ${kind}_OUTPUT_DIRECTORY ${PANEL_DIR}/${folder}
    INSTALL_RPATH "${libraries}" BUILD_WITH_INSTALL_RPATH ON)
endfunction()

function(house_library target)
  cmake_parse_arguments(ARG "" "" "LINK" ${ARGN})
  house_sources(sources)
  add_library(${target} SHARED ${sources})
  target_link_libraries(${target} PUBLIC Threads::Threads ${ARG_LINK})
  house_place(${target} LIBRARY lib "$ORIGIN")
  house_extras(${target})
  house_tests(${target} ${target})
endfunction()

function(house_module target)
  cmake_parse_arguments(ARG "" "" "LINK" ${ARGN})
  house_sources(sources)
  add_library(${target} SHARED ${sources})
  target_link_libraries(${target} PRIVATE ${ARG_LINK})
  house_place(${target} LIBRARY lib "$ORIGIN")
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
  house_place(${target} LIBRARY lib "$ORIGIN")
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

# So does a value that gets into SQL in another way than for a "?".
function(house_check_sql)
  file(GLOB_RECURSE sources src/*.cpp src/*.h panel/*.cpp panel/*.h platform/*.cpp platform/*.h)
  add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/sql-checked DEPENDS ${sources} cmake/check_sql.sh
    COMMAND ${CMAKE_SOURCE_DIR}/cmake/check_sql.sh
    COMMAND touch ${CMAKE_BINARY_DIR}/sql-checked WORKING_DIRECTORY ${CMAKE_SOURCE_DIR} VERBATIM)
  add_custom_target(check_sql ALL DEPENDS ${CMAKE_BINARY_DIR}/sql-checked)
endfunction()
