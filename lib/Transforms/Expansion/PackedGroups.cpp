//===- PackedGroups.cpp - Work-groups that could share a wave -------------===//
//
// Drivers ask where a work-item is in case that several small work-groups share
// a wave. Each has waves of its own.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

template <unsigned Query> static Value *askForId(ExpandedCall &E) {
  CallInst *Id = E.call(Query, E.arg(0));
  Id->copyMetadata(E.Call, LLVMContext::MD_range);
  return Id;
}

static Value *getGroupInWave(ExpandedCall &E) { return E.B.getInt32(0); }

ArrayRef<LoweringRow> KGPU::getPackedGroupLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_get_packed_group_id,
       askForId<Intrinsic::opencl_get_group_id>},
      {Intrinsic::kgpu_get_packed_local_id,
       askForId<Intrinsic::opencl_get_local_id>},
      {Intrinsic::kgpu_get_packed_relative_group_id, getGroupInWave},
  };
  return Rows;
}
