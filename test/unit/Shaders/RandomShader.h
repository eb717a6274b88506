//===- RandomShader.h - Random shaders and their results --------*- C++ -*-===//
//
// A shader initialises 32-bit variables from its inputs and from constants,
// computes with them in branches and loops, and writes outputs, some of them
// several times. Its IR and its expected results are generated from the same
// statements.
//
// Some statements call functions that aren't inlined, load from a constant
// table at a computed index, or read texture 0 by one of the intrinsics for
// that.
//
// The work-items of compute shaders compute their inputs from their ID, and
// their outputs are rows of a buffer.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TEST_UNIT_SHADERS_RANDOMSHADER_H
#define KCLC_TEST_UNIT_SHADERS_RANDOMSHADER_H

#include <cstdint>
#include <functional>
#include <random>
#include <string>
#include <vector>

/// An input or output. Each has a separate location.
struct Interface {
  std::string Name;
  unsigned NumComponents;
  bool IsFloat;
};

struct Statement {
  enum Kind {
    Binary,     ///< Variables[To] = A op B
    Constant,   ///< Variables[To] = Number
    Input,      ///< Variables[To] = component Number of all inputs
    AnyInput,   ///< Variables[To] = input Number, component A modulo its number
    ArrayRead,  ///< Variables[To] = Array[A modulo its size]
    ArrayWrite, ///< Array[A modulo its size] = B
    TableRead,  ///< Variables[To] = Table[A modulo its size]
    Texel,      ///< Variables[To] = texel A, B, both modulo the size; how and
                ///< which component by Number
    Call,       ///< Variables[To] = function Number of A and B
    BufferWord, ///< Variables[To] = word Number
    BufferRow,  ///< Variables[To] = word of the row in A, component Number
    If,         ///< by a bit of A: Body or Else
    Loop,       ///< Body runs 1 to 4 times, by the low bits of A
    Output,     ///< component Number of all outputs = A
    AnyOutput,  ///< output Number, component A modulo its number = B
    Discard,    ///< where some bits of A are clear
  };
  Kind What = Binary;
  unsigned To = 0, A = 0, B = 0, Operation = 0;
  uint32_t Number = 0;
  std::vector<Statement> Body, Else;
};

class RandomShader {
public:
  static constexpr unsigned NumRows = 16; ///< Of constant buffer 0.
  static constexpr unsigned ArraySize = 8;
  static constexpr unsigned TableSize = 32;
  /// Width and height of texture 0, in texels of four bytes.
  static constexpr unsigned Side = 8;
  static uint8_t getTexel(unsigned X, unsigned Y, unsigned Component) {
    return 37 * X + 101 * Y + 59 * Component + X * Y;
  }

  enum Stage { Vertex, Pixel, Compute };

  RandomShader(unsigned Seed, Stage Which);

  std::string getText() const;

  /// The values of a vertex, a pixel or a work-item, at index 4 * location +
  /// component.
  struct Lane {
    std::vector<uint32_t> Inputs, Outputs;
    bool IsDiscarded = false;
  };
  void run(Lane &L, const std::vector<uint32_t> &Buffer) const;

  const unsigned Seed;
  const Stage Which;
  const bool IsPixel, IsCompute;
  const bool HasArray;
  const bool IsPreloaded;  ///< The constant buffer may be in registers.
  const unsigned Language; ///< Determines registers and wave sizes.
  std::vector<Interface> Inputs, Outputs;
  std::vector<uint32_t> Table;
  /// Each has separate variables. The first two are its parameters, and the
  /// first one is its result.
  std::vector<std::vector<Statement>> Functions;
  static constexpr unsigned NumVariablesOfFunction = 5;

private:
  /// Writes all components, or a random half of them.
  void writeOutputs(bool All);
  std::vector<Statement> makeBlock(unsigned Depth);
  Statement makeStatement(unsigned Depth);
  unsigned pick(unsigned Count) { return Random() % Count; }
  void makeFunctions();
  /// Returns the index of a random component of \p List.
  uint32_t pickSlot(const std::vector<Interface> &List);

  std::mt19937 Random;
  unsigned NumVariables;
  bool IsInFunction = false;
  std::vector<Statement> Program;
};

#endif // KCLC_TEST_UNIT_SHADERS_RANDOMSHADER_H
