# Builds for Android, with its native development kit. There are no packages of LLVM for
# Android, so that is built, too. Sourced by scripts/build.

# Makes `build` cross-compile for Android, in a separate folder.
build_for_android() {
  local kit=${ANDROID_NDK:-${ANDROID_NDK_HOME:-${ANDROID_NDK_ROOT:-}}} toolchain tools
  [ -n "$kit" ] || fail "Android's native development kit (NDK) is needed: set ANDROID_NDK to its folder"
  toolchain=$(realpath -m "$kit/build/cmake/android.toolchain.cmake")
  [ -f "$toolchain" ] || fail "$toolchain is missing: set ANDROID_NDK to the folder of Android's native development kit"
  require_debian
  build build-library # runs on the host, and generates a source file of the library
  tools=$BUILD/lib/Builtins/cl
  BUILD=$(realpath -m "$BUILD-android")
  lock "$BUILD"
  [ ! -f "$BUILD/CMakeCache.txt" ] || grep -qF "=$toolchain" "$BUILD/CMakeCache.txt" ||
    fail "$BUILD was built with another kit: delete it, then try again"

  # The kit's flags may not contain -O2, and would generate full debug information for LLVM.
  # Flags of a build type come later, and override them.
  local for_android=(-DCMAKE_TOOLCHAIN_FILE="$toolchain" -DCMAKE_BUILD_TYPE=Release
    -DANDROID_ABI=arm64-v8a -DANDROID_PLATFORM=android-29 -DANDROID_STL=c++_static)
  CMAKE_OPTIONS=("${for_android[@]}" -DCMAKE_CXX_FLAGS_RELEASE="-O2 -DNDEBUG -gline-tables-only"
    -DKCLC_HOST_TOOLS="$tools" -DKCLC_LLVM="$BUILD/llvm")
  configure "$ROOT" "$BUILD" "${CMAKE_OPTIONS[@]}"
  compile "$BUILD" build.ninja # updates the list of archives that build_llvm reads
  build_llvm "${for_android[@]}" -DCMAKE_CXX_FLAGS_RELEASE="-O2 -DNDEBUG -g0 -fno-emulated-tls"
}

# build_llvm OPTIONS...: builds the archives of LLVM and Clang that the library links.
build_llvm() {
  local llvm=$BUILD/llvm source=$BUILD/llvm-source tablegen=$BUILD/clang-tblgen archives
  unpack_source llvm-toolchain-14 "$source" llvm clang cmake
  # clang-tblgen runs on the host. Unlike llvm-tblgen, it is in no package.
  [ -x "$tablegen" ] || {
    say "Building clang-tblgen, which takes a minute"
    clang++-14 -std=c++14 -fno-exceptions $(llvm-config-14 --cppflags) "$source"/clang/utils/TableGen/*.cpp \
      $(llvm-config-14 --ldflags) -lLLVMTableGen -lLLVM-14 -o "$tablegen" || fail "clang-tblgen can't be built"
  }
  # Installs the headers next to the archives, as in the package.
  configure "$source/llvm" "$llvm" "$@" -DCMAKE_INSTALL_PREFIX="$llvm" -DCMAKE_INSTALL_MESSAGE=NEVER -DCMAKE_OPTIMIZE_DEPENDENCIES=ON \
    -DLLVM_TABLEGEN="$(llvm-config-14 --bindir)/llvm-tblgen" -DCLANG_TABLEGEN="$tablegen" \
    -DLLVM_ENABLE_PROJECTS=clang -DLLVM_TARGETS_TO_BUILD= -DLLVM_ENABLE_RTTI=ON \
    -DLLVM_ENABLE_{WARNINGS,ZLIB,TERMINFO,LIBXML2,LIBEDIT}=OFF -DLLVM_INCLUDE_{TESTS,BENCHMARKS,DOCS,EXAMPLES}=OFF
  mapfile -t archives < <(grep -oE 'lib/lib(LLVM|clang)\w+\.a' "$BUILD/build.ninja" | sort -u)
  [ -e "$BUILD/libkclc.so" ] || say "Building LLVM for Android, which takes some 20 minutes on 8 cores"
  compile "$llvm" "${archives[@]}" install-{llvm,clang}-headers
}
