// A generic pointer to the end of local memory remains a local one.
kernel void pointers_to_end(global int *out, local int *in, int size) {
  const int id = get_local_id(0);
  in[id] = id + 1;
  barrier(CLK_LOCAL_MEM_FENCE);
  int *end = in + size;
  if (out[id])
    end = out;
  local int *localEnd = to_local(end);
  int sum = 0;
  for (int *at = in; at != end; ++at)
    sum += *at;
  out[id] = localEnd ? sum + (localEnd == in + size) : -1;
}
