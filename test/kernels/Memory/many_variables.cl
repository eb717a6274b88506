// More variables and tables than there are constant registers for addresses.

#define VARIABLE(N)                                                            \
  constant char Table##N[5] = {N, N + 1, N + 2, N + 3, N + 4};                 \
  global long Variable##N = N * N;                                             \
  global long *global Pointer##N = &Variable##N;
#define ELEMENT(N) +N * (Table##N[Index] + *Pointer##N)

#define TEN(DO, N)                                                             \
  DO(N##0) DO(N##1) DO(N##2) DO(N##3) DO(N##4)                                 \
  DO(N##5) DO(N##6) DO(N##7) DO(N##8) DO(N##9)
#define ALL(DO) TEN(DO, 1) TEN(DO, 2) TEN(DO, 3) TEN(DO, 4) TEN(DO, 5)

ALL(VARIABLE)

constant sampler_t Nearest = CLK_FILTER_NEAREST | CLK_ADDRESS_CLAMP;

kernel void many_variables(global int *Out, read_only image2d_t Image) {
  const int Index = get_global_id(0) % 5;
  Out[get_global_id(0)] =
      read_imagei(Image, Nearest, (int2)(Index, 0)).x ALL(ELEMENT);
}
