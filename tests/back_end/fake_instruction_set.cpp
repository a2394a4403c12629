// A library that tests load for a further instruction set. It has the built-in one.

#include "decode/services/instruction_set_services.h"

extern "C" __attribute__((visibility("default"))) zelk::InstructionSetServices* GetInstructionSetServices()
{
    return &zelk::neonInstructionSetServices();
}
