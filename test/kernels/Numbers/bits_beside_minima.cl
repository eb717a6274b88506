// A variable contains either the bits of an integer or a
// minimum of floats. The integer's bits must not change.
enum { Load, ToFloat, Largest, Product };

/// An interpreter whose only register contains integers and floats.
static float interpret(global const int2 *code, int length, float x) {
  float r = 0;
  for (int at = 0; at < length; at++) {
    const int operand = code[at].y;
    switch (code[at].x) {
    case Load:
      r = as_float(operand);
      break;
    case ToFloat:
      r = (float)as_int(r);
      break;
    case Largest:
      r = fmax(r, x);
      break;
    case Product:
      r *= operand;
      break;
    }
  }
  return r;
}

kernel void bits(global float *out, global const float *x,
                 global const int2 *code) {
  const int i = get_global_id(0), n = get_global_size(0), kind = i % 3;
  const float a = x[i], b = x[i ^ 1], count = as_float(i + 1);
  out[i] = kind < 1 ? fmin(a, b) : kind < 2 ? fmax(a, b) : count;

  float r = count;
  if (kind) {
    r = 0;
    for (int k = 0; k < kind; k++)
      r = fmax(r, x[k]);
  }
  out[i + n] = r;

  // Some loops end before the first comparison.
  r = count;
  for (int k = i; x[k] < 3; k++)
    r = fmax(r, x[k]);
  out[i + 2 * n] = r;

  r = count;
  for (int k = 0; k < n; k++)
    if (kind == 1)
      r = fmin(x[k], k ? r : x[k]);
    else if (kind == 2 && k == i)
      r = as_float(k);
  out[i + 3 * n] = r;

  out[i + 4 * n] = interpret(code, i, a);
}
