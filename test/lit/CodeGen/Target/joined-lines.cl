// Both sides of the branch store to the same address: the
// optimiser merges the stores, and the merged one has no line.
// RUN: kclc --print=report %s | FileCheck %s --implicit-check-not="does not match" --implicit-check-not=joined-lines.cl:0
// RUN: kclc --print=report --chip=k610v1 --64 -O3 %s | FileCheck %s --implicit-check-not="does not match" --implicit-check-not=joined-lines.cl:0

kernel void k(global int *p, int n) {
  int i = get_global_id(0);
  if (p[i] > 0)
    p[i] = p[i + n] + 1;
  else
    p[i] = p[i - n] - 1;
}

// CHECK: // joined-lines.cl:9:
// CHECK: stg
