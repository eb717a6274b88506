//===- HardwareSections.cpp - What the hardware sets up for a program -----===//

#include "CodeGen/Encode/EncodeContext.h"
#include "CodeGen/Encode/Sections/Sections.h"
#include "Formats/InstructionWord.h"

using namespace llvm;

void llvm::setComputeUGPRMetaData(KGPUEncodeContext &Context) {
  constexpr uint32_t AlwaysSet = 5;
  // Newer graphics drivers count uniform registers from 0.
  const bool New = Context.Type.isNewGraphics();
  const uint32_t Base = New ? RegisterNumber::FirstUniform : 0;
  auto Register = [&](const char *Name) {
    return Context.get_CL_globals(Name) - Base;
  };
  KGPUComputeUGPRMetaData Record;
  Record.Flags = AlwaysSet | Context.TM.getComputeUGPRMetaDataFlags();
  Record.DividedGroupIdReg =
      Register(New ? "_CL_group_id" : "_CL_divided_group_id");
  Record.LocalSizeReg = Register("_CL_local_size");
  Record.LocalOffsetReg =
      Register(New ? "_CL_divided_global_offset" : "_CL_local_offset");
  Context.Object.add(SECT_COMPUTE_UGPR, Record);
}

void llvm::setFlowControlMetaData(KGPUEncodeContext &Context) {
  // Nothing in this compiler needs a stack for diverging branches.
  Context.Object.add(SECT_FLOW_CONTROL, KGPUFlowControlMetaData{});
  for (const auto &Condition : Context.Facts.BooleanConstants)
    Context.Object.addWords(SECT_BOOL_CONST_EXPR, Condition);
}
