// Work-items store to separate elements of the same
// vector, and don't change the other elements.
kernel void changed_elements(global int4 *to, global int8 *wide, global short4 *narrow,
                             global const int *from) {
  const int i = get_global_id(0), g = i / 2;
  const int4 v = (int4)(from[i], from[i + 1], from[i + 2], from[i + 3]);
  if (i & 1)
    to[g].w += v.x;
  else
    to[g].xyz = v.yzw;

  // Two groups, and one in a different order.
  wide[i].s0167 = v;
  wide[i].s43 += v.xy;
  narrow[i].yw = convert_short2(v.zx);

  // Another store modifies the vector in between.
  int4 old = to[g + 8];
  ((global int *)&to[g + 8])[i & 1] = 7;
  old.z = v.x;
  if (i == 6)
    to[g + 8] = old;
  narrow[i][from[i] & 3] += 1;

  // A vector of three has space for a fourth element.
  global int3 *three = (global int3 *)&to[16];
  three[i].y = v.w;
}
