//===- WordProfile.h - Count one instruction --------------------*- C++ -*-===//

#ifndef KCLC_REPORTS_WORDPROFILE_H
#define KCLC_REPORTS_WORDPROFILE_H

#include "Formats/InstructionWord.h"
#include "Reports/InstrProfiler.h"

namespace MultiRun {

/// Adds one instruction word to the statistics.
class WordProfile {
public:
  WordProfile(uint64_t Word, StaticOBJStats &Stats, KGPUProfilerStatus *Status)
      : Word(Word), Stats(Stats), Status(Status),
        Class(KGPUInstrClass(CInstrIsa::Class.get(Word))),
        Operations(getNumOperations()) {}

  void run();

private:
  uint64_t get(BitField F) const { return F.get(Word); }
  unsigned getNumOperations() const;

  StaticOBJStats::Region &region() {
    return Status && Status->InPreamble ? Stats.Preamble : Stats.Main;
  }
  /// Whether the instruction is known to be outside of the preamble. Some
  /// statistics need that.
  bool isInKnownMainBody() const { return Status && !Status->InPreamble; }
  bool isLocked() const { return Status && Status->Locked.Instructions; }

  void add(Stat S, unsigned N = 1) { region()[S].Instructions += N; }
  void addOperations(Stat S, unsigned N) { region()[S].Operations += N; }
  void count(Stat S) {
    add(S);
    addOperations(S, Operations);
  }
  /// Returns the index of this instruction in the main body.
  uint32_t getPosition() const {
    return Stats.Main[Stat::AllInstructions].Instructions - 1;
  }

  // Texture and memory instructions are in separate files.
  void profileFlow();
  void profileBoundary(unsigned Opcode);
  void profileMove();
  void profileALUTwoSource();
  bool isHalfALU3() const;
  void profileALUThreeSource();
  bool hasBankConflict(bool IsHalf) const;
  void countPostNOPs(BitField High);
  void profileTexInstruction();
  void countSampleModifiers(unsigned Opcode, bool IsDynamic);
  void profileLDSTInstruction();
  void profileSyncInstruction();
  void countSyncFlags();
  void updateLock();

  const uint64_t Word;
  StaticOBJStats &Stats;
  KGPUProfilerStatus *const Status;
  const KGPUInstrClass Class;
  const unsigned Operations;
};

} // namespace MultiRun

#endif // KCLC_REPORTS_WORDPROFILE_H
