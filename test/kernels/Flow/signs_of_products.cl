// Both products of a loop fit into their type, but their difference doesn't.
kernel void signs_of_products(global int *out, int n) {
  for (int sign = -1; sign <= 1; sign += 2) {
    char product = sign * 100;
    if (product < 0)
      out[sign + 1] = n + 1;
    else
      out[sign + 2] = n + 2;
  }
  for (int bit = 1; bit >= 0; --bit) {
    uint product = (uint)bit << 31;
    if (product == 0)
      out[bit + 4] = n;
    else
      out[bit + 5] = n + product;
  }
}
