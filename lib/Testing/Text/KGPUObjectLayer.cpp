//===- KGPUObjectLayer.cpp - Write ELF objects without code ---------------===//

#include "Testing/Text/KGPUObjectLayer.h"
#include "llvm/BinaryFormat/ELF.h"
#include "llvm/MC/MCAsmBackend.h"
#include "llvm/MC/MCCodeEmitter.h"
#include "llvm/MC/MCELFObjectWriter.h"
#include "llvm/MC/MCFixupKindInfo.h"
#include "llvm/MC/MCInst.h"
#include "llvm/MC/MCObjectWriter.h"
#include "llvm/MC/MCValue.h"
#include "llvm/MC/TargetRegistry.h"

using namespace llvm;

namespace {
class KGPUMCCodeEmitter : public MCCodeEmitter {
public:
  void encodeInstruction(const MCInst &, raw_ostream &OS,
                         SmallVectorImpl<MCFixup> &,
                         const MCSubtargetInfo &) const override {
    OS.write_zeros(sizeof(uint64_t));
  }
};

class KGPUELFObjectWriter : public MCELFObjectTargetWriter {
public:
  explicit KGPUELFObjectWriter(uint8_t OSABI)
      : MCELFObjectTargetWriter(/*Is64Bit=*/false, OSABI, Machine,
                                /*HasRelocationAddend=*/false) {}

protected:
  static constexpr uint16_t Machine = 201;

  unsigned getRelocType(MCContext &, const MCValue &, const MCFixup &,
                        bool) const override {
    return 0;
  }
};

class ELFKGPUAsmBackend : public MCAsmBackend {
public:
  explicit ELFKGPUAsmBackend(uint8_t OSABI)
      : MCAsmBackend(support::little), OSABI(OSABI) {}

  std::unique_ptr<MCObjectTargetWriter>
  createObjectTargetWriter() const override {
    return std::make_unique<KGPUELFObjectWriter>(OSABI);
  }

  // There are no target-specific fixups.
  unsigned getNumFixupKinds() const override { return 0; }
  void applyFixup(const MCAssembler &, const MCFixup &Fixup, const MCValue &,
                  MutableArrayRef<char> Data, uint64_t Value, bool,
                  const MCSubtargetInfo *) const override {
    const unsigned Size = getFixupKindInfo(Fixup.getKind()).TargetSize / 8;
    for (unsigned Byte = 0; Byte != Size; ++Byte)
      Data[Fixup.getOffset() + Byte] |= Value >> 8 * Byte;
  }

  bool fixupNeedsRelaxation(const MCFixup &, uint64_t,
                            const MCRelaxableFragment *,
                            const MCAsmLayout &) const override {
    return false;
  }
  /// A word of zeros is a NOP.
  bool writeNopData(raw_ostream &OS, uint64_t Count,
                    const MCSubtargetInfo *) const override {
    OS.write_zeros(Count);
    return true;
  }

private:
  uint8_t OSABI;
};
} // namespace

static MCAsmBackend *createAsmBackend(const Target &,
                                      const MCSubtargetInfo &STI,
                                      const MCRegisterInfo &,
                                      const MCTargetOptions &) {
  const Triple &TT = STI.getTargetTriple();
  uint8_t OSABI = ELF::ELFOSABI_NONE;
  if (TT.isOSFreeBSD())
    OSABI = ELF::ELFOSABI_FREEBSD;
  else if (TT.isOSLinux())
    OSABI = ELF::ELFOSABI_LINUX;
  return new ELFKGPUAsmBackend(OSABI);
}

void LLVMInitializePavixObjectLayer() {
  for (const Target &Registered : TargetRegistry::targets()) {
    if (StringRef(Registered.getBackendName()) != "KGPU")
      continue;
    auto &T = const_cast<Target &>(Registered);
    TargetRegistry::RegisterMCCodeEmitter(
        T,
        [](const MCInstrInfo &, const MCRegisterInfo &,
           MCContext &) -> MCCodeEmitter * { return new KGPUMCCodeEmitter; });
    TargetRegistry::RegisterMCAsmBackend(T, createAsmBackend);
  }
}
