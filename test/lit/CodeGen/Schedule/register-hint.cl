// A hint for the number of registers that the scheduler aims at. It doesn't change results.
// RUN: kclc --link --chip k810v1 --print report --link-options=-kstr-register-footprint-hint=8 %S/../../../kernels/Numbers/nbody.cl | FileCheck %s --check-prefix=FEW
// RUN: kclc --link --chip k810v1 --print report %S/../../../kernels/Numbers/nbody.cl | FileCheck %s --check-prefix=MORE
// FEW: "# of full precision (4x32bits) GPR regs used": "{{[678]}}"
// MORE: "# of full precision (4x32bits) GPR regs used": "{{1.}}"
