//===- Version.h - The compiler's version -----------------------*- C++ -*-===//

#ifndef KCLC_SUPPORT_VERSION_H
#define KCLC_SUPPORT_VERSION_H

constexpr char CompilerVersion[] = "E031.47.18.39";

#endif // KCLC_SUPPORT_VERSION_H
