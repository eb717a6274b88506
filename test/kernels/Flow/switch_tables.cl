// Switches that choose among many constants: with holes, negative and narrow cases, several
// results, a default that computes, and in a loop that some lanes leave.
uint holes(int x) {
  switch (x) {
  case -3: return 17;
  case -2: return 4;
  case 0: return 91;
  case 1: case 2: return 33;
  case 4: return 58;
  case 5: return 12;
  case 7: return 71;
  case 8: return 5;
  }
  return 1000;
}

uint all(uchar x) {
  switch (x & 7) {
  case 0: return 7;
  case 1: return 300;
  case 2: return 2;
  case 3: return 99;
  case 4: return 65536;
  case 5: return 11;
  case 6: return 23;
  default: return 8;
  }
}

uint wide(long x, int y) {
  uint a, b = 5;
  float c = 0.5f;
  switch (x) {
  case 0x100000000: a = 3; b = 8; break;
  case 0x100000001: a = 9; c = 2; break;
  case 0x100000002: a = 14; b = 6; c = 3; break;
  case 0x100000003: a = 2; b = 1; c = 4; break;
  case 0x100000004: a = 77; b = 9; c = 6; break;
  case 0x100000005: a = 31; b = 4; c = 8; break;
  case 0x100000006: a = 52; b = 2; c = 9; break;
  case 0x100000007: a = 64; b = 3; c = 1.5f; break;
  default: a = y * 3; break;
  }
  return a * 100 + b * 8 + (uint)(c * 4);
}

uint machine(uint x) {
  uint state = x & 7, sum = 0;
  for (int j = 0; j < 20; j++) {
    switch (state) {
    case 0: state = 5; continue;
    case 1: state = 3; break;
    case 2: state = 7; break;
    case 3: state = 6; break;
    case 4: state = 0; break;
    case 5: state = x & 8 ? 1 : 2; break;
    case 6: state = 4; break;
    case 7: state = 8; break;
    case 8: return sum;
    }
    sum = sum * 3 + state;
  }
  return sum;
}

kernel void switch_tables(global const uint *in, global uint *out) {
  const int id = get_global_id(0);
  const uint x = in[id];
  out[id * 5] = holes((int)(x % 24) - 8) + holes(x);
  out[id * 5 + 1] = all(x >> 8);
  out[id * 5 + 2] = wide(0x100000000 + (int)(x % 12) - 2, x & 15) + wide(x & 7, id);
  out[id * 5 + 3] = machine(x >> 4);
  out[id * 5 + 4] = holes(id - 4) * all(id);
}
