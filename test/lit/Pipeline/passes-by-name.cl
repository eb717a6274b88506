// RUN: kclc --link --print=log '--link-options=-llvm -print-after-all' %s 2>&1 | FileCheck --check-prefix=ALL %s
// RUN: kclc --link --print=log '--link-options=-llvm -print-after=kgpu-indexed-accesses' %s 2>&1 | FileCheck --check-prefix=ONE %s
// RUN: kclc --print=ir %s > %t.ll
// RUN: kclc-opt -run=UnifiedExpansion,kgpu-integer-expansion %t.ll
// RUN: kclc-llc -run-pass=KGPULiteralLowering,kgpu-indexed-accesses,kgpu-literal-operands %t.ll

// Every pass prints its result, and can be run by its name.
kernel void sums(global int *out, constant int *rows) {
  const int id = get_global_id(0);
  out[id] = id + rows[id + 1];
}
// ALL: IR Dump After Unified Expansion Pass
// ALL: IR Dump After Indexed accesses
// ALL: IR Dump After Order of blocks
// ALL: IR Dump After Literals for KGPU
// ALL: IR Dump After KGPU Subgroup Arithmetic Lowering
// ALL: IR Dump After KGPU module pass encoder

// ONE-NOT: IR Dump After
// ONE: IR Dump After Indexed accesses
