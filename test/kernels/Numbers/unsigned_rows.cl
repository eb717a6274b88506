// The row above an index that exceeds the largest int: row and column are ints, and so is the
// result, but not the index itself.
kernel void unsigned_rows(global int *to, global const uint *from, uint width) {
  const int i = get_global_id(0);
  const int row = from[i] / width, column = from[i] % width;
  to[2 * i] = (row - 1) * (int)width + column < 0;
  const int twelve = from[i] / 12, rest = from[i] % 12;
  to[2 * i + 1] = (twelve - 1) * 12 + rest < 0;
}
