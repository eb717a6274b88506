# Builds for Android, with its native development kit and an LLVM of our own: there are
# no packages of LLVM for Android. Sourced by scripts/build.

# Lets build work for Android, in a folder of its own.
build_for_android() {
  local kit=${ANDROID_NDK:-${ANDROID_NDK_HOME:-${ANDROID_NDK_ROOT:-}}} toolchain tools
  [ -n "$kit" ] || fail "Android's native development kit (NDK) is needed: set ANDROID_NDK to its folder"
  toolchain=$(realpath -m "$kit/build/cmake/android.toolchain.cmake")
  [ -f "$toolchain" ] || fail "$toolchain is missing: set ANDROID_NDK to the folder of Android's native development kit"
  require_debian
  build build-library # runs here, and makes a table for the library
  tools=$BUILD/lib/Builtins/cl
  BUILD=$(realpath -m "$BUILD-android")
  lock "$BUILD"
  [ ! -f "$BUILD/CMakeCache.txt" ] || grep -qF "=$toolchain" "$BUILD/CMakeCache.txt" ||
    fail "$BUILD was built with another kit: delete it, then try again"

  # Flags of a build type come after the kit's own, which may lack -O2 and describe all
  # of LLVM for debuggers.
  local for_android=(-DCMAKE_TOOLCHAIN_FILE="$toolchain" -DCMAKE_BUILD_TYPE=Release
    -DANDROID_ABI=arm64-v8a -DANDROID_PLATFORM=android-29 -DANDROID_STL=c++_static)
  CMAKE_OPTIONS=("${for_android[@]}" -DCMAKE_CXX_FLAGS_RELEASE="-O2 -DNDEBUG -gline-tables-only"
    -DKCLC_HOST_TOOLS="$tools" -DKCLC_LLVM="$BUILD/llvm")
  configure "$ROOT" "$BUILD" "${CMAKE_OPTIONS[@]}"
  compile "$BUILD" build.ninja # tells build_llvm what to build, also after a change
  build_llvm "${for_android[@]}" -DCMAKE_CXX_FLAGS_RELEASE="-O2 -DNDEBUG -g0 -fno-emulated-tls"
}

# build_llvm OPTIONS...: builds those archives of LLVM and Clang that the library links.
build_llvm() {
  local llvm=$BUILD/llvm source=$BUILD/llvm-source tablegen=$BUILD/clang-tblgen archives
  unpack_source llvm-toolchain-14 "$source" llvm clang cmake
  # Writes Clang's tables, on this machine. It is the only such program that no package has.
  [ -x "$tablegen" ] || {
    say "Building clang-tblgen, which takes a minute"
    clang++-14 -std=c++14 -fno-exceptions $(llvm-config-14 --cppflags) "$source"/clang/utils/TableGen/*.cpp \
      $(llvm-config-14 --ldflags) -lLLVMTableGen -lLLVM-14 -o "$tablegen" || fail "clang-tblgen can't be built"
  }
  # Headers are installed beside the archives, as in the package.
  configure "$source/llvm" "$llvm" "$@" -DCMAKE_INSTALL_PREFIX="$llvm" -DCMAKE_INSTALL_MESSAGE=NEVER -DCMAKE_OPTIMIZE_DEPENDENCIES=ON \
    -DLLVM_TABLEGEN="$(llvm-config-14 --bindir)/llvm-tblgen" -DCLANG_TABLEGEN="$tablegen" \
    -DLLVM_ENABLE_PROJECTS=clang -DLLVM_TARGETS_TO_BUILD= -DLLVM_ENABLE_RTTI=ON \
    -DLLVM_ENABLE_{WARNINGS,ZLIB,TERMINFO,LIBXML2,LIBEDIT}=OFF -DLLVM_INCLUDE_{TESTS,BENCHMARKS,DOCS,EXAMPLES}=OFF
  mapfile -t archives < <(grep -oE 'lib/lib(LLVM|clang)\w+\.a' "$BUILD/build.ninja" | sort -u)
  [ -e "$BUILD/libkclc.so" ] || say "Building LLVM for Android, which takes some 20 minutes on 8 cores; details are in $llvm/build.log"
  compile "$llvm" "${archives[@]}" install-{llvm,clang}-headers
}
