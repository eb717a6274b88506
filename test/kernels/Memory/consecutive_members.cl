// Private structures whose array members are accessed as a single array through a pointer.
struct Matrix { int tag; int x[4], y[4], z[4]; int n; };
struct Planes { uchar red[2][3], green[2][3], blue[2][3]; short size; };

int sum(const int *row, int count) {
  int total = 0;
  for (int j = 0; j < count; j++)
    total = total * 3 + row[j];
  return total & 0xffff;
}

kernel void consecutive_members(global const int *in, global int *out, int n) {
  const int id = get_global_id(0);
  struct Matrix m;
  struct Planes p;
  m.tag = id;
  m.n = n;
  p.size = n;
  for (int j = 0; j < 4; j++) {
    m.x[j] = in[id + j];
    m.y[j] = in[id + j + 4];
    m.z[j] = in[id + j + 8];
  }
  for (int j = 0; j < 6; j++) {
    p.red[j / 3][j % 3] = in[id + j];
    p.green[j / 3][j % 3] = in[id + j + 6];
    p.blue[j / 3][j % 3] = in[id + j + 12];
  }
  int *row = m.x;
  row[in[id] % n]++;
  out[id * 4] = sum(m.x, n) + m.tag;
  out[id * 4 + 1] = sum(m.y, n - 4) + m.n;
  uchar *bytes = &p.red[0][0];
  for (int j = 0; j < n + 6; j++)
    bytes[j] += bytes[(j * 5) % 18];
  out[id * 4 + 2] = p.green[id & 1][id % 3] + p.blue[id & 1][id % 3] * 256;
  out[id * 4 + 3] = bytes[in[id] % 18] + p.size;
}
