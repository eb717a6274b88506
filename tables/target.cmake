# The target description: tables -> TableGen records -> LLVM's tables.
kclc_table(kclcOpcodes KGPUOpcodes.inc gen_opcodes.py opcodes.txt)
kclc_table(kclcProperties KGPUProperties.inc gen_properties.py opcodes.txt)
kclc_table(kclcFamilies KGPUFamilies.inc gen_families.py families.txt
           opcodes.txt)
kclc_table(kclcLayouts KGPULayouts.inc gen_layouts.py opcodes.txt)
kclc_table(kclcInstructionRecords KGPUInstructions.td gen_instructions.py
           opcodes.txt)
kclc_table(kclcMnemonics KGPUMnemonics.inc gen_mnemonics.py mnemonics.txt
           opcodes.txt)
kclc_table(kclcAsmMatches AsmMatches.inc gen_matches.py mnemonics.txt
           opcodes.txt)
kclc_table(kclcRegisterNames KGPURegisterNames.inc gen_register_names.py
           registers.txt)
kclc_table(kclcRegisterRecords KGPURegisters.td gen_registers.py registers.txt)

# kclc_tblgen(KIND SOURCE RECORDS...): runs `llvm-tblgen -gen-KIND` on a file
# of lib/CodeGen/Target that includes these generated RECORDS.
function(kclc_tblgen KIND SOURCE)
  set(FOLDER ${PROJECT_SOURCE_DIR}/lib/CodeGen/Target)
  set(TABLES ${PROJECT_BINARY_DIR}/tables)
  set(OUT ${TABLES}/KGPU-${KIND}.inc)
  add_custom_command(OUTPUT ${OUT}
    COMMAND ${LLVM_TBLGEN} -gen-${KIND} -write-if-changed -I ${LLVM_INCLUDE_DIR}
            -I ${FOLDER} -I ${TABLES} ${FOLDER}/${SOURCE} -o ${OUT}
    DEPENDS ${FOLDER}/KGPU.td ${FOLDER}/${SOURCE} ${ARGN} VERBATIM)
  set(TABLEGEN_TABLES ${TABLEGEN_TABLES} ${OUT} PARENT_SCOPE)
endfunction()
set(REGISTERS ${PROJECT_BINARY_DIR}/tables/KGPURegisters.td)
set(INSTRUCTIONS ${PROJECT_BINARY_DIR}/tables/KGPUInstructions.td)
kclc_tblgen(register-info KGPU.td ${REGISTERS})
kclc_tblgen(subtarget KGPU.td ${REGISTERS})
kclc_tblgen(callingconv KGPU.td ${REGISTERS})
kclc_tblgen(instr-info KGPUInstrInfo.td ${REGISTERS} ${INSTRUCTIONS})
add_custom_target(kclcTargetTables DEPENDS ${TABLEGEN_TABLES})
add_dependencies(kclcTargetTables kclcAsmMatches kclcFamilies kclcLayouts
                 kclcMnemonics kclcOpcodes kclcProperties kclcRegisterNames
                 kclcStartValues)
