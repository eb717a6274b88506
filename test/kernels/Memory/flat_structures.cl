// Private structures whose members are accessed one by one, through the address of the structure or
// of another member, as a union, or as another structure.
struct Bytes { uchar a[8], b[8]; int n; };
struct Words { uint m[4], b[4], c; };
struct Head { int n, v[7]; };
struct Tail { int v[7], n; };
struct Stack { int depth, items[8]; };
struct Mixed { int tag; union { uint w[4]; uchar b[16]; struct { int x; ushort h[6]; } s; } u; int n[4]; };

void push(struct Stack *s, int value) { s->items[s->depth++ & 7] = value; }
int pop(struct Stack *s) { return s->items[--s->depth & 7]; }

uint bytes(const uint *x) {
  struct Bytes s;
  for (int j = 0; j < 8; j++) {
    s.a[j] = x[j];
    s.b[j] = x[j] >> 8;
  }
  s.n = x[0] >> 16;
  uchar *all = (uchar *)&s, *second = all + 8, *last = (uchar *)&s.n;
  uint sum = s.a[x[1] & 7];
  for (int j = 0; j < 8; j++)
    sum = sum * 3 + all[(x[j] & 15) + 4] + second[x[j] % 12] + last[-1 - (int)(x[j] & 15)];
  return sum;
}

uint words(const uint *x) {
  struct Words s;
  uint *all = (uint *)&s, *second = all + 4;
  for (int j = 0; j < 9; j++)
    all[j] = x[j & 7] + j;
  all[(x[0] & 7) + 1] = 77;
  uint sum = s.c + second[x[1] & 3] + second[-(int)(x[2] & 3)];
  for (int j = 0; j < 4; j++)
    sum = sum * 3 + s.m[(x[3] + j) & 3] * s.b[(x[4] + j) & 3];
  return sum;
}

uint structures(const uint *x) {
  struct Head s;
  s.n = x[0];
  for (int j = 0; j < 7; j++)
    s.v[j] = x[j + 1];
  struct Tail *other = (struct Tail *)&s;
  other->v[(x[0] & 3) + 1] += 9;
  other->n ^= 5;
  struct Head copy = s;
  copy.v[x[1] & 3] += s.v[x[2] & 3];
  uint sum = copy.n;
  for (int *at = copy.v + (x[3] & 3); at != copy.v + 7; at++)
    sum = sum * 3 + *at;
  return sum + s.n;
}

uint stacks(const uint *x) {
  struct Stack a, b;
  a.depth = b.depth = 0;
  for (int j = 0; j < 7; j++)
    push(x[j] & 1 ? &a : &b, x[j]);
  push(&a, 1);
  push(&b, 2);
  uint sum = a.depth * 8 + b.depth;
  while (a.depth > 0)
    sum = sum * 3 + pop(&a);
  return sum * 3 + pop(&b);
}

uint unions(const uint *x) {
  struct Mixed s;
  s.tag = x[0];
  for (int j = 0; j < 4; j++) {
    s.u.w[j] = x[j] * 0x1234567;
    s.n[j] = j;
  }
  s.u.b[x[0] & 15] = 3;
  s.u.s.h[x[1] % 6]++;
  s.n[x[2] & 3] += s.u.s.x & 15;
  uint sum = s.tag;
  for (int j = 0; j < 4; j++)
    sum = sum * 3 + s.u.w[j] * s.n[j];
  return sum;
}

kernel void flat_structures(global const uint *in, global uint *out) {
  const int id = get_global_id(0);
  uint x[8];
  for (int j = 0; j < 8; j++)
    x[j] = in[id * 8 + j];
  out[id * 5] = bytes(x);
  out[id * 5 + 1] = words(x);
  out[id * 5 + 2] = structures(x);
  out[id * 5 + 3] = stacks(x);
  out[id * 5 + 4] = unions(x);
}
