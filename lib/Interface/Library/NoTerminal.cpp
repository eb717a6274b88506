//===- NoTerminal.cpp - Link without libtinfo -----------------------------===//
//
// LLVM queries whether a terminal has colours, which no message here needs.
// These definitions save each process from loading the library with that
// function.
//
//===----------------------------------------------------------------------===//

struct term;

extern "C" {
int setupterm(char *Name, int File, int *Error) {
  *Error = 0;
  return -1;
}
term *set_curterm(term *) { return nullptr; }
int del_curterm(term *) { return 0; }
int tigetnum(char *) { return -1; }
}
