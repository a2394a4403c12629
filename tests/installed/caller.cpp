// What a caller of the installed library needs at least.

#include <corvantine_raw_api.h>

int main()
{
    IZelkFactory* factory = CreateCorvantineRawFactoryInstance();
    return factory && factory->Release() == 0 ? 0 : 1;
}
