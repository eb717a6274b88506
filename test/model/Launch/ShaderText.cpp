//===- ShaderText.cpp - Assembly text of shaders --------------------------===//

#include "ShaderText.h"
#include "Assembly/Assembler.h"
#include "Assembly/Check/Operations.h"
#include "Chip/TargetFeatures.h"
#include "Disassembler/Disassembler.h"
#include "Formats/HardwareOpcodes.h"
#include "Formats/InstructionWord.h"
#include "Formats/ObjectSections.h"
#include "Formats/ProgramObject.h"
#include "Shader.h"
#include "llvm/ADT/StringSet.h"
#include "llvm/Support/Base64.h"
#include "llvm/Support/raw_ostream.h"
#include <cstddef>
#include <set>

using namespace llvm;
using namespace llvm::KGPU::Asm;

static bool readObject(StringRef Bytes, KGPUProgramObject &Object) {
  const ArrayRef<uint8_t> Stored = arrayRefFromStringRef(Bytes);
  const auto *Header = recordAt<KGPUObjHeader>(Stored, 0);
  if (!Header || Header->Magic != KGPUObj::Magic)
    return false;
  Object.Header = *Header;
  for (unsigned N = 0; N != SECT_COUNT; ++N) {
    const auto Type = KGPU_SECT_TYPE(N);
    const Optional<ObjectSection> Section = findSection(Stored, Type);
    if (!Section)
      return false;
    Object[Type] = {toStringRef(Section->Bytes).str(), Section->Count,
                    Section->EntrySize};
  }
  return true;
}

static std::string writeObject(KGPUProgramObject &Object) {
  unsigned Size = 0;
  const std::unique_ptr<char[]> Bytes(Object.write(Size));
  return {Bytes.get(), Size};
}

//===----------------------------------------------------------------------===//
// To a program object
//===----------------------------------------------------------------------===//

namespace {
/// The word of a program object that a declaration sets.
struct DeclaredWord {
  StringLiteral Declaration;
  KGPU_SECT_TYPE Section;
  size_t Offset;
};

class ObjectWriter {
public:
  explicit ObjectWriter(const ShaderObject &Shader)
      : Shader(Shader), Records(Shader.Records) {}

  /// Returns an error message, or an empty string.
  std::string write(std::string &Result);

private:
  void beginObject();
  void setHeader();
  void setCode();
  void setWord(KGPU_SECT_TYPE Section, size_t Offset, uint32_t Value);
  void setDeclaredWords();
  void setTables();
  template <class T>
  void setTable(KGPU_SECT_TYPE Section, const std::vector<T> &Entries);
  std::string findUnknownDeclaration() const;
  std::string findUndefinedLabel() const;

  const ShaderObject &Shader;
  const ShaderRecords &Records;
  KGPUProgramObject Object;
};
} // namespace

static constexpr DeclaredWord DeclaredWords[] = {
#define WORD(DECLARATION, SECTION, RECORD, FIELD)                              \
  { "DCL_" DECLARATION, SECTION, offsetof(RECORD, FIELD) }
    WORD("METADATA_FLAGS", SECT_METADATA, KGPUShaderMetaData, Flags),
    WORD("STACK_MEM_SIZE", SECT_METADATA, KGPUShaderMetaData, StackSize),
    WORD("NUM_BARY_COORDS", SECT_METADATA, KGPUShaderMetaData, UsesBary),
    WORD("CONST_REG_COUNT", SECT_METADATA, KGPUShaderMetaData, ConstRegs),
    WORD("CONSTANTRAMMODE", SECT_METADATA, KGPUShaderMetaData, ConstRamMode),
    WORD("PROGRAM_START", SECT_METADATA, KGPUShaderMetaData, EntryPC),
    WORD("NUM_FULL_SCALAR_REGS", SECT_METADATA, KGPUShaderMetaData, FullComps),
    WORD("NUM_HALF_SCALAR_REGS", SECT_METADATA, KGPUShaderMetaData, HalfComps),
    WORD("RESUMECOUNTERLIMIT", SECT_FLOW_CONTROL, KGPUFlowControlMetaData,
         StackDepth),
    WORD("PS_TEX_FLAGS", SECT_INITIAL_TEXTURE_INFO, KGPUInitialTextureInfo,
         Flags),
    WORD("DXMETADATAFLAGS", SECT_DX_METADATA, KGPUDXMetaData, Flags),
    WORD("UGPR_FLAGS", SECT_COMPUTE_UGPR, KGPUComputeUGPRMetaData, Flags),
    WORD("UGPR_WGID", SECT_COMPUTE_UGPR, KGPUComputeUGPRMetaData,
         DividedGroupIdReg),
    WORD("UGPR_WGSIZE", SECT_COMPUTE_UGPR, KGPUComputeUGPRMetaData,
         LocalSizeReg),
    WORD("UGPR_WGOFFSET", SECT_COMPUTE_UGPR, KGPUComputeUGPRMetaData,
         LocalOffsetReg),
    WORD("CS_THREADGROUPLOCALX", SECT_CS_METADATA, KGPUCSMetaData,
         WorkGroupSize[0]),
    WORD("CS_THREADGROUPLOCALY", SECT_CS_METADATA, KGPUCSMetaData,
         WorkGroupSize[1]),
    WORD("CS_THREADGROUPLOCALZ", SECT_CS_METADATA, KGPUCSMetaData,
         WorkGroupSize[2]),
    WORD("CS_THREADGROUPOFFSETREG", SECT_CS_METADATA, KGPUCSMetaData,
         GroupOffsetReg),
    WORD("CS_THREADGROUPIDREG", SECT_CS_METADATA, KGPUCSMetaData, GroupIdReg),
    WORD("CS_THREADLOCALIDREG", SECT_CS_METADATA, KGPUCSMetaData, LocalIdReg),
    WORD("CS_THREADLOCALSIZEREG", SECT_CS_METADATA, KGPUCSMetaData,
         LocalSizeReg),
    WORD("CS_LOCALMEMORYUSEDBYTES", SECT_CS_METADATA, KGPUCSMetaData,
         LocalMemSize),
    WORD("CS_GPR_LOCALLINEARID", SECT_CS_METADATA, KGPUCSMetaData,
         LocalLinearIdReg),
    WORD("CS_OFFSETYIELD", SECT_CS_METADATA, KGPUCSMetaData, YieldRestorePC),
#undef WORD
};

/// The value of the keyword CS.
constexpr unsigned ComputeMode = 7;

/// Returns a declaration that isn't supported here. Most declarations of shader
/// stages are only for their drivers.
std::string ObjectWriter::findUnknownDeclaration() const {
  StringSet<> Known = {"DCL_SM", "DCL_CHIP_ID", "DCL_ATTRIBUTES_ADDR",
                       "DCL_ATTRIBUTES_UAV"};
  for (const DeclaredWord &Word : DeclaredWords)
    Known.insert(Word.Declaration);
  for (const auto &Number : Records.Numbers)
    if (!Known.count(Number.first()))
      return Number.first().str();
  if (!Records.Textures.empty() || !Records.WritableBuffers.empty())
    return "DCL_RESOURCE";
  return Records.BufferAddresses.empty() ? "" : "DCL_DX_UAV";
}

/// Returns an undefined label of a declaration. The assembler checks the labels
/// of branches and of the program's start.
std::string ObjectWriter::findUndefinedLabel() const {
  for (const auto &Number : Records.Numbers) {
    const StringRef Label = Number.second.Label;
    if (!Label.empty() && !Shader.Labels.count(Label))
      return Label.str();
  }
  return "";
}

/// Whether the current chip executes the encoding of \p Generation.
static bool isForThisChip(unsigned Generation) {
  const KGPUTargetFeatures &Chip = getTargetFeatures();
  const bool IsMk6 = Chip.getFlag(KF_HAS_MK6_ENCODING);
  if (Generation == Mk5)
    return Chip.getFlag(KF_HAS_MK5_ENCODING) && !IsMk6;
  return Generation == Mk6 ? IsMk6 : Chip.getFlag(KF_HAS_MK4_ENCODING);
}

void ObjectWriter::beginObject() {
  KGPUObjHeader &Header = Object.Header;
  Header.FormatVersion = KGPUObj::OBJ_FORMAT_VER;
  Header.Magic = KGPUObj::Magic;
  Header.ProgramKind = uint32_t(KGPUProgramKind::GLExtended);
  constexpr uint32_t DefaultRamMode = 2;
  setWord(SECT_METADATA, offsetof(KGPUShaderMetaData, ConstRamMode),
          DefaultRamMode);
  Object.add(SECT_SHADER_STATS, Shader.InstructionCounts);
  if (Records.get("DCL_SM") != uint32_t(ComputeMode))
    return;
  KGPUCSMetaData Compute = {};
  Compute.LocalLinearIdReg = KGPUCSMetaData::NoLocalLinearId;
  for (auto Register :
       {&KGPUCSMetaData::GroupOffsetReg, &KGPUCSMetaData::GroupIdReg,
        &KGPUCSMetaData::LocalSizeReg, &KGPUCSMetaData::EmptyVec4Reg,
        &KGPUCSMetaData::NumGroupsReg})
    Compute.*Register = KGPUObj::NoRegister;
  Object.add(SECT_CS_METADATA, Compute);
}

void ObjectWriter::setHeader() {
  // VS FS GS HS DS TS CL CS
  using Type = KGPUObjShaderType;
  static constexpr Type Types[] = {Type::Vertex,  Type::Pixel,  Type::Geometry,
                                   Type::Hull,    Type::Domain, Type::Unknown,
                                   Type::Compute, Type::Compute};
  KGPUObjHeader &Header = Object.Header;
  Header.Architecture = Shader.Generation;
  if (const auto Mode = Records.get("DCL_SM"))
    Header.ShaderType = uint32_t(Types[*Mode]);
  if (const auto Chip = Records.get("DCL_CHIP_ID"))
    Header.ChipID = *Chip;
  if (Records.get("DCL_ATTRIBUTES_ADDR") == uint32_t(64))
    Header.Flags = Header.Flags | KGPUObjHeader::Device64Bit;
  if (Records.get("DCL_ATTRIBUTES_UAV"))
    Header.Flags = Header.Flags | KGPUObjHeader::UAVSizesInElements;
}

void ObjectWriter::setWord(KGPU_SECT_TYPE Section, size_t Offset,
                           uint32_t Value) {
  KGPUProgramObject::Section &S = Object[Section];
  if (S.Bytes.empty()) {
    S.Bytes.resize(S.EntrySize);
    S.Count = 1;
  }
  support::endian::write32le(&S.Bytes[Offset], Value);
}

void ObjectWriter::setDeclaredWords() {
  for (const DeclaredWord &Word : DeclaredWords) {
    const auto Number = Records.Numbers.find(Word.Declaration);
    if (Number == Records.Numbers.end())
      continue;
    const DeclaredNumber &Declared = Number->second;
    setWord(Word.Section, Word.Offset,
            Declared.Label.empty() ? Declared.Value
                                   : Shader.Labels.lookup(Declared.Label));
  }
  // These fields count groups of four components.
  const auto CountVectors = [&](StringRef Components) {
    return divideCeil(Records.get(Components).getValueOr(0), 4);
  };
  setWord(SECT_METADATA, offsetof(KGPUShaderMetaData, FullRegs),
          CountVectors("DCL_NUM_FULL_SCALAR_REGS"));
  setWord(SECT_METADATA, offsetof(KGPUShaderMetaData, HalfRegs),
          CountVectors("DCL_NUM_HALF_SCALAR_REGS"));
  setWord(SECT_METADATA, offsetof(KGPUShaderMetaData, KillCount),
          Shader.KillCount);
}

template <class T>
void ObjectWriter::setTable(KGPU_SECT_TYPE Section,
                            const std::vector<T> &Entries) {
  if (Entries.empty())
    return;
  Object[Section].Bytes.clear();
  Object[Section].Count = 0;
  for (const T &Entry : Entries)
    Object.add(Section, Entry);
}

void ObjectWriter::setTables() {
  setTable(SECT_DCL_INPUT, Records.Inputs);
  setTable(SECT_DCL_OUTPUT, Records.Outputs);
  setTable(SECT_UNIFORM, Records.Uniforms);
  setTable(SECT_INLINE_SYMBOL, Records.Internals);
  setTable(SECT_DEF_CONST, Records.Constants);
  setTable(SECT_CONST_BUFFER, Records.ConstantBuffers);
  setTable(SECT_INITIAL_TEXTURE, Records.InitialTextures);
  setTable(SECT_CONST_BUFFER_DATA, Records.ImmediateBuffer);
}

void ObjectWriter::setCode() {
  std::vector<KGPUObj::u64> Words;
  for (uint64_t Word : encode_instructions(Shader))
    Words.emplace_back(Word);
  setTable(SECT_HW_CODE, Words);
  const std::string &Code = Object[SECT_HW_CODE].Bytes;
  for (const auto &I : enumerate(Shader.Instructions))
    if (I.value().Operation->Name == "shpe")
      setWord(SECT_METADATA, offsetof(KGPUShaderMetaData, PreambleEndPC),
              I.index());
  if (Object[SECT_DX_METADATA].Bytes.empty())
    return;
  const bool IsCompute =
      Object.Header.ShaderType == uint32_t(KGPUObjShaderType::Compute);
  setWord(SECT_DX_METADATA, offsetof(KGPUDXMetaData, CodeSize),
          IsCompute ? Code.size() : sizeof(uint64_t) * Shader.EndOfMain);
  setWord(SECT_DX_METADATA, offsetof(KGPUDXMetaData, HWCodeCRC),
          getHWCodeCRC({Code.data(), Code.size()}));
}

std::string ObjectWriter::write(std::string &Result) {
  if (Shader.Instructions.empty())
    return "the text has no instructions";
  if (!Records.BaseObject)
    beginObject();
  else if (!readObject(*Records.BaseObject, Object))
    return "the base object is no program object";
  if (!isForThisChip(Shader.Generation))
    return "dcl_archtype doesn't match the chip";
  const std::string Label = findUndefinedLabel();
  if (!Label.empty())
    return "no label is called " + Label;
  const std::string Unknown = findUnknownDeclaration();
  if (!Unknown.empty())
    return Unknown + " is only supported by drivers";
  setHeader();
  setDeclaredWords();
  setTables();
  setCode();
  Result = writeObject(Object);
  return "";
}

static Options getOptions(StringRef Name) {
  Options Result;
  Result.SourceName = Name.str();
  Result.Analyzer.AllowRawInstructions = true;
  return Result;
}

std::string model::assembleShader(StringRef Name, StringRef Text,
                                  std::string &Object) {
  const Output Result = assemble(Text, getOptions(Name));
  if (Result.Object)
    return ObjectWriter(*Result.Object).write(Object);
  std::string Mistakes;
  raw_string_ostream OS(Mistakes);
  Result.print(OS);
  return OS.str();
}

//===----------------------------------------------------------------------===//
// To a text
//===----------------------------------------------------------------------===//

/// Disassembles a word. If the text doesn't assemble to the same word, returns
/// the word as a number.
static std::string getStatement(uint64_t Word, unsigned Generation) {
  const std::string Text = dump_instrs(&Word, Generation);
  Options Options = getOptions("");
  Options.Analyzer.Architecture = Generation;
  const Output Result = assemble(Text, Options);
  if (Result.Object && encode_instructions(*Result.Object).front() == Word)
    return Text;
  return "raw_instruction " + ("0x" + utohexstr(Word)) + "; // " + Text;
}

/// Returns the target of a branch, or None for other instructions.
static Optional<uint64_t> getTarget(size_t PC, uint64_t Word, StringRef Text) {
  if (CInstrIsa::Class.get(Word) != KIC_FLOW || !Text.contains('#'))
    return None;
  return PC + int32_t(CInstrIsaFLOW::Target.get(Word));
}

namespace {
/// Labels for the targets of branches and declarations.
class LabelList {
public:
  explicit LabelList(size_t Size) : Size(Size) {}
  /// Returns the label at \p PC, or an empty string if that isn't in the code.
  std::string add(uint64_t PC) {
    if (PC > Size)
      return "";
    Places.insert(PC);
    return "L" + utostr(PC);
  }
  void define(uint64_t PC, raw_ostream &OS) const {
    if (Places.count(PC))
      OS << "L" << PC << ":\n";
  }

private:
  size_t Size;
  std::set<uint64_t> Places;
};
} // namespace

static std::string encodeBaseObject(StringRef Object) {
  KGPUProgramObject Base;
  readObject(Object, Base);
  Base[SECT_HW_CODE].Bytes.clear();
  std::string Text = encodeBase64(writeObject(Base));
  std::replace(Text.begin(), Text.end(), '/', ',');
  return Text;
}

std::string model::writeShader(StringRef Object) {
  const auto &Header = *reinterpret_cast<const KGPUObjHeader *>(Object.data());
  const auto Code = getSection<KGPUObj::u64>(Object, SECT_HW_CODE);
  const auto &Meta = getSection<KGPUShaderMetaData>(Object, SECT_METADATA)[0];
  const auto Compute = getSection<KGPUCSMetaData>(Object, SECT_CS_METADATA);
  static constexpr StringLiteral Architectures[] = {"mk4", "mk5", "mk6"};

  LabelList Labels(Code.size());
  std::string Text;
  raw_string_ostream OS(Text);
  OS << "dcl_archtype " << Architectures[Header.Architecture - Mk4] << ";\n"
     << "dcl_base_object \"" << encodeBaseObject(Object) << "\";\n"
     << "dcl_num_full_scalar_regs " << Meta.FullComps << ";\n"
     << "dcl_num_half_scalar_regs " << Meta.HalfComps << ";\n"
     << "dcl_constant_reg_count " << Meta.ConstRegs << ";\n"
     << "dcl_program_start " << Labels.add(Meta.EntryPC) << ";\n";
  if (!Compute.empty() && Compute[0].HasYield)
    OS << "dcl_cs_offsetyield " << Labels.add(Compute[0].YieldRestorePC)
       << ";\n";

  std::vector<std::string> Statements;
  for (const auto &Word : enumerate(Code)) {
    std::string Statement = getStatement(Word.value(), Header.Architecture);
    if (const auto Target = getTarget(Word.index(), Word.value(), Statement)) {
      const std::string Label = Labels.add(*Target);
      if (!Label.empty())
        Statement.replace(Statement.find('#'), std::string::npos, Label + ";");
    }
    Statements.push_back(std::move(Statement));
  }
  for (const auto &Statement : enumerate(Statements)) {
    Labels.define(Statement.index(), OS);
    OS << "  " << Statement.value() << "\n";
  }
  Labels.define(Code.size(), OS);
  return OS.str();
}
