// Variables at program scope: tables, pointers into them, and local arrays.
constant int small[4] = {1, 4, 9, 16}, large[5] = {100, -200, 300, -400, 500};
constant struct {
  char name[10];
  short count;
  float weight;
} tables[2] = {{"small", 4, 0.5f}, {"large", 5, 2}};
global int answers[3] = {40, 41, 42};
constant char *words[] = {"four", "seventeen"};

int length(constant char *s) {
  int n = 0;
  while (s[n])
    n++;
  return n;
}

kernel void program_variables(global int *out, global const int *in) {
  local int found[16];
  int i = get_global_id(0), l = get_local_id(0), which = in[i] & 1, s = 0;
  constant int *table = which ? large : small;
  for (int k = 0; k < tables[which].count; k++)
    s += table[k] * (k + 1);
  found[l] = (int)(s * tables[which].weight);
  barrier(CLK_LOCAL_MEM_FENCE);
  out[i] = found[15 - l] + answers[i % 3] +
           length(tables[which].name + i % 5) * 1000 +
           length(words[i & 4 ? 0 : 1]);
}
