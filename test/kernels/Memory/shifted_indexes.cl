// The multiplication by the size of an element shifts the high bits out of the index.
kernel void shifted_indexes(global uint *Out, global const uint *In) {
  const int Id = get_global_id(0);
  Out[Id] = 10 * In[(In[Id] << 31) & 3] + In[(In[Id] << 1) & 3];
}
