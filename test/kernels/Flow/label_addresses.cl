// Jumps to labels by their addresses, and assembly whose constraints offer several places for an operand.
kernel void label_addresses(global int *out, global const int *steps) {
  const __typeof__(&&add) ways[] = {&&add, &&twice, &&end};
  const int x = get_global_id(0);
  int value = x, next = 0;
  goto *ways[steps[x & 3]];
add:
  value += 5;
  next = 1;
  goto *ways[next + (value & 1)];
twice:
  __asm__("add.s %0, %0, %1;(rpt5)nop" : "+rm"(value) : "g"(value));
end:
  out[x] = value;
}
