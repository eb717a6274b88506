// How many registers the scheduler aims at: a hint, which leaves results alone.
// RUN: kclc --link --chip k810v1 --print report --link-options=-kstr-register-footprint-hint=8 %S/../../../kernels/Numbers/nbody.cl | FileCheck %s --check-prefix=FEW
// RUN: kclc --link --chip k810v1 --print report %S/../../../kernels/Numbers/nbody.cl | FileCheck %s --check-prefix=MORE
// FEW: "# of full precision (4x32bits) GPR regs used": "{{[78]}}"
// MORE: "# of full precision (4x32bits) GPR regs used": "{{1.}}"
