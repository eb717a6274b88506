// Quotients by constants are exact if they are integers: 180 / 60.0f is neither more nor less than 3.
// Equal dividends of different types have equal quotients.
// Run: out = 6 ints for each work-item, which are all equal to its count.
int exact(float quotient) { return quotient == rint(quotient) ? (int)quotient : -1; }

kernel void whole_quotients(global int *out, global const int *counts)
{
    size_t i = get_global_id(0);
    int n = counts[i];
    out[6 * i] = exact(60 * n / 60.0f);
    out[6 * i + 1] = (int)half_divide(-1920 * n, -1920.0f);
    float3 q = (float3)(26, -61, 438) * n / (float3)(13, 61, 219);
    out[6 * i + 2] = exact(q.x) == -2 * exact(q.y) && q.x == q.z ? exact(-q.y) : -1;
    float x = 0.9375f * n;
    x /= 0.9375f;
    out[6 * i + 3] = exact(x);
    out[6 * i + 4] = exact(61 * n / 61.0f);
    uchar pixel = n;
    out[6 * i + 5] = pixel / 255.0f == n / 255.0f ? n : -1;
}
