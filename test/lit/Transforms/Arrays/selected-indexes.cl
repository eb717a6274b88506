// Arrays whose indexes are selected among constants don't remain in private memory.
// RUN: kclc --print=code %s | FileCheck %s

// CHECK-LABEL: kernel sort:
// CHECK-SAME:  0 bytes of private memory
kernel void sort(global int *a) {
  int v[6];
  a += 6 * get_global_id(0);
  for (int i = 0; i < 6; ++i)
    v[i] = a[i];
  for (int i = 0; i < 5; ++i) {
    int m = i;
    for (int j = i + 1; j < 6; ++j)
      if (v[j] < v[m])
        m = j;
    int t = v[i];
    v[i] = v[m];
    v[m] = t;
  }
  for (int i = 0; i < 6; ++i)
    a[i] = v[i];
}

// The elements of one array index the other one.
// CHECK-LABEL: kernel order:
// CHECK-SAME:  0 bytes of private memory
kernel void order(global int *a) {
  int key[4], rank[4];
  a += 4 * get_global_id(0);
  for (int i = 0; i < 4; ++i) {
    key[i] = a[i];
    rank[i] = i;
  }
  for (int i = 0; i < 3; ++i)
    for (int j = i + 1; j < 4; ++j)
      if (key[rank[j]] < key[rank[i]]) {
        int t = rank[i];
        rank[i] = rank[j];
        rank[j] = t;
      }
  for (int i = 0; i < 4; ++i)
    a[i] = rank[i];
}
