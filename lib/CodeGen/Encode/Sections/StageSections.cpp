//===- StageSections.cpp - Write stage metadata for graphics drivers ------===//
//
// Writes the sections of the program object that describe a shader's stage to
// the driver. The driver's own front end has put most of their contents into
// constants of the module, which are copied here. Facts that depend on the
// machine code are added, such as resource accesses and registers.
//
// The section for compute shaders isn't copied, but computed here. It contains
// the size of the work-groups, their local memory, and the registers of the IDs
// and sizes that the shader queries.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Encode/EncodeContext.h"
#include "CodeGen/Encode/ProgramType.h"
#include "CodeGen/Encode/Sections/MetadataRecord.h"
#include "CodeGen/Encode/Sections/Sections.h"
#include "IR/Metadata/Marks.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

static RecordWords readGlobal(const Module &M, StringRef Name,
                              unsigned NumWords) {
  const GlobalVariable *G = M.getGlobalVariable(Name, /*AllowInternal=*/true);
  const Constant *Value =
      G && G->hasInitializer() ? G->getInitializer() : nullptr;
  return getFromConstant(Value, NumWords).getValueOr(RecordWords(NumWords, 0));
}

//===----------------------------------------------------------------------===//
// Every stage
//===----------------------------------------------------------------------===//

/// Returns flags for resource accesses, which the producer of the module can't
/// know.
static uint32_t getResourceFlags(const KGPUEncodeContext &Context) {
  using Record = KGPUDXMetaData;
  const KGPUProgramFacts &Facts = Context.Facts;
  const Module &M = Context.M;
  return getFlagWord({
      {Record::BindlessResources,
       Facts.BindlessResUsed ||
           M.getNamedMetadata("kgpu.has.phy.ssbo.emulation.read")},
      {Record::BindlessSamplers, Facts.BindlessSampUsed},
      {Record::BaseRelativeConstants, Facts.BaseRelConstUsed},
      {Record::BaseRelativeUAVs, Facts.BaseRelUavUsed},
      {Record::TypedUAVLoads, Facts.TypedUavLoadUsed},
      {Record::TypedUAVStores, Facts.TypedUavStoreUsed},
      {Record::BindlessWrites,
       Facts.BindlessWriteUsed ||
           M.getNamedMetadata("kgpu.has.phy.ssbo.emulation.write")},
  });
}

static void setDXMetaData(KGPUEncodeContext &Context) {
  const std::string &Code = Context.Object[SECT_HW_CODE].Bytes;
  auto Record = toRecord<KGPUDXMetaData>(
      readGlobal(Context.M, "__kstr_DXMetaInfo", sizeof(KGPUDXMetaData) / 4));
  const bool Whole = Context.Program.Shader == Shader_Compute;
  Record.CodeSize = Whole ? Code.size() : 8 * Context.Facts.EndPC;
  if (Context.TM.getWaveSizeMode() == Wavesize_Double)
    Record.DoubleWaves = 1;
  if (getTargetFeatureFlag(KF_NEEDS_STSC))
    Record.Flags =
        (Record.Flags & ~KGPUDXMetaData::CopiesSharedConstants) |
        getFlagWord(
            {{KGPUDXMetaData::CopiesSharedConstants,
              copiesSharedConstants(Context, Context.M.getFunction("main"))}});
  Record.Flags = Record.Flags | getResourceFlags(Context);
  if (!Code.empty())
    Record.HWCodeCRC = getHWCodeCRC({Code.data(), Code.size()});
  Context.Object.add(SECT_DX_METADATA, Record);
}

//===----------------------------------------------------------------------===//
// Compute shaders
//===----------------------------------------------------------------------===//

/// Returns the entry function.
static const Function *getMain(const Module &M) {
  if (const Function *Main = M.getFunction("main"))
    return Main;
  for (const Function &F : M)
    if (!F.isDeclaration() && F.getName() != "__kstr_preallocRegisterFunc" &&
        !F.getName().startswith("calculate_prtuavoffset"))
      return &F;
  return nullptr;
}

/// Returns the number of dimensions in which the hardware may pack work-groups,
/// or 0.
static uint32_t getPackDims(const KGPUCSMetaData &Record) {
  if (Record.WorkGroupSize[2] > 1)
    return 0;
  return Record.WorkGroupSize[1] > 1 ? 2 : 1;
}

/// Returns the local memory of the library functions that the driver links to
/// the shader.
static uint32_t getScratchSize(const Module &M) {
  const NamedMDNode *Use = M.getNamedMetadata(KGPU::Mark::LocalScratch);
  const auto *Size =
      Use && Use->getNumOperands() && Use->getOperand(0)->getNumOperands()
          ? mdconst::dyn_extract_or_null<ConstantInt>(
                Use->getOperand(0)->getOperand(0))
          : nullptr;
  return Size ? Size->getZExtValue() : 0;
}

uint32_t llvm::getLocalMemorySize(const KGPUEncodeContext &Context,
                                  const Function &F) {
  const uint32_t Size = Context.TM.Kernels.get_total_local_size(F.getName());
  return !Size && Context.Program.isGLEX() && &F == getMain(Context.M)
             ? getScratchSize(Context.M)
             : Size;
}

static void describeMain(const KGPUEncodeContext &Context, const Function &Main,
                         KGPUCSMetaData &Record) {
  const KGPUTargetMachine &TM = Context.TM;
  llvm::copy(TM.Kernels.get_reqd_work_group_size(
                 *Context.MMI.getMachineFunction(Main)),
             Record.WorkGroupSize);
  Record.LocalMemSize = getLocalMemorySize(Context, Main);
  Record.HasYield = TM.Functions.get_function_attribute(&Main, FuncHasYield);
  if (const Function *Restore =
          Context.M.getFunction("__kstr_internal_yield_restore");
      Restore && Record.HasYield)
    Record.YieldRestorePC = Context.Code.getEntryPC(*Restore).getValueOr(0);
  // The hardware initialises it for all entry functions or for none.
  Record.UsesLocalId = any_of(Context.M, [&TM](const Function &F) {
    return TM.Functions.get_function_attribute(&F, FuncUsesLocalId);
  });
  if (!Context.M.getNamedMetadata("kgpu.enable.wg.packing"))
    Record.WGPackDims = getPackDims(Record);
}

static void setCSMetaData(KGPUEncodeContext &Context) {
  const Module &M = Context.M;
  KGPUCSMetaData Record = {};
  const Function *Main = getMain(M);
  if (Main)
    describeMain(Context, *Main, Record);

  const uint32_t Empty = Context.get_CL_globals(StartValue::EmptyVector);
  auto OrEmpty = [Empty](uint32_t Number) { return Number ? Number : Empty; };
  // Only drivers declare this global.
  Record.GroupOffsetReg = OrEmpty(Context.get_CL_globals("_CL_group_offset"));
  Record.GroupIdReg = Context.get_CL_globals(StartValue::GroupId);
  Record.LocalIdReg = Context.get_CL_globals(StartValue::LocalId);
  Record.LocalSizeReg = OrEmpty(Context.get_CL_globals(StartValue::LocalSize));
  Record.EmptyVec4Reg = Empty;
  Record.NumGroupsReg = Context.get_CL_globals(StartValue::NumGroups);
  Record.LocalLinearIdReg =
      Main && Context.TM.UsesLocalLinearId
          ? Context.get_CL_globals(StartValue::LocalLinearId)
          : KGPUCSMetaData::NoLocalLinearId;
  Record.Flags = getFlagWord({
      {KGPUCSMetaData::NoTiledRasterization,
       M.getNamedMetadata(KGPU::Mark::LinearWorkItems) != nullptr},
      {KGPUCSMetaData::PacksWorkGroups,
       M.getNamedMetadata("kgpu.enable.wg.packing") != nullptr},
  });
  const NamedMDNode *Factors = M.getNamedMetadata(KGPU::Mark::PackedGroups);
  const bool HasFactors = Factors && Factors->getNumOperands();
  for (unsigned I = 0; I < 3; ++I)
    Record.PackFactor[I] = HasFactors
                               ? mdconst::extract<ConstantInt>(
                                     Factors->getOperand(0)->getOperand(I))
                                     ->getZExtValue()
                               : 1;
  Context.Object.add(SECT_CS_METADATA, Record);
}

//===----------------------------------------------------------------------===//
// Other stages
//===----------------------------------------------------------------------===//

/// Counts the components of general registers that are initialised in pixel
/// shaders.
static uint32_t countPixelInputs(KGPUEncodeContext &Context) {
  const KGPUProgramFacts &Facts = Context.Facts;
  const bool DropsCoordinates =
      !Facts.InitialTextures.empty() && !Facts.NeedsCoordinates;
  const auto AreCoordinates = [](const KGPUSymbolRecord &R) {
    return R.NumComponents == 2 && R.RegIndex == 0 && R.ComponentMap[0] == 0;
  };
  uint32_t Count = 0;
  for (KGPU_SECT_TYPE Type : {SECT_DCL_INPUT, SECT_INLINE_SYMBOL}) {
    const std::string &Stored = Context.Object[Type].Bytes;
    for (const KGPUSymbolRecord &R :
         makeArrayRef(reinterpret_cast<const KGPUSymbolRecord *>(Stored.data()),
                      Stored.size() / sizeof(KGPUSymbolRecord)))
      if ((R.RegFile == uint32_t(KGPUObjRegFile::Full) ||
           R.RegFile == uint32_t(KGPUObjRegFile::Half)) &&
          !(Type == SECT_INLINE_SYMBOL && DropsCoordinates &&
            AreCoordinates(R)))
        Count += R.NumComponents;
  }
  return Count;
}

static const struct {
  KGPUObjShaderType Shader;
  KGPU_SECT_TYPE Type;
  const char *Global;
  unsigned NumWords;
} Stages[] = {
    {KGPUObjShaderType::Pixel, SECT_PS_METADATA, "__kstr_PSMetaInfo", 12},
    {KGPUObjShaderType::Geometry, SECT_GS_METADATA, "__kstr_GSMetaInfo", 11},
    {KGPUObjShaderType::Hull, SECT_HS_METADATA, "__kstr_HSMetaInfo", 14},
    {KGPUObjShaderType::Domain, SECT_DS_METADATA, "__kstr_DSMetaInfo", 7},
};

/// Whether the module also describes an empty geometry stage, which follows its
/// own stage.
static bool hasDummyGeometryStage(const KGPUEncodeContext &Context) {
  const KGPUObjShaderType Stage = getObjShaderType(Context.Program);
  return (Context.Object.Header.Flags & KGPUObjHeader::DummyGeometryStage) &&
         (Stage == KGPUObjShaderType::Vertex ||
          Stage == KGPUObjShaderType::Domain);
}

void llvm::setStageMetaData(KGPUEncodeContext &Context) {
  setDXMetaData(Context);
  if (hasDummyGeometryStage(Context))
    Context.Object.addWords(SECT_GS_METADATA,
                            readGlobal(Context.M, "__kstr_GSMetaInfo", 11));
  if (Context.Program.isCompute())
    setCSMetaData(Context);
  for (const auto &Stage : Stages) {
    if (Stage.Shader != getObjShaderType(Context.Program))
      continue;
    RecordWords Record = readGlobal(Context.M, Stage.Global, Stage.NumWords);
    if (Context.Program.isPixel()) {
      constexpr uint32_t DependsOnActiveLanes = 4;
      Record[0] |= Context.Facts.UsesLocalMem;
      if (Context.M.getNamedMetadata(Mark::DependsOnActiveLanes))
        Record[0] |= DependsOnActiveLanes;
      Record[1] += countPixelInputs(Context);
    }
    Context.Object.addWords(Stage.Type, Record);
  }
  Context.Object.addWords(SECT_SHADER_HANDLE, RecordWords(42, 0));
}
