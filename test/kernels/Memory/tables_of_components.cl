// Tables of vectors whose components are set one by one, beside an array of other vectors.
kernel void tables_of_components(global int *to, global const int *from, int n) {
  int id = get_global_id(0), sum = 0;
  short4 s[5];
  s[0].x = 1; s[0].y = -6; s[0].z = 3;
  s[1].x = 8; s[1].y = 13; s[1].z = 5;
  s[2].x = 15; s[2].y = 20; s[2].z = -7;
  s[3].x = 22; s[3].y = 4; s[3].z = 9;
  s[4].x = 6; s[4].y = 11; s[4].z = 2;
  uint4 t[4];
  t[0].y = 3; t[0].w = 1;
  t[1].y = 5; t[1].w = 70000;
  t[2].y = 7; t[2].w = 4;
  t[3].y = 11; t[3].w = 9;
  int4 v[16];
  for (int i = 0; i < 16; ++i)
    v[i] = from[id + i] + (int4)(0, 1, 2, 3);
  for (int i = 0; i < n; ++i) {
    int x = from[id + i] % 5;
    v[i & 15] += v[(i + 1) & 15] * s[x].z;
    sum += s[x].x * t[i & 3].y + s[x].y * t[x & 3].w;
  }
  to[id] = sum + v[id & 15].x + v[id & 15].w;
}
