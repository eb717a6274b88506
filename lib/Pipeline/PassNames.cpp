//===- PassNames.cpp - Check the names of passes in options ---------------===//

#include "Pipeline/PassNames.h"
#include "llvm/PassRegistry.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

void KGPU::warnOfUnknownPasses(raw_ostream &Log) {
  for (const StringRef Option :
       {"print-before", "print-after", "irpressure-after"})
    for (const std::string &Name : *static_cast<cl::list<std::string> *>(
             cl::getRegisteredOptions().lookup(Option)))
      if (!PassRegistry::getPassRegistry()->getPassInfo(StringRef(Name)))
        Log << "warning: -" << Option << ": no pass is called '" << Name
            << "'\n";
}
