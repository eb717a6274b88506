kclc_table(kclcAssemblyText AssemblyText.inc gen_assembly.py assembly.txt)
