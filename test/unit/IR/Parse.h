#ifndef KCLC_TEST_UNIT_IR_PARSE_H
#define KCLC_TEST_UNIT_IR_PARSE_H

#include "IR/KContext.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

/// Parses IR text. Syntax errors fail the test.
inline std::unique_ptr<llvm::Module> parse(llvm::KContext &Context,
                                           const std::string &Text) {
  llvm::SMDiagnostic Error;
  auto M = llvm::parseAssemblyString(Text, Error, Context);
  EXPECT_TRUE(M) << Error.getLineContents().str() << '\n'
                 << Error.getMessage().str();
  return M;
}

#endif // KCLC_TEST_UNIT_IR_PARSE_H
