// The smallest program that uses the installed library.

#include <corvantine_raw_api.h>

static_assert(__cplusplus == 201703L, "the package has raised the host's standard");

// A host may use these names itself.
int code, iid;

int main()
{
    IZelkFactory* factory = CreateCorvantineRawFactoryInstance();
    return factory && factory->Release() == 0 ? 0 : 1;
}
