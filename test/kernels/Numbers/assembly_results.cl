// Inline assembly that defines long vectors and stores to memory, and reads constant registers.

int8 add_one(int8 v) {
  int8 r;
  __asm__("(rpt3)add.s %0.x, (r)%1.x, 1;\n\t"
          "(rpt3)add.s %0.s4, (r)%1.s4, 1"
          : "=&r"(r)
          : "r"(v));
  return r;
}

// Half of a result is stored to memory, the other half is an operand of the next statement.
long8 swap_words(long8 v) {
  __asm__("xor.b %0.x, %0.x, %0.s!<15>;(rpt5)nop;"
          "xor.b %0.s!<15>, %0.x, %0.s!<15>;(rpt5)nop;"
          "xor.b %0.x, %0.x, %0.s!<15>"
          : "+r"(v));
  return v;
}

void store(global int *to, int value) {
  __asm__("stg.s32 g[%0], %1, 1" : "=m"(*to) : "r"(value));
}

kernel void assembly_results(global int *out, global const int8 *in,
                             constant int *table, int k) {
  const int id = get_global_id(0);
  global int *o = out + id * 32;
  int8 v = in[id];
  int8 w = add_one(v);
  vstore4(w.lo, 0, o);
  vstore4(add_one(w).hi, 1, o);
  vstore8(v.s76543210 + w, 1, o);

  long8 wide = swap_words(convert_long8(v) + ((long)id << 32));
  o[16] = wide.s0;
  o[17] = wide.s0 >> 32;
  o[18] = wide.s7;
  o[19] = wide.s7 >> 32;
  o[20] = wide.s3;

  store(o + 21, k + id);
  o[22] = o[21] * 2;

  int sum;
  __asm__("add.s %0, %1, %2" : "=r"(sum) : "r"(id), "c"(table[3]));
  o[23] = sum;
  __asm__("add.s %0, %1, %2" : "=r"(sum) : "r"(id), "c"(table[id % 4]));
  o[24] = sum;
}
