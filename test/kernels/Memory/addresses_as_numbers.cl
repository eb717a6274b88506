// Tables of addresses as integers: constant ones at program
// scope, and addresses of local memory in a private array.
constant int numbers[4] = {1000, 2000, 3000, 4000};
constant uintptr_t places[2] = {(uintptr_t)numbers, (uintptr_t)(numbers + 3)};

kernel void addresses_as_numbers(global int *out, global const int *pick) {
  const int i = get_global_id(0);
  local int squares[16];
  squares[i] = i * i;
  barrier(CLK_LOCAL_MEM_FENCE);
  uint table[32];
  for (int k = 0; k < 32; ++k)
    table[k] = (uint)(uintptr_t)(squares + (k & 15));
  out[i] = *(constant int *)places[pick[i] & 1] +
           *(local int *)(uintptr_t)table[pick[i]];
}
