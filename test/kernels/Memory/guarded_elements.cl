// An index that is out of bounds is used speculatively, before it is tested.
kernel void guarded_elements(global uint *out, global const uint *places,
                             uint offset) {
  const size_t i = get_global_id(0);
  uint4 four = (uint4)(1, 2, 3, 4) + offset;
  if (places[i] < 4)
    four[places[i]] = 100;
  ushort8 halves = (ushort8)(8, 9, 10, 11, 12, 13, 14, 15) + (ushort)offset;
  if (places[i + 1] < 8)
    halves[places[i + 1]] = 300;
  uint3 three = (uint3)(5, 6, 7) + offset;
  const uint fromThree = places[i + 2] < 3 ? three[places[i + 2]] : 0;
  const uint8 table = (uint8)(3, 1, 4, 1, 5, 9, 2, 6);
  const uint fromTable = places[i + 3] < 8 ? table[places[i + 3]] : 0;
  uint array[16], sum = 0;
  for (uint j = 0; j < 16; ++j)
    array[j] = j * offset;
  if (places[i + 4] < 16)
    array[places[i + 4]] = 400;
  for (uint j = 0; j < 16; ++j)
    sum = sum * 3 + array[j];

  global uint *result = out + 11 * i;
  vstore4(four, 0, result);
  vstore4(as_uint4(halves), 0, result + 4);
  result[8] = fromThree;
  result[9] = fromTable;
  result[10] = sum;
}
