// Vectors in a constant buffer are operands in constant registers: a transform that loads no matrix.
// Run: out and in = one float4 for each work-item, m = 4 float4.

kernel void transform(global float4 *out, global const float4 *in, constant float4 *m)
{
    float4 v = in[get_global_id(0)];

    out[get_global_id(0)] = m[0] * v.x + m[1] * v.y + m[2] * v.z + m[3] * v.w;
}
