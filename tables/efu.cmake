kclc_table(kclcEFUTables EFUTables.inc gen_efu.py efu.txt)
