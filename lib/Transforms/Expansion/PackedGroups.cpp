//===- PackedGroups.cpp - Lower queries of packed work-groups -------------===//
//
// These queries are for the case that several small work-groups share a wave.
// Here each work-group has separate waves, so that a packed ID is the plain
// one.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

template <unsigned Query> static Value *lowerToQuery(ExpandedCall &E) {
  CallInst *Id = E.call(Query, E.arg(0));
  Id->copyMetadata(E.Call, LLVMContext::MD_range);
  return Id;
}

static Value *lowerRelativeGroupId(ExpandedCall &E) { return E.B.getInt32(0); }

ArrayRef<LoweringRow> KGPU::getPackedGroupLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_get_packed_group_id,
       lowerToQuery<Intrinsic::opencl_get_group_id>},
      {Intrinsic::kgpu_get_packed_local_id,
       lowerToQuery<Intrinsic::opencl_get_local_id>},
      {Intrinsic::kgpu_get_packed_relative_group_id, lowerRelativeGroupId},
  };
  return Rows;
}
