#include <corvantine_raw_api.h>

int main()
{
    IZelkFactory* factory = CreateCorvantineRawFactoryInstance();
    return factory && factory->Release() == 0 ? 0 : 1;
}
