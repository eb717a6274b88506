//===- StageSections.cpp - What graphics drivers read of a stage ----------===//
//
// The producer of a graphics module describes its stage in a constant, of which
// mostly the driver knows the meaning.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Encode/EncodeContext.h"
#include "CodeGen/Encode/Sections/MetadataRecord.h"
#include "CodeGen/Encode/Sections/Sections.h"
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

/// What the program does with its resources, beside what the producer knows.
static uint32_t getResourceFlags(const KGPUEncodeContext &Context) {
  const KGPUProgramFacts &Facts = Context.Facts;
  const Module &M = Context.M;
  return getFlagWord({
      {1 << 15, Facts.BindlessResUsed ||
                    M.getNamedMetadata("kgpu.has.phy.ssbo.emulation.read")},
      {1 << 16, Facts.BindlessSampUsed},
      {1 << 17, Facts.BaseRelConstUsed},
      {1 << 18, Facts.BaseRelUavUsed},
      {1 << 24, Facts.TypedUavLoadUsed},
      {1 << 25, Facts.TypedUavStoreUsed},
      {1 << 29, Facts.BindlessWriteUsed ||
                    M.getNamedMetadata("kgpu.has.phy.ssbo.emulation.write")},
  });
}

static void setDXMetaData(KGPUEncodeContext &Context) {
  enum { CodeSize = 2, DoubleWaves = 3, Flags = 29, Checksum = 43, Size = 46 };
  const std::string &Code = Context.Object[SECT_HW_CODE].Bytes;
  RecordWords Record = readGlobal(Context.M, "__kstr_DXMetaInfo", Size);
  const bool Whole = Context.Type.Shader == KGPUObjShaderType::Compute2;
  Record[CodeSize] = Whole ? Code.size() : 8 * Context.Facts.EndPC;
  if (Context.TM.getWaveSizeMode() == Wavesize_Double)
    Record[DoubleWaves] = 1;
  Record[Flags] |= getResourceFlags(Context);
  if (!Code.empty())
    Record[Checksum] = getHWCodeCRC({Code.data(), Code.size()});
  Context.Object.addWords(SECT_DX_METADATA, Record);
}

//===----------------------------------------------------------------------===//
// Compute shaders
//===----------------------------------------------------------------------===//

/// The function that the hardware starts.
static const Function *getMain(const Module &M) {
  for (const Function &F : M)
    if (!F.isDeclaration() && F.getName() != "__kstr_preallocRegisterFunc" &&
        !F.getName().startswith("calculate_prtuavoffset"))
      return &F;
  return nullptr;
}

static void setCSMetaData(KGPUEncodeContext &Context) {
  constexpr uint32_t NoLinearId = 252;
  const KGPUTargetMachine &TM = Context.TM;
  const Module &M = Context.M;
  RecordWords Record(20, 0);
  const Function *Main = getMain(M);
  if (Main) {
    const auto Size =
        TM.get_reqd_work_group_size(*Context.MMI.getMachineFunction(*Main));
    std::copy(Size.begin(), Size.end(), Record.begin());
    Record[7] = TM.get_total_local_size(Main->getName());
    Record[11] = TM.get_function_attribute(Main, FuncHasYield);
    if (const Function *Restore =
            M.getFunction("__kstr_internal_yield_restore");
        Restore && Record[11])
      Record[12] = Context.Code.getEntryPC(*Restore).getValueOr(0);
    Record[13] = TM.get_function_attribute(Main, FuncUsesLocalId);
    if (!M.getNamedMetadata("kgpu.enable.wg.packing"))
      Record[18] = Size[2] > 1 ? 0 : Size[1] > 1 ? 2 : 1;
  }

  const uint32_t Empty = Context.get_CL_globals("$DX_empty_vec4");
  auto OrEmpty = [&](const char *Name) {
    const uint32_t Number = Context.get_CL_globals(Name);
    return Number ? Number : Empty;
  };
  Record[3] = OrEmpty("_CL_group_offset");
  Record[4] = Context.get_CL_globals("_CL_group_id");
  Record[5] = Context.get_CL_globals("_CL_local_id");
  Record[6] = OrEmpty("_CL_local_size");
  Record[9] = Empty;
  Record[10] = Context.get_CL_globals("_CL_num_groups");
  Record[14] = Main && TM.UsesLocalLinearId
                   ? Context.get_CL_globals("_CL_local_linear_id")
                   : NoLinearId;
  Record[8] =
      (M.getNamedMetadata("kgpu.disable.tiled.wi.rasterization") ? 4 : 0) |
      (M.getNamedMetadata("kgpu.enable.wg.packing") ? 8 : 0);
  std::fill_n(&Record[15], 3, 1);
  if (const NamedMDNode *Factors =
          M.getNamedMetadata("kgpu.small.workgroupu.packfactor"))
    for (unsigned I = 0; I < 3; ++I)
      Record[15 + I] =
          mdconst::extract<ConstantInt>(Factors->getOperand(0)->getOperand(I))
              ->getZExtValue();
  Context.Object.addWords(SECT_CS_METADATA, Record);
}

//===----------------------------------------------------------------------===//
// The others
//===----------------------------------------------------------------------===//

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

void llvm::setStageMetaData(KGPUEncodeContext &Context) {
  setDXMetaData(Context);
  // A geometry stage that does nothing travels with the stage in front of it.
  if (Context.Object.Header.Flags & KGPUObjHeader::DummyGeometryStage)
    Context.Object.addWords(SECT_GS_METADATA,
                            readGlobal(Context.M, "__kstr_GSMetaInfo", 11));
  if (Context.Type.isCompute())
    setCSMetaData(Context);
  for (const auto &Stage : Stages) {
    if (Stage.Shader != Context.Type.Shader)
      continue;
    RecordWords Record = readGlobal(Context.M, Stage.Global, Stage.NumWords);
    if (Context.Type.isPixel())
      Record[0] |= Context.Facts.UsesLocalMem;
    Context.Object.addWords(Stage.Type, Record);
  }
  Context.Object.addWords(SECT_SHADER_HANDLE, RecordWords(42, 0));
}
