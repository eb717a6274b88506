// Comparisons that stop at the first difference, of bytes that are loaded later in any case; also
// with a store in between, and with an early exit.
kernel void searched_text(global int *out, global const char *text, global char *marks) {
  const int i = get_global_id(0);
  const char word[4] = {'a', 'b', 'a', 'c'};
  int found = 0, last = 0, steps = 0;
  for (int k = 0; k < 13; k++) {
    int j;
    for (j = 0; j < 4; j++)
      if (text[i * 16 + k + j] != word[j])
        break;
    if (j == 4)
      found++, last = k;
    steps += j;
  }
  out[i * 4] = found * 16 + last;
  out[i * 4 + 1] = steps;

  global char *own = marks + i * 8;
  int changed = 0;
  for (int k = 0; k < 7; k++) {
    if (own[k] == 'a')
      own[k + 1] = 'b';
    changed = changed * 2 + (own[k + 1] == 'b');
  }
  out[i * 4 + 2] = changed;

  int sum = 0;
  for (int k = 0; k < 6; k++) {
    if (text[i * 16 + k] == 'b') {
      if (text[i * 16 + k + 1] == 'b')
        return;
      sum += text[i * 16 + k + 2];
    }
    sum = sum * 3 + text[i * 16 + k + 1];
  }
  out[i * 4 + 3] = sum;
}
