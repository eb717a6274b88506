// Quotients whose divisors are products with a denormal reciprocal, though that of a square root or
// an integer alone never is.
kernel void far_divisors(global float *o, global const float *p, long n) {
  float x = p[0], root = sqrt(p[1]), other = sqrt(p[2]), number = n;
  o[0] = x / (root * other * 2);
  o[1] = x / (root * number * 2);
  o[2] = x / (number * number * 4);
  o[3] = x / (root * 0x1p64f);
  o[4] = x / (root * other + root * other);
  o[5] = x / (root * 0x1p62f);
}
