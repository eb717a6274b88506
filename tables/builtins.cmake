kclc_table(kclcBuiltinTables BuiltinTables.inc gen_builtins.py builtins.txt)
