// Checksums that shift a register bit by bit, as people write them: both directions, several widths, and a value between
// two steps that has another user.
uint crc32(global const uchar *data, uint size)
{
    uint crc = 0xffffffff;
    for (uint i = 0; i < size; ++i) {
        crc ^= data[i];
        for (int bit = 0; bit < 8; ++bit)
            crc = crc & 1 ? crc >> 1 ^ 0xedb88320 : crc >> 1;
    }
    return ~crc;
}

ushort crc16(global const uchar *data, uint size)
{
    ushort crc = 0xffff;
    for (uint i = 0; i < size; ++i) {
        crc ^= (ushort)data[i] << 8;
        for (int bit = 0; bit < 8; ++bit)
            if (crc & 0x8000)
                crc = crc << 1 ^ 0x1021;
            else
                crc <<= 1;
    }
    return crc;
}

uchar crc8(global const uchar *data, uint size)
{
    uchar crc = 0;
    for (uint i = 0; i < size; ++i) {
        crc ^= data[i];
        for (int bit = 0; bit < 8; ++bit) {
            bool lost = crc >> 7;
            crc <<= 1;
            if (lost)
                crc ^= 0x31;
        }
    }
    return crc;
}

ulong crc64(global const uchar *data, uint size)
{
    ulong crc = 0;
    for (uint i = 0; i < size; ++i) {
        crc ^= (ulong)data[i] << 56;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc << 1 ^ (0x42f0e1eba9ea3693 & -(crc >> 63));
    }
    return crc;
}

uint feedback(uint x)
{
    uint middle = 0;
    for (int i = 0; i < 12; ++i) {
        x = x >> 1 ^ (x & 1) * 0xa3000000;
        if (i == 5)
            middle = x;
    }
    return x + middle;
}

kernel void checksums(global uint *out, global const uchar *data)
{
    uint i = get_global_id(0);
    ulong wide = crc64(data + i, 16);
    out += i * 6;
    out[0] = crc32(data + i, 9);
    out[1] = crc16(data + i, i);
    out[2] = crc8(data + i, i);
    out[3] = wide;
    out[4] = wide >> 32;
    out[5] = feedback(i * 2654435761u);
}
