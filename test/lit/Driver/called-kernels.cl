// A kernel may call a kernel of another source, even with a
// sampler argument, which the runtime passes as an integer.
// RUN: kclc --64 -DDEFINED --print=nothing --output=%t %s
// RUN: kclc --64 --link --print=report %s %t | FileCheck %s

// CHECK: "outer"
kernel void inner(global int *out, read_only image2d_t i, sampler_t s)
#ifdef DEFINED
{
  *out = read_imagei(i, s, (int2)(0)).x;
}
#else
;
kernel void outer(global int *out, read_only image2d_t i, sampler_t s) {
  inner(out, i, s);
}
#endif
