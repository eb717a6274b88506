//===- PackedGroups.cpp - Lower queries of packed work-groups -------------===//
//
// Lowers queries of IDs that are meant for waves with several small
// work-groups. Here, each work-group has separate waves, so that the queries
// return the ordinary IDs, and 0 for the position of a work-group in its wave.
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
