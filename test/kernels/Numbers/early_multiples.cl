// Quotients of dividends just below a multiple of the divisor, which are the most difficult to round.
kernel void early_multiples(global uint *quotients, global uint *remainders,
                            global const uint *dividends, global const uint *divisors) {
  const int i = get_global_id(0);
  quotients[i] = dividends[i] / divisors[i];
  remainders[i] = dividends[i] % divisors[i];
}
