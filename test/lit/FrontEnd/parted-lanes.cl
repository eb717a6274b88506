// Not merged: each side of the branch calls the function with other lanes.
// RUN: front-end %s | kclc-opt -run=sroa,simplifycfg -hoist-common-insts -sink-common-insts | FileCheck %s
int count_lanes(int x);

// CHECK-LABEL: @parted
// CHECK: call {{.*}}@count_lanes
// CHECK: call {{.*}}@count_lanes
kernel void parted(global int *p, int x) {
  if (x > 3)
    p[0] = count_lanes(x);
  else
    p[1] = count_lanes(x);
}
