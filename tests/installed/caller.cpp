// What a caller of the installed library needs at least.

#include <corvantine_raw_api.h>

static_assert(__cplusplus == 201703L, "the package has raised the host's standard");

// Names that a host may have for its own ends.
int code, iid;

int main()
{
    IZelkFactory* factory = CreateCorvantineRawFactoryInstance();
    return factory && factory->Release() == 0 ? 0 : 1;
}
