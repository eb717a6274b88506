// Work-items exchange values at the end of local
// memory, after variables with an odd number of bytes.
kernel void exchange_at_end(global uint *Out) {
  local uchar Many[28669], First, Second;
  const uint Id = get_local_id(0);
  for (uint I = Id; I < 28669; I += 128)
    Many[I] = I * 7;
  if (Id == 0) {
    First = Out[0];
    Second = Out[1];
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  Out[Id] = work_group_reduce_add((ulong)Many[Id] << 30) >> 30;
  Out[Id] += First + 3 * Second + 5 * Many[28668 - Id];
}
