//===- Infrastructure.h - What has to exist before any request --*- C++ -*-===//

#ifndef KCLC_DRIVER_INFRASTRUCTURE_H
#define KCLC_DRIVER_INFRASTRUCTURE_H

namespace llvm {

/// Registers targets and passes. The registries are locked while they change,
/// which no request may do: it could be ended there and leave them locked.
void initializeInfrastructure();

/// Whether anybody has called it.
bool hasInfrastructure();

} // namespace llvm

#endif // KCLC_DRIVER_INFRASTRUCTURE_H
