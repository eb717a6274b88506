// Small variables occupy all local memory that a large array leaves.
kernel void full_local_memory(global uint *Out) {
  local uint Many[8187], Lowest, Highest;
  local ushort Sum, Product;
  local uint Last, Next;
  const uint Id = get_local_id(0);
  for (uint I = Id; I < 8187; I += 4)
    Many[I] = I * I;
  if (Id == 0) {
    Lowest = Out[0];
    Highest = Out[1];
    Sum = Out[2] + Out[3];
    Product = Out[2] * Out[3];
    Last = Out[3];
    Next = Out[2];
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  Out[Id] = Many[8186 - Id] + Lowest + 3 * Highest + 5 * Sum + 7 * Product +
            11 * Last + 13 * Next;
}
