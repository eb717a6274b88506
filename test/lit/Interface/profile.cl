// Runs scripts/profile with options and spaces in paths. The fake ninja has nothing to build.
// RUN: rm -rf %t && mkdir -p %t/bin %t/test %t/"my headers" && touch %t/build.ninja %t/bin/ninja
// RUN: chmod +x %t/bin/ninja && cp %s %t/"my kernel.cl"
// RUN: sh -c 'ln -s "$(dirname "$(command -v run-kernels)")" "$0"' %t/test/tools
// RUN: echo '#define STEPS 3' > %t/"my headers"/steps.h
// RUN: env KCLC_BUILD_DIR=%t PATH=%t/bin:/usr/bin:/bin %S/../../../scripts/profile --chip d210v1 --64 -cl-std=CL2.0 -I %t/"my headers" -D "LAST=STEPS + 1" %t/"my kernel.cl" | FileCheck %s
// CHECK: my kernel.cl: shadows (32 x 8 work-items in groups of 16 x 4) ran
// CHECK: my kernel.cl:[[@LINE+9]]  sum += read_imagef

#include <steps.h>

kernel void shadows(read_only image2d_depth_t depth, read_only image2d_array_depth_t layers,
                    global float *out) {
  const int2 at = (int2)(get_global_id(0), get_global_id(1));
  float sum = read_imagef(layers, (int4)(at, 1, 0));
  for (int i = 0; i < LAST; ++i)
    sum += read_imagef(depth, at + i);
  out[at.x] = sum;
}

// The generated arguments can be changed.
// RUN: sed -i 's/"width": 64/"width": 32/' %t/profile/index.json
// RUN: env KCLC_BUILD_DIR=%t PATH=%t/bin:/usr/bin:/bin %S/../../../scripts/profile --memory-latency 200 -cl-std=CL2.0 -I %t/"my headers" -DLAST=1 %t/profile | FileCheck %s --check-prefix=AGAIN
// AGAIN: my kernel.cl: ran

// RUN: echo 'int f(int x) { return x; }' > %t/empty.cl
// RUN: env KCLC_BUILD_DIR=%t PATH=%t/bin:/usr/bin:/bin not %S/../../../scripts/profile %t/empty.cl | FileCheck %s --check-prefix=EMPTY
// RUN: not kclc --print=code %t/empty.cl 2>&1 | FileCheck %s --check-prefix=EMPTY
// EMPTY: has no kernels

// A fault names the nearest end of a buffer, and the source line.
// RUN: echo 'kernel void far(global int *p) { p[1 << 18] = 0; }' > %t/far.cl
// RUN: env KCLC_BUILD_DIR=%t PATH=%t/bin:/usr/bin:/bin not %S/../../../scripts/profile %t/far.cl | FileCheck %s --check-prefix=FAR
// FAR: 4096 bytes after the end of argument 0 p (1048576 bytes)
// FAR-NEXT: {{^}}  far.cl:1  kernel void far
// FAR-NEXT: The arguments are generated.
