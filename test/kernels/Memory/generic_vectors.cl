// Reads vectors and structures through pointers whose memory is only known at
// run time.
typedef struct {
  int first;
  short others[6];
} Record;

kernel void generic_vectors(global int *out, global int *in,
                            global const int *which) {
  local int tile[8] __attribute__((aligned(16)));
  int own[8] __attribute__((aligned(16)));
  for (int i = 0; i < 8; ++i) {
    tile[i] = 200 + i;
    own[i] = 300 + i;
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  int *const places[3] = {in, tile, own};
  const int item = get_global_id(0);
  int *from = places[which[item]];
  vstore4(((int4 *)from)[1].wzyx, 2 * item, out);
  *(global Record *)(out + 8 * item + 4) = *(Record *)from;
}
