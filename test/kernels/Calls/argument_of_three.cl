// The fourth element of the last argument is padding, but the runtime writes it.
kernel void argument_of_three(global int *to, long3 v) {
  to[0] = (to[0] ^ 0x12345000) + (int)v.z;
}
