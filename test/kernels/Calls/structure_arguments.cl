// Structures as arguments of a kernel that branches in its first statement.
typedef struct {
  int a, b;
} pair;

kernel void structure_arguments(pair p, global int *out) {
  int known = p.a && out[get_global_id(0)] & 2;
  int table[5] = {p.b, };
  out[get_global_id(0)] = 10 * known + table[get_global_id(0) % 5];
}
