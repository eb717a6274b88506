# Keywords, operations and diagnostics of the assembler.
kclc_table(kclcAssemblerWords AssemblerWords.inc gen_words.py words.txt)
kclc_table(kclcAssemblerModifiers AssemblerModifiers.inc gen_modifiers.py
           modifiers.txt)
kclc_table(kclcAssemblerOperations AssemblerOperations.inc gen_operations.py
           assembly.txt operations.txt)
kclc_table(kclcAssemblerDiagnostics AssemblerDiagnostics.inc gen_diagnostics.py
           diagnostics.txt)
