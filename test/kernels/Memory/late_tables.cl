// A table after others, indexed by an induction variable that starts far from 0.
constant int First[240] = {3, 1, 4, 1, 5, 9, 2, 6};
constant int Second[240] = {2, 7, 1, 8, 2, 8, 1, 8};
constant short Last[28] = {0, 37, 148, 333, 592, 925, 323, 804, 350, 979, 673, 441, 283, 199, 189, 253, 391, 603, 889, 240, 674, 173, 755, 402, 123, 927, 796, 739};

kernel void late_tables(global int *Out) {
  const int Id = get_global_id(0);
  int Sum = First[Id] + Second[Id];
  #pragma nounroll
  for (int I = 250; I < 270 + Id; ++I)
    Sum = (3 * Sum + Last[I - 250]) % (2 * I + 1);
  Out[Id] = Sum;
}
