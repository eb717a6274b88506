# Every folder under lib/ is one static library, kclc<Folder>, made of all the
# .cpp files in it and in those of its folders that it names. Unit tests and the
# shared library link those.

add_compile_options(-Wall -Wextra -Wno-unused-parameter -Werror=return-type
                    -fno-exceptions -Xclang -fno-pch-timestamp)
# Registers and times are weighed in fractions. Where a machine computes a * b + c
# at once, the last bit can differ, and with it the program.
add_compile_options(-ffp-contract=off)
if(ANDROID)
  # Emulated variables of threads are allocated by `calloc`, which reads one.
  add_compile_options(-fno-emulated-tls)
endif()
add_link_options(-fuse-ld=lld)
include_directories(${PROJECT_SOURCE_DIR}/lib ${PROJECT_SOURCE_DIR}/include
                    ${PROJECT_BINARY_DIR}/tables)

# kclc_component(NAME [CLANG] [ON_REQUEST] [FOLDERS with more files]
#                [DEPENDS generated tables, components that come ON_REQUEST])
# A component links all those made before it, but for what comes ON_REQUEST:
# that takes programs of its own to build, which nobody else should wait for.
# CLANG gives the folder the precompiled header with Clang's own headers.
function(kclc_component NAME)
  cmake_parse_arguments(A "CLANG;ON_REQUEST" "" "FOLDERS;DEPENDS" ${ARGN})
  list(TRANSFORM A_FOLDERS APPEND /*.cpp)
  file(GLOB SOURCES CONFIGURE_DEPENDS *.cpp ${A_FOLDERS})
  add_library(kclc${NAME} STATIC ${SOURCES})
  # The one before it brings the others.
  get_property(BEFORE GLOBAL PROPERTY KCLC_LAST_COMPONENT)
  target_link_libraries(kclc${NAME} PUBLIC llvm_headers ${BEFORE})
  if(NOT A_ON_REQUEST)
    set_property(GLOBAL PROPERTY KCLC_LAST_COMPONENT kclc${NAME})
  endif()
  if(A_CLANG)
    target_precompile_headers(kclc${NAME} REUSE_FROM kclcClangHeaders)
  else()
    target_precompile_headers(kclc${NAME} REUSE_FROM kclcLLVMHeaders)
  endif()
  foreach(D ${A_DEPENDS})
    get_target_property(TYPE ${D} TYPE)
    if(TYPE STREQUAL "UTILITY")
      add_dependencies(kclc${NAME} ${D})
    else()
      target_link_libraries(kclc${NAME} PUBLIC ${D})
    endif()
  endforeach()
endfunction()

# kclc_table(TARGET OUTPUT GENERATOR INPUTS...): runs a script of
# tables/generators on catalogues of tables/ as `GENERATOR INPUTS... OUTPUT`; the
# result is included by its name.
# Output that stays the same keeps its time, so that nothing is built again.
# The scripts import the *rows.py beside them.
file(GLOB ROW_READERS CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tables/generators/*rows.py)
function(kclc_table TARGET OUTPUT GENERATOR)
  set(OUT ${PROJECT_BINARY_DIR}/tables/${OUTPUT})
  list(TRANSFORM ARGN PREPEND ${PROJECT_SOURCE_DIR}/tables/)
  set(SCRIPT ${PROJECT_SOURCE_DIR}/tables/generators/${GENERATOR})
  add_custom_command(OUTPUT ${OUT}
    COMMAND ${Python3_EXECUTABLE} -B ${SCRIPT} ${ARGN} ${OUT}.new
    COMMAND ${CMAKE_COMMAND} -E copy_if_different ${OUT}.new ${OUT}
    DEPENDS ${SCRIPT} ${ROW_READERS} ${ARGN} VERBATIM)
  add_custom_target(${TARGET} DEPENDS ${OUT})
endfunction()
