// Loops that read a table and count odd numbers, with one induction variable for both.
constant short Short[34] = {3, 1, 4, 1, 5, 9, 2, 6, 5, 3, 5, 8, 9, 7, 9, 3, 2, 3, 8, 4, 6, 2, 6, 4, 3, 3, 8, 3, 2, 7, 9, 5, 0, 2};
constant int Word[34] = {3, 1, 4, 1, 5, 9, 2, 6, 5, 3, 5, 8, 9, 7, 9, 3, 2, 3, 8, 4, 6, 2, 6, 4, 3, 3, 8, 3, 2, 7, 9, 5, 0, 2};

kernel void odd_factors(global int *Out) {
  const int Id = get_global_id(0), Last = 26 + Id;
  int A = 0, B = 0;
  #pragma nounroll
  for (int I = 1; I <= Last; ++I)
    A = A < 2 * I - 7 ? A + Short[I - 1] : A ^ (2 * I - 7);
  #pragma nounroll
  for (int I = 1; I <= Last; ++I)
    B = B < 4 * I - 7 ? B + Word[I - 1] : B ^ (4 * I - 7);
  Out[Id] = A;
  Out[8 + Id] = B;
}
