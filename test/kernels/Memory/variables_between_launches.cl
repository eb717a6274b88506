// Variables at program scope keep their values from one kernel to the next.
typedef struct {
  int sum;
  float parts[3];
  global int *next;
} Node;
global int counter = 5, table[8] = {1, 2, 3};
global int *where = &table[2];
// Indexed from 1.
global int *places = table - 1;
static global Node head = {7, {1.5f, 2.5f}, &counter};
int countCalls(void) {
  static int calls = 100;
  return atomic_inc((volatile global int *)&calls);
}
kernel void change(void) {
  int id = get_global_id(0);
  atomic_add(&table[id & 7], id);
  if (id == 0) {
    counter += 10;
    *where += 1000;
    places[8] += 1;
    head.parts[2] = head.parts[0] + head.parts[1];
    head.sum += *head.next;
  }
  countCalls();
}
kernel void report(global int *out) {
  for (int i = 0; i < 8; i++)
    out[i] = table[i];
  out[8] = counter;
  out[9] = head.sum;
  out[10] = head.parts[2] * 4;
  out[11] = countCalls();
  out[12] = *where;
}
