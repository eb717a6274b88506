# Global variables in registers.
kclc_table(kclcSymbolTables Symbols.inc gen_symbols.py symbols.txt)
kclc_table(kclcStartValues StartValues.inc gen_start_values.py start-values.txt)
