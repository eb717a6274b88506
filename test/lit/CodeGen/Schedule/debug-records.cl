// Regions that are scheduled several times because of their register pressure remain complete if a
// debug instruction ends up last.
// RUN: kclc --link --chip=d220v1 -g --print=log \
// RUN:   --link-options="-g -kstr-register-footprint=12" \
// RUN:   %S/../../../kernels/Numbers/converted_constants.cl
