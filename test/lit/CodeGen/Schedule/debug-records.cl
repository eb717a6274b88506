// Regions that are scheduled several times, as their values need too many
// registers, stay whole where a debug record comes to stand last.
// RUN: kclc --link --chip=d220v1 -g --print=log \
// RUN:   --link-options="-g -kstr-register-footprint=12" \
// RUN:   %S/../../../kernels/Numbers/converted_constants.cl
