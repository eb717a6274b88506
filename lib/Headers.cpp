// An empty source file, to which CMake attaches each shared precompiled header.
