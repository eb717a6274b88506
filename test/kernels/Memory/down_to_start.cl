// Loops that run down to the start of an array, and compare the pointer with the start, or with the
// address of the element before it.
struct Triple {
  int a[3];
};
struct Polygon {
  struct Triple corners[4];
};

__attribute__((noinline)) int add_corners(int id) {
  struct Polygon polygon;
  for (int i = 0; i < 12; ++i)
    polygon.corners[i / 3].a[(i + id) % 3] = i;
  int sum = 0;
  for (struct Triple *t = polygon.corners + 3; t >= polygon.corners; --t)
    sum = 3 * sum + t->a[id % 3];
  return sum;
}

// Rows that are longer than all memory below them.
__attribute__((noinline)) int add_rows(int width, int id) {
  int table[540];
  for (int i = 0; i < 540; ++i)
    table[i] = i ^ id;
  int sum = 0;
  for (int *row = table + 540 - width; row >= table; row -= width)
    sum = 3 * sum + row[id];
  return sum;
}

kernel void down_to_start(global int *out, int n) {
  const int id = get_local_id(0);
  local int shared[8];
  struct Triple triples[9];
  int own[8];
  char text[5];
  shared[id] = id * id + 1;
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int i = 0; i < 8; ++i)
    own[i] = shared[i] + id;
  for (int i = 0; i < 9; ++i)
    triples[i].a[id % 3] = own[i & 7] * i;
  for (int i = 0; i < 5; ++i)
    text[i] = n * i;
  text[id % 5] = id;
  int sum = 0;
#pragma unroll 2
  for (char *c = text + 5; c > text;)
    sum = 3 * sum + *--c;
#pragma unroll 1
  for (local int *t = shared + n; t > shared; --t)
    sum = 3 * sum + *t;
#pragma unroll 1
  for (int *t = own + n; t > own; --t)
    sum = 3 * sum + *t;
#pragma unroll 1
  for (struct Triple *t = triples + n; t >= triples; --t)
    sum = 3 * sum + t->a[id % 3];
  // Rows of four, and a pointer that is indexed from 1.
#pragma unroll 1
  for (int *row = own + 4; row >= own; row -= 4)
    sum = 3 * sum + row[id & 3];
  for (int *first = own - 1, i = 1; i <= 8; ++i)
    sum = 3 * sum + first[i];
  out[id] = sum + add_corners(id) + add_rows(30 * n, id);
}
