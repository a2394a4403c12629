// A library with an instruction set.

#include "decode/services/instruction_set_services.h"

extern "C" __attribute__((visibility("default"))) zelk::InstructionSetServices* GetInstructionSetServices()
{
    return &zelk::neonInstructionSetServices();
}
