// A scanner with jumps into and out of loops, and cases that fall through.
int digit(int c) {
  switch (c & 3) {
  case 0:
    return 5;
  case 1:
    return 7;
  case 2:
    return -1;
  case 3:
    return 0;
  }
  __builtin_unreachable();
}

kernel void irregular_flow(global int *out, global const uchar *text, int n) {
  int i = get_global_id(0), state = 0, depth = 0, value = 0, k = 0;
again:
  for (; k < n; k++) {
    uchar c = text[(i * 16 + k) & 1023];
    switch (state) {
    case 0:
      if (c < 48) {
        state = 1;
        continue;
      }
      value += c;
    case 1:
      value = value * 5 + digit(c);
      if (c > 80)
        goto deeper;
      state = 2;
      break;
    case 2:
      do {
        if (value & 1)
          break;
        value /= 2;
        if (value < 3)
          goto done;
      } while (value > 10);
      state = c & 1;
      break;
    default:
      goto done;
    }
  }
  goto done;
deeper:
  if (++depth < 6) {
    k += 2;
    state = depth % 3;
    goto again;
  }
done:
  out[i] = value * 8 + depth;
}
