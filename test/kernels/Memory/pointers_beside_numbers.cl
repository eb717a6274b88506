// Addresses of private and local arrays are compared with integers that aren't addresses, and with
// each other: -4095 and all larger values are errors.
typedef struct {
  int value;
} Node;

int get(const Node *p) { return (size_t)p >= (size_t)-4095 ? -1 : p->value; }

// Every third node doesn't exist.
Node *find(Node *all, int key) { return key % 3 ? &all[key] : (Node *)-1; }

uint sum(local const int *from, local const int *to) {
  uint all = 0;
  do
    all = all * 3 + *from;
  while (++from < to);
  return all;
}

kernel void pointers_beside_numbers(global uint *out, int five) {
  const int i = get_global_id(0);
  Node own = {i + 10};
  local Node shared;
  shared.value = 20;
  local int row[16];
  row[i] = i;
  row[i + 8] = i + 8;
  barrier(CLK_LOCAL_MEM_FENCE);
  out[i * 8] = get(&own);
  out[i * 8 + 1] = get(&shared);
  out[i * 8 + 2] = ((size_t)&shared < (size_t)-16) + 2 * ((size_t)&own < (size_t)-16);

  int table[16];
  table[five] = i;
  const size_t first = (size_t)table, later = first + 12;
  out[i * 8 + 3] = (first < later) + 2 * (first == later) + 4 * ((first ^ later) == 0);
  out[i * 8 + 4] = table[five];

  const size_t start = (size_t)row;
  uint all = 0;
  for (size_t at = start; at != start + 64; at += 4)
    all = all * 3 + *(local int *)at;
  out[i * 8 + 5] = all;
  out[i * 8 + 6] = sum(row, row + 16);

  local Node nodes[8];
  nodes[i].value = i + 30;
  barrier(CLK_LOCAL_MEM_FENCE);
  const Node *found = find(nodes, i);
  out[i * 8 + 7] = found == (Node *)-1 ? 1 : found->value;
  local Node *mark = i & 1 ? (local Node *)-1 : 0;
  out[i * 8 + 7] += 100 * (mark == 0) + 200 * (mark == (local Node *)-1);
}
