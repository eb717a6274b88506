// If-conversion in loops: short branches, and switches that only select values.
int choose(int k)
{
    switch (k) {
    case 5: case 6: case 7: return 70;
    case 0: return 3;
    case -2: case 12: return -5;
    default: return 9;
    }
}

kernel void short_arms(global int *out, global const int *in)
{
    int i = get_global_id(0), mine = in[i];
    int rank = 0, first = -9, second = -9, words = 0, chosen = 0;
    bool inside = false;
    float sum = -0.0f, inverses = 0;

    for (int j = 0; j < 16; ++j) {
        int x = in[j];
        char c = x + i;
        // Two conditions branch to the same block.
        if (x < mine || (x == mine && j < i))
            ++rank;
        // Each path has other incoming values.
        if (x > first) {
            second = first;
            first = x;
        } else if (x > second) {
            second = x;
        }
        if (c == 9 || c == 10 || c == 3)
            inside = false;
        else if (!inside) {
            inside = true;
            ++words;
        }
        chosen = 3 * chosen + choose(x - i);
        // If nothing is added, the sum keeps even the sign of zero.
        if (x > 6 + i)
            sum += x * 0.5f;
        // The quotient is infinite for lanes that don't take the branch.
        if (x != mine)
            inverses += 8.0f / ((x - mine) & -(x - mine));
    }
    out[8 * i] = rank;
    out[8 * i + 1] = first;
    out[8 * i + 2] = second;
    out[8 * i + 3] = words;
    out[8 * i + 4] = chosen;
    out[8 * i + 5] = as_int(sum);
    out[8 * i + 6] = as_int(inverses);
}
