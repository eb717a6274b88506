// Recognises population counts in several steps.
// RUN: kclc %s --print=ir | FileCheck %s

// CHECK-LABEL: @count(
// CHECK: call i32 @llvm.ctpop.i32(
// CHECK-NOT: mul
kernel void count(global uint *p) {
  uint x = p[get_global_id(0)];
  x = x - ((x >> 1) & 0x55555555u);
  x = (x & 0x33333333u) + ((x >> 2) & 0x33333333u);
  x = (x + (x >> 4)) & 0x0f0f0f0fu;
  p[get_global_id(0)] = (x * 0x01010101u) >> 24;
}

#define SUMS(T, NAME, STEP) \
  kernel void NAME(global T *p) { \
    T x = p[get_global_id(0)]; \
    STEP(1) STEP(2) STEP(4) STEP(8) STEP(16) \
    p[get_global_id(0)] = x; \
  }
#define MASK(N) (0xffffffffu / ((1u << N) + 1))
#define STEP32(N) x = (x & MASK(N)) + (x >> N & MASK(N));
#define STEP64(N) x = (x >> N & MASK(N) * 0x100000001ul) + (x & MASK(N) * 0x100000001ul);
#define BAD(N) x = (x & MASK(N)) + (x >> N & MASK(N) & ~4u);

// CHECK-LABEL: @sums(
// CHECK: call i32 @llvm.ctpop.i32(
// CHECK-NOT: and
// CHECK-LABEL: @wrong(
// CHECK-NOT: ctpop
// CHECK: ret
SUMS(uint, sums, STEP32)
SUMS(uint, wrong, BAD)

// CHECK-LABEL: @wide(
// CHECK: call i64 @llvm.ctpop.i64(
// CHECK-NOT: and
// CHECK: ret
kernel void wide(global ulong *p) {
  ulong x = p[get_global_id(0)];
  STEP64(1) STEP64(2) STEP64(4) STEP64(8) STEP64(16)
  p[get_global_id(0)] = (x & 0xffffffff) + (x >> 32);
}

// The last mask is redundant if only the low bits of the sum are used.
// CHECK-LABEL: @narrow(
// CHECK: call i64 @llvm.ctpop.i64(
// CHECK-NOT: {{= (and|add)}}
// CHECK: ret
kernel void narrow(global ulong *p, global int *to) {
  ulong x = *p;
  STEP64(1) STEP64(2) STEP64(4) STEP64(8) STEP64(16)
  *to = (x & 0xffffffff) + (x >> 32);
}

// So are masks between sums that fit into a byte.
// CHECK-LABEL: @bytes(
// CHECK: call i64 @llvm.ctpop.i64(
// CHECK-NOT: {{= (and|add)}}
// CHECK: ret
kernel void bytes(global long *p) {
  long x = *p;
  x -= x >> 1 & 0x5555555555555555;
  STEP64(2)
  x = (x + (x >> 4)) & 0x0f0f0f0f0f0f0f0f;
  x += x >> 8;
  x += x >> 16;
  x += x >> 32;
  *p = x & 0x7f;
}

// Replaces a loop that tests one bit after the other.
// CHECK-LABEL: @loop(
// CHECK-NOT: br
// CHECK: call i32 @llvm.ctpop.i32(
// CHECK-NOT: br
// CHECK: ret
kernel void loop(global uint *p) {
  uint count = 0;
  for (uint x = *p; x; x >>= 1)
    count += x & 1;
  *p = count;
}

// CHECK-LABEL: @parity(
// CHECK-NOT: xor
// CHECK: call i32 @llvm.ctpop.i32(
// CHECK-NOT: xor
// CHECK: ret
kernel void parity(global int *p) {
  int x = *p;
  x ^= x >> 16;
  x ^= x >> 8;
  x ^= x >> 4;
  *p = 0x6996 >> (x & 15) & 1;
}
