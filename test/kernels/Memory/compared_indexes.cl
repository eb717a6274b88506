// Elements whose index is compared with 0 elsewhere: in other code, they may be the first element.
kernel void compared_later(global int *out, global const int *in) {
  const int i = get_global_id(0), number = in[i];
  global int *result = out + 4 * i;
  int part[4];
  part[in[4]] = in[5];
  if (i > 0)
    result[1] = i;
  int next;
  if (part[0] == 0)
    next = 1;
  else {
    *result = 5;
    next = number;
  }
  part[i] = next > 0 ? 0 : next;
  if (part[0] < 1)
    result[2] = 6;
}

kernel void chosen_index(global int *out, global const int *in) {
  const int i = get_global_id(0), mode = in[6 + i];
  int part[4];
  part[in[4]] = in[5];
  if (mode > 0) {
    int chosen;
    part[i] = 5;
    if (mode > 1) {
      part[0] = 1;
      chosen = i;
    } else {
      part[0] = 2;
      chosen = 0;
    }
    out[4 * i + 3] = part[chosen];
  } else if (i != 0)
    out[4 * i + 3] = part[i];
}
