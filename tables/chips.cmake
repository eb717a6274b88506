kclc_table(kclcFeatureNames FeatureNames.inc gen_features.py features.txt)
kclc_table(kclcChipTables ChipTables.inc gen_chips.py features.txt chips.txt)
