kclc_table(kclcChipTables ChipTables.inc gen_chips.py features.txt chips.txt)
