// Debug information must not change the code, not even in blocks and functions near a size limit.
// RUN: kclc --link --output %t.plain %S/../../kernels/Memory/numbers_from_addresses.cl
// RUN: kclc -g --link --output %t.debug %S/../../kernels/Memory/numbers_from_addresses.cl
// RUN: cmp %t.plain %t.debug
