// Loops over elements that the program has changed, or loaded, just before.
#define COUNT 16

// The best element is found again at an index from outside of the loop.
int find_changed(global int *a, int changed, int *before) {
  *before = a[changed];
  a[changed] = -9;
  int best = 0;
  for (int i = 1; i < COUNT; i++)
    if (a[i] < a[best])
      best = changed;
  return best * 100 + a[best];
}

// Keeps the lowest numbers, and adds up those that leave the list.
int insert_all(global const int *a, global int *out) {
  int list[8], sum = 0;
  for (int i = 0; i < 8; i++)
    list[i] = 100;
  for (int i = 0; i < COUNT; i++) {
    int x = a[i], at = 7, last = 0;
    if (x != 5) {
      last = list[7];
      while (list[at - 1] > x) {
        list[at] = list[at - 1];
        if (--at == 0)
          break;
      }
    }
    list[at] = x;
    sum += last * (i + 1);
  }
  for (int i = 0; i < 8; i++)
    out[i] = list[i];
  return sum;
}

kernel void changed_before_loops(global int *a, global int *out) {
  int id = get_global_id(0), before;
  a += id * COUNT;
  out += id * 11;
  out[0] = find_changed(a, a[0] & 15, &before);
  out[1] = before;
  out[2] = insert_all(a, out + 3);
}
