//===- NoTerminal.cpp - The library without descriptions of terminals -----===//
//
// LLVM asks whether a terminal has colours, which no message here needs.
// Defining the functions leaves out a library that each process would have to
// load.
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
