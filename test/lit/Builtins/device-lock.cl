// Workaround for an erratum: in programs that don't fit into the instruction cache, waves
// invalidate that cache while they wait for the lock of pipes.
// RUN: kclc --chip=k710v1 -cl-std=CL2.0 --print=report %s | FileCheck %s --check-prefix=FAULTY
// RUN: kclc --chip=k720v1 -cl-std=CL2.0 --print=report %s | FileCheck %s
// FAULTY: sleep.l;
// FAULTY: icinv;
// CHECK-NOT: icinv;

kernel void take(read_only pipe int p, global int *out) {
  reserve_id_t r = reserve_read_pipe(p, 1);
  if (is_valid_reserve_id(r)) {
    read_pipe(p, r, 0, out);
    commit_read_pipe(p, r);
  }
}

#define FOUR(X) X X X X
kernel void large(global float *p) {
  float x = *p;
  FOUR(FOUR(FOUR(x = tan(x) * x + cos(x);)))
  *p = x;
}
