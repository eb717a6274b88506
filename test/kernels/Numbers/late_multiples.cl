// Quotients of the largest dividends, by divisors that have a multiple just above 2^32.
kernel void late_multiples(global uint *quotients, global uint *remainders,
                           global const uint *divisors, uint last) {
  const int i = get_global_id(0);
  const uint dividend = last - i / 32, divisor = divisors[i % 32];
  quotients[i] = dividend / divisor;
  remainders[i] = dividend % divisor;
}
