//===- KGPUMachineFunctionInfo.cpp - Per-function state -------------------===//

#include "CodeGen/Target/KGPUMachineFunctionInfo.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/MIRParser/MIParser.h"

using namespace llvm;

//===----------------------------------------------------------------------===//
// MIR files
//===----------------------------------------------------------------------===//

LLVM_YAML_IS_SEQUENCE_VECTOR(yaml::KGPURegisterHint)

template <> struct yaml::MappingTraits<yaml::KGPURegisterHint> {
  static void mapping(IO &YamlIO, KGPURegisterHint &Hint) {
    YamlIO.mapRequired("register", Hint.Register);
    YamlIO.mapRequired("kind", Hint.Kind);
    YamlIO.mapRequired("values", Hint.Values);
  }
  static const bool flow = true;
};

void yaml::KGPUMachineFunctionInfo::mappingImpl(IO &YamlIO) {
  YamlIO.mapOptional("fixedArgumentAreaSize", FixedArgumentAreaSize, 0u);
  YamlIO.mapOptional("registerHints", RegisterHints,
                     std::vector<KGPURegisterHint>());
}

static constexpr StringRef KindPrefix = "KGPURI::";

yaml::KGPUMachineFunctionInfo::KGPUMachineFunctionInfo(
    const llvm::MachineFunction &MF) {
  if (auto *Info = MF.getInfo<llvm::KGPUMachineFunctionInfo>())
    FixedArgumentAreaSize = Info->FixedArgumentAreaSize;
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  const TargetRegisterInfo *TRI = MRI.getTargetRegisterInfo();
  for (unsigned I = 0; I < MRI.getNumVirtRegs(); ++I) {
    Register Reg = Register::index2VirtReg(I);
    auto &[Kind, Values] = MRI.getRegAllocationHints(Reg);
    if (Kind == KGPURI::RegNone)
      continue;
    KGPURegisterHint Hint;
    Hint.Register.Value = ("%" + Twine(I)).str();
    Hint.Kind.Value = KGPURI::getKindName(Kind).drop_front(KindPrefix.size());
    for (unsigned J = 0; J < Values.size(); ++J) {
      raw_string_ostream OS(Hint.Values.emplace_back().Value);
      if (J == 0 && KGPURI::isGroup(MRI, Reg))
        OS << format_hex(Values[J].id(), 5);
      else
        OS << printReg(Values[J], TRI);
    }
    RegisterHints.push_back(std::move(Hint));
  }
}

namespace {
class HintParser {
public:
  HintParser(PerFunctionMIParsingState &PFS, SMDiagnostic &Error,
             SMRange &SourceRange)
      : PFS(PFS), Error(Error), SourceRange(SourceRange) {}

  bool apply(const yaml::KGPURegisterHint &Hint) {
    Register Reg, Value;
    unsigned Kind = 1;
    const std::string KindName = (KindPrefix + Hint.Kind.Value).str();
    while (KGPURI::getKindName(Kind) != KindName)
      if (++Kind > KGPURI::RegFixed)
        return fail(Hint.Kind, "unknown kind of hint");
    if (parse(Hint.Register, Reg))
      return true;
    MachineRegisterInfo &MRI = PFS.MF.getRegInfo();
    for (const yaml::StringValue &Text : Hint.Values) {
      if (parse(Text, Value))
        return true;
      if (&Text == &Hint.Values.front())
        MRI.setRegAllocationHint(Reg, Kind, Value);
      else
        MRI.addRegAllocationHint(Reg, Value);
    }
    return false;
  }

private:
  // The MIR parser computes line and column from the source range.
  bool fail(const yaml::StringValue &Text, StringRef Message) {
    SourceRange = Text.SourceRange;
    Error = SMDiagnostic(*PFS.SM, SMLoc(), "", /*Line=*/1, /*Col=*/0,
                         SourceMgr::DK_Error, Message, Text.Value, {});
    return true;
  }

  // Parses "%3", "$r0_1" or a packed vector hint.
  bool parse(const yaml::StringValue &Text, Register &Reg) {
    StringRef Name = Text.Value;
    unsigned Number;
    if (Name.consume_front("$")) {
      if (PFS.Target.getRegisterByName(Name, Reg))
        return fail(Text, "unknown register name");
    } else if (bool IsVirtual = Name.consume_front("%");
               Name.getAsInteger(0, Number)) {
      return fail(Text, "expected a register or a number");
    } else {
      Reg = IsVirtual ? PFS.getVRegInfo(Number).VReg : Register(Number);
    }
    return false;
  }

  PerFunctionMIParsingState &PFS;
  SMDiagnostic &Error;
  SMRange &SourceRange;
};
} // namespace

bool yaml::KGPUMachineFunctionInfo::apply(PerFunctionMIParsingState &PFS,
                                          SMDiagnostic &Error,
                                          SMRange &SourceRange) const {
  PFS.MF.getInfo<llvm::KGPUMachineFunctionInfo>()->FixedArgumentAreaSize =
      FixedArgumentAreaSize;
  HintParser Parser(PFS, Error, SourceRange);
  return any_of(RegisterHints, [&](const KGPURegisterHint &Hint) {
    return Parser.apply(Hint);
  });
}
