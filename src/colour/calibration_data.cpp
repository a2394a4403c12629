// The constants of every camera model, in four levels: illuminants, sensor data, ISO tables and models. A block that
// several cameras share is named after the first of them.
//
// The numbers describe a generic sensor. They come from formulas, not from a real camera. To use a camera's own data,
// give it blocks of its own, since most models share theirs; the code needs no change. CameraTables.AreConsistent finds
// the usual mistakes.
//
// For the matrices you need a camera's raw colours. Put in its input curves and levels first. Then set the forward
// matrices to the identity and asShotWhiteBalanceApplied to true, and develop float pictures with the gamma "Linear"
// and the gamut "CIE 1931 XYZ D50 (PCS)", without gamut compression.
//
// Other tests expect generic data of these cameras:
//   02, 29                  Leave them generic. Tests and the sample clip use them where any camera will do.
//   05, 07, 10, 11          The pictures in tests/data are theirs. If you measure one, take its rows out of
//                           sample_pictures_test.cpp, and for 10 the comparison of a picture out of examples_test.cpp.
//   06, 07, 35              The tests IsoValues list their ISO values.
//   07, 08, 10, 11, 26, 27  Tests know which of their settings can be changed.
//
// A new model needs a row at the end of the table, which is declared in calibration_data.h, and two names in names.cpp:
// its own and a stand-in for the tests. Row 43 must stay empty, since 43 stands for no camera.

#include "colour/calibration_data.h"

namespace zelk {
namespace {

// Illuminants

constexpr IlluminantCalibration illuminants01 = {.calibrationKelvin = {3200, 5500},
    .matrixKelvin = {2760, 7310},
    .colourMatrix = {{{1.331691, -0.403052, -0.08729, -0.527326, 1.451997, 0.236817, -0.074852, 0.110657, 0.659073},
        {1.046787, -0.229399, -0.142407, -0.524929, 1.341525, 0.177325, -0.114164, 0.150806, 0.55505}}},
    .forwardMatrix = {{{0.690598, 0.099527, 0.160292, 0.232903, 0.792206, -0.025109, 0.110655, -0.228384, 1.206537},
        {0.657271, 0.130989, 0.162158, 0.24601, 0.833842, -0.079852, 0.078982, -0.213292, 1.223118}}},
    .gainScale = 1.28125};
// The rows of both forward matrices add up to about 0.9504, 1 and 1.0888, the XYZ of D65 white. At
// 2856 K the first row gives 0.700268 + 0.09184 + 0.158309 = 0.950417. Equal camera channels
// therefore come out neutral, and new numbers have to keep these sums or grey picks up a cast.
// Temperatures and matrices are listed in the same order, warm light first. All models from 03 to
// 42 except 06 point here, so a change reaches nearly the whole table.
constexpr IlluminantCalibration illuminants03 = {.calibrationKelvin = {2856, 6500},
    .matrixKelvin = {2856, 6500},
    .colourMatrix = {{{1.428468, -0.470358, -0.044214, -0.530814, 1.487218, 0.261344, -0.065835, 0.100294, 0.695392},
        {0.995296, -0.201966, -0.144084, -0.526236, 1.320321, 0.168902, -0.123916, 0.159696, 0.537143}}},
    .forwardMatrix = {{{0.700268, 0.09184, 0.158309, 0.228236, 0.786704, -0.014941, 0.120578, -0.227622, 1.195851},
        {0.65074, 0.137623, 0.162055, 0.248364, 0.848495, -0.096859, 0.072736, -0.207488, 1.223561}}},
    .gainScale = 1};
// Holds the same temperatures and matrices as illuminants03 and differs in gainScale alone,
// 1.0703125 against 1. Only model 06 uses it. If the shared matrices are ever measured again, this
// copy has to be changed by hand, because nothing ties the two blocks together.
constexpr IlluminantCalibration illuminants06 = {.calibrationKelvin = {2856, 6500},
    .matrixKelvin = {2856, 6500},
    .colourMatrix = {{{1.428468, -0.470358, -0.044214, -0.530814, 1.487218, 0.261344, -0.065835, 0.100294, 0.695392},
        {0.995296, -0.201966, -0.144084, -0.526236, 1.320321, 0.168902, -0.123916, 0.159696, 0.537143}}},
    .forwardMatrix = {{{0.700268, 0.09184, 0.158309, 0.228236, 0.786704, -0.014941, 0.120578, -0.227622, 1.195851},
        {0.65074, 0.137623, 0.162055, 0.248364, 0.848495, -0.096859, 0.072736, -0.207488, 1.223561}}},
    .gainScale = 1.0703125};

// Sensor data

constexpr ToneDefaults toneDefaultsGeneration4 = {.blackLevel = 0,
    .whiteLevel = 1,
    .contrast = 1.4,
    .shadows = 1.8,
    .highlights = 0.6,
    .toeShape = 0.65,
    .shoulderShape = 0.65};
// Every version 5 block uses these defaults, also those of the models that have tone defaults of
// their own in version 4. A change here therefore moves all models at once, while their version 4
// look stays as it is.
constexpr ToneDefaults toneDefaultsGeneration5 = {.blackLevel = 0,
    .whiteLevel = 1,
    .contrast = 1.58,
    .shadows = 1.25,
    .highlights = 1,
    .toeShape = 0.7,
    .shoulderShape = 0.7};
// Differs from toneDefaultsGeneration4 only in the toe and shoulder shapes, 0.55 against 0.65. The
// version 4 blocks of 03, 05, 18, 20 and 21 use it, always together with saturations03.
constexpr ToneDefaults toneDefaults03 = {.blackLevel = 0,
    .whiteLevel = 1,
    .contrast = 1.4,
    .shadows = 1.8,
    .highlights = 0.6,
    .toeShape = 0.55,
    .shoulderShape = 0.55};
// Has the lowest contrast of the four sets, 1.3, and the lowest toe and shoulder shapes, 0.5. It
// serves the version 4 block of model 06 and goes with saturations06, the weakest boost.
constexpr ToneDefaults toneDefaults06 = {.blackLevel = 0,
    .whiteLevel = 1,
    .contrast = 1.3,
    .shadows = 1.8,
    .highlights = 0.6,
    .toeShape = 0.5,
    .shoulderShape = 0.5};

// Each pair is a gamma's number and the saturation that goes with it. This list raises gammas 1
// and 2 to 1.25 and leaves gamma 0 at 1. The version 4 lists differ in which gammas they name as
// well as in the factors, so two models can't share a list just because their factors agree.
constexpr GammaSaturationEntry saturations01[] = {{0, 1}, {1, 1.25}, {2, 1.25}};
// Covers every gamma number that appears in the version 4 lists: 0, 1, 2, 9, 10, 12 and 14. That
// is why one list can serve the version 5 blocks of all models. Only gamma 2 is boosted, by 1.4;
// gamma 1 drops to 1 here, though all version 4 lists raise it. A gamma number that is new to any
// model has to be added here too.
constexpr GammaSaturationEntry saturationsGeneration5[] = {{0, 1}, {1, 1}, {2, 1.4}, {10, 1}, {12, 1}, {9, 1}, {14, 1}};
// Names the same gammas as saturations01 with a smaller boost, 1.15 instead of 1.25. It belongs to
// the models that use toneDefaults03.
constexpr GammaSaturationEntry saturations03[] = {{0, 1}, {1, 1.15}, {2, 1.15}};
// The boost of 1.1 is the smallest in the version 4 lists. Only model 06 has it.
constexpr GammaSaturationEntry saturations06[] = {{0, 1}, {1, 1.1}, {2, 1.1}};
// Gamma 9 takes the place of gamma 0. The version 4 blocks that use this list, 07, 14, 23, 26, 27
// and 28, all set asShotWhiteBalanceApplied to true.
constexpr GammaSaturationEntry saturations07[] = {{9, 1}, {1, 1.25}, {2, 1.25}};
// Like saturations07, but with gamma 10 as the entry that isn't boosted. Model 08 alone uses it,
// also with the white balance of the shot already applied.
constexpr GammaSaturationEntry saturations08[] = {{10, 1}, {1, 1.25}, {2, 1.25}};
// Names no gamma with a factor of 1, unlike the lists above it. The version 4 blocks of 11 and 30
// therefore have entries for gammas 1 and 2 and for nothing else.
constexpr GammaSaturationEntry saturations11[] = {{1, 1.25}, {2, 1.25}};
// Gamma 12 is the unboosted entry here. The four models that use it in version 4, 12, 13, 15 and
// 16, also share isoLevels12 and a film reference of ISO 800.
constexpr GammaSaturationEntry saturations12[] = {{12, 1}, {1, 1.25}, {2, 1.25}};
// Has the same two pairs as saturations11 in the opposite order. Replacing one list by the other
// would change the order in which a reader meets the gammas, even though the factors stay equal.
// Models 24, 25, 32 and 36 to 42 use it in version 4.
constexpr GammaSaturationEntry saturations24[] = {{2, 1.25}, {1, 1.25}};
// Gamma 14 occurs in this list and in the version 5 list, nowhere else. Model 33 is the one user,
// and its white balance is already applied.
constexpr GammaSaturationEntry saturations33[] = {{14, 1}, {1, 1.25}, {2, 1.25}};

// The numbers of a row depend on each other. The third is twice the square root of the gain, at
// most 12, and the fourth is 512 minus 96 times the third: 512 - 96 * 2 = 320. The next three are
// the coefficients of a parabola that gives 512 at 96 with that same slope, and 65535 at 4095. For
// gain 1, 0.0035658453 * 96 * 96 + 1.3153577 * 96 + 352.86282 = 512. Change one of them alone and
// the two pieces no longer meet. The last number counts up from 100.
constexpr AnalogGainEntry analogGains01[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100}};
// Gain jumps from 1 straight to 10.079369, ten thirds of a stop, and then rises by a third of a
// stop per row. isoEntries03 relies on that gap: it uses up the levels at gain 1 first and then
// starts again from a low level at the second row. From 40.317474 on, twice the square root would
// exceed 12, so the last two rows have the same curve and differ only in gain, second number and
// counter.
constexpr AnalogGainEntry analogGains03[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {10.079369, 24, 6.349604, -97.562004, 0.0024781723, 5.873795, -74.72317, 96, 101},
    {12.699208, 26, 7.1271896, -172.21022, 0.0022837273, 6.688714, -151.16339, 96, 102},
    {16, 28, 8, -256, 0.0020654702, 7.60343, -236.96463, 96, 103},
    {20.158737, 30, 8.979696, -350.05084, 0.0018204848, 8.630163, -333.27325, 96, 104},
    {25.398417, 32, 10.079369, -455.61935, 0.001545498, 9.782633, -441.37607, 96, 105},
    {32, 34, 11.313708, -574.116, 0.0012368358, 11.076236, -562.71735, 96, 106},
    {40.317474, 36, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 107},
    {50.796833, 38, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 108}};
// Equals analogGains03 without its last row, 50.796833. The highest row index is therefore 7
// instead of 8, and isoEntries05 makes up the missing third of a stop with a higher level. Tables
// made for the longer list must not be paired with this one, since their last index would point
// past its end.
constexpr AnalogGainEntry analogGains05[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {10.079369, 24, 6.349604, -97.562004, 0.0024781723, 5.873795, -74.72317, 96, 101},
    {12.699208, 26, 7.1271896, -172.21022, 0.0022837273, 6.688714, -151.16339, 96, 102},
    {16, 28, 8, -256, 0.0020654702, 7.60343, -236.96463, 96, 103},
    {20.158737, 30, 8.979696, -350.05084, 0.0018204848, 8.630163, -333.27325, 96, 104},
    {25.398417, 32, 10.079369, -455.61935, 0.001545498, 9.782633, -441.37607, 96, 105},
    {32, 34, 11.313708, -574.116, 0.0012368358, 11.076236, -562.71735, 96, 106},
    {40.317474, 36, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 107}};
// Rises by a whole stop per row, 1, 2, 4 and 8, where most lists rise by a third. The levels of
// model 06 fill the steps in between: isoLevels06 spans exactly one stop, from 200 to 400.
constexpr AnalogGainEntry analogGains06[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {2, 24, 2.828427, 240.471, 0.0033586866, 2.1835592, 271.42465, 96, 101},
    {4, 26, 4, 128, 0.0030657202, 3.4113817, 156.25368, 96, 102},
    {8, 28, 5.656854, -31.058008, 0.002651403, 5.1477847, -6.622678, 96, 103}};
// Sixteen rows in steps of a third of a stop, from 1 to 32. With an even ladder like this, row n
// has the gain 2 to the power n / 3, so row 3 is 2 and row 15 is 32. The second number is 22 + 2n
// and follows the row, not the gain: 10.079369 has 42 here but 24 in analogGains03. None of these
// rows reaches the limit of 12 for the third number. Models 07, 13 and 16 share the list.
constexpr AnalogGainEntry analogGains07[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {1.2599211, 24, 2.244924, 296.48727, 0.003504599, 1.5720412, 328.78568, 96, 101},
    {1.587401, 26, 2.5198421, 270.09515, 0.0034358522, 1.8601584, 301.75998, 96, 102},
    {2, 28, 2.828427, 240.471, 0.0033586866, 2.1835592, 271.42465, 96, 103},
    {2.5198421, 30, 3.174802, 207.219, 0.0032720712, 2.5465643, 237.3744, 96, 104},
    {3.174802, 32, 3.5635948, 169.8949, 0.0031748486, 2.9540238, 199.1543, 96, 105},
    {4, 34, 4, 128, 0.0030657202, 3.4113817, 156.25368, 96, 106},
    {5.0396843, 36, 4.489848, 80.97457, 0.0029432275, 3.9247484, 108.09936, 96, 107},
    {6.349604, 38, 5.0396843, 28.190317, 0.002805734, 4.500983, 54.047962, 96, 108},
    {8, 40, 5.656854, -31.058008, 0.002651403, 5.1477847, -6.622678, 96, 109},
    {10.079369, 42, 6.349604, -97.562004, 0.0024781723, 5.873795, -74.72317, 96, 110},
    {12.699208, 44, 7.1271896, -172.21022, 0.0022837273, 6.688714, -151.16339, 96, 111},
    {16, 46, 8, -256, 0.0020654702, 7.60343, -236.96463, 96, 112},
    {20.158737, 48, 8.979696, -350.05084, 0.0018204848, 8.630163, -333.27325, 96, 113},
    {25.398417, 50, 10.079369, -455.61935, 0.001545498, 9.782633, -441.37607, 96, 114},
    {32, 52, 11.313708, -574.116, 0.0012368358, 11.076236, -562.71735, 96, 115}};
// The longest list, 22 rows up to a gain of 128. The second number stops rising at 54 from row 16
// on, and the curve numbers stop there too, because twice the square root of 40.317474 is already
// above 12. The last six rows thus differ only in gain and in the counter, yet all are needed,
// since the ISO tables of 08, 30 and 33 address them by position.
constexpr AnalogGainEntry analogGains08[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {1.2599211, 24, 2.244924, 296.48727, 0.003504599, 1.5720412, 328.78568, 96, 101},
    {1.587401, 26, 2.5198421, 270.09515, 0.0034358522, 1.8601584, 301.75998, 96, 102},
    {2, 28, 2.828427, 240.471, 0.0033586866, 2.1835592, 271.42465, 96, 103},
    {2.5198421, 30, 3.174802, 207.219, 0.0032720712, 2.5465643, 237.3744, 96, 104},
    {3.174802, 32, 3.5635948, 169.8949, 0.0031748486, 2.9540238, 199.1543, 96, 105},
    {4, 34, 4, 128, 0.0030657202, 3.4113817, 156.25368, 96, 106},
    {5.0396843, 36, 4.489848, 80.97457, 0.0029432275, 3.9247484, 108.09936, 96, 107},
    {6.349604, 38, 5.0396843, 28.190317, 0.002805734, 4.500983, 54.047962, 96, 108},
    {8, 40, 5.656854, -31.058008, 0.002651403, 5.1477847, -6.622678, 96, 109},
    {10.079369, 42, 6.349604, -97.562004, 0.0024781723, 5.873795, -74.72317, 96, 110},
    {12.699208, 44, 7.1271896, -172.21022, 0.0022837273, 6.688714, -151.16339, 96, 111},
    {16, 46, 8, -256, 0.0020654702, 7.60343, -236.96463, 96, 112},
    {20.158737, 48, 8.979696, -350.05084, 0.0018204848, 8.630163, -333.27325, 96, 113},
    {25.398417, 50, 10.079369, -455.61935, 0.001545498, 9.782633, -441.37607, 96, 114},
    {32, 52, 11.313708, -574.116, 0.0012368358, 11.076236, -562.71735, 96, 115},
    {40.317474, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 116},
    {50.796833, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 117},
    {64, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 118},
    {80.63495, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 119},
    {101.593666, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 120},
    {128, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 121}};
// The same ladder cut off at row 19, a gain of 80.63495. Both users of that row need it for their
// highest ISO: model 11 reaches 102400 with 80.63495 * 3.174802 = 256 times 400, and model 27
// reaches 25600 with the level 0.7937005.
constexpr AnalogGainEntry analogGains11[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {1.2599211, 24, 2.244924, 296.48727, 0.003504599, 1.5720412, 328.78568, 96, 101},
    {1.587401, 26, 2.5198421, 270.09515, 0.0034358522, 1.8601584, 301.75998, 96, 102},
    {2, 28, 2.828427, 240.471, 0.0033586866, 2.1835592, 271.42465, 96, 103},
    {2.5198421, 30, 3.174802, 207.219, 0.0032720712, 2.5465643, 237.3744, 96, 104},
    {3.174802, 32, 3.5635948, 169.8949, 0.0031748486, 2.9540238, 199.1543, 96, 105},
    {4, 34, 4, 128, 0.0030657202, 3.4113817, 156.25368, 96, 106},
    {5.0396843, 36, 4.489848, 80.97457, 0.0029432275, 3.9247484, 108.09936, 96, 107},
    {6.349604, 38, 5.0396843, 28.190317, 0.002805734, 4.500983, 54.047962, 96, 108},
    {8, 40, 5.656854, -31.058008, 0.002651403, 5.1477847, -6.622678, 96, 109},
    {10.079369, 42, 6.349604, -97.562004, 0.0024781723, 5.873795, -74.72317, 96, 110},
    {12.699208, 44, 7.1271896, -172.21022, 0.0022837273, 6.688714, -151.16339, 96, 111},
    {16, 46, 8, -256, 0.0020654702, 7.60343, -236.96463, 96, 112},
    {20.158737, 48, 8.979696, -350.05084, 0.0018204848, 8.630163, -333.27325, 96, 113},
    {25.398417, 50, 10.079369, -455.61935, 0.001545498, 9.782633, -441.37607, 96, 114},
    {32, 52, 11.313708, -574.116, 0.0012368358, 11.076236, -562.71735, 96, 115},
    {40.317474, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 116},
    {50.796833, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 117},
    {64, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 118},
    {80.63495, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 119}};
// Ends at row 18, a gain of exactly 64. That is six stops, which takes models 12 and 15 from ISO
// 800 to 51200 and model 26 from 400 to 25600. Shortening it would leave the last index of their
// ISO tables without a row.
constexpr AnalogGainEntry analogGains12[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {1.2599211, 24, 2.244924, 296.48727, 0.003504599, 1.5720412, 328.78568, 96, 101},
    {1.587401, 26, 2.5198421, 270.09515, 0.0034358522, 1.8601584, 301.75998, 96, 102},
    {2, 28, 2.828427, 240.471, 0.0033586866, 2.1835592, 271.42465, 96, 103},
    {2.5198421, 30, 3.174802, 207.219, 0.0032720712, 2.5465643, 237.3744, 96, 104},
    {3.174802, 32, 3.5635948, 169.8949, 0.0031748486, 2.9540238, 199.1543, 96, 105},
    {4, 34, 4, 128, 0.0030657202, 3.4113817, 156.25368, 96, 106},
    {5.0396843, 36, 4.489848, 80.97457, 0.0029432275, 3.9247484, 108.09936, 96, 107},
    {6.349604, 38, 5.0396843, 28.190317, 0.002805734, 4.500983, 54.047962, 96, 108},
    {8, 40, 5.656854, -31.058008, 0.002651403, 5.1477847, -6.622678, 96, 109},
    {10.079369, 42, 6.349604, -97.562004, 0.0024781723, 5.873795, -74.72317, 96, 110},
    {12.699208, 44, 7.1271896, -172.21022, 0.0022837273, 6.688714, -151.16339, 96, 111},
    {16, 46, 8, -256, 0.0020654702, 7.60343, -236.96463, 96, 112},
    {20.158737, 48, 8.979696, -350.05084, 0.0018204848, 8.630163, -333.27325, 96, 113},
    {25.398417, 50, 10.079369, -455.61935, 0.001545498, 9.782633, -441.37607, 96, 114},
    {32, 52, 11.313708, -574.116, 0.0012368358, 11.076236, -562.71735, 96, 115},
    {40.317474, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 116},
    {50.796833, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 117},
    {64, 54, 12, -640, 0.00106522, 11.795478, -630.1829, 96, 118}};
// Eleven rows, up to 10.079369. The models that share it start from different levels: 24 and 25
// use it with a reference of ISO 800 and end at 12800, 37 and 39 with a reference of 400 and end
// at 5000. Both kinds of table end at row index 10.
constexpr AnalogGainEntry analogGains24[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {1.2599211, 24, 2.244924, 296.48727, 0.003504599, 1.5720412, 328.78568, 96, 101},
    {1.587401, 26, 2.5198421, 270.09515, 0.0034358522, 1.8601584, 301.75998, 96, 102},
    {2, 28, 2.828427, 240.471, 0.0033586866, 2.1835592, 271.42465, 96, 103},
    {2.5198421, 30, 3.174802, 207.219, 0.0032720712, 2.5465643, 237.3744, 96, 104},
    {3.174802, 32, 3.5635948, 169.8949, 0.0031748486, 2.9540238, 199.1543, 96, 105},
    {4, 34, 4, 128, 0.0030657202, 3.4113817, 156.25368, 96, 106},
    {5.0396843, 36, 4.489848, 80.97457, 0.0029432275, 3.9247484, 108.09936, 96, 107},
    {6.349604, 38, 5.0396843, 28.190317, 0.002805734, 4.500983, 54.047962, 96, 108},
    {8, 40, 5.656854, -31.058008, 0.002651403, 5.1477847, -6.622678, 96, 109},
    {10.079369, 42, 6.349604, -97.562004, 0.0024781723, 5.873795, -74.72317, 96, 110}};
// One row longer than analogGains24, so it ends at 12.699208. Together with the level 1.2599211 of
// isoLevels32 that gives a factor of 16, which on a base of 800 is the ISO 12800 at the end of
// isoEntries32.
constexpr AnalogGainEntry analogGains32[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {1.2599211, 24, 2.244924, 296.48727, 0.003504599, 1.5720412, 328.78568, 96, 101},
    {1.587401, 26, 2.5198421, 270.09515, 0.0034358522, 1.8601584, 301.75998, 96, 102},
    {2, 28, 2.828427, 240.471, 0.0033586866, 2.1835592, 271.42465, 96, 103},
    {2.5198421, 30, 3.174802, 207.219, 0.0032720712, 2.5465643, 237.3744, 96, 104},
    {3.174802, 32, 3.5635948, 169.8949, 0.0031748486, 2.9540238, 199.1543, 96, 105},
    {4, 34, 4, 128, 0.0030657202, 3.4113817, 156.25368, 96, 106},
    {5.0396843, 36, 4.489848, 80.97457, 0.0029432275, 3.9247484, 108.09936, 96, 107},
    {6.349604, 38, 5.0396843, 28.190317, 0.002805734, 4.500983, 54.047962, 96, 108},
    {8, 40, 5.656854, -31.058008, 0.002651403, 5.1477847, -6.622678, 96, 109},
    {10.079369, 42, 6.349604, -97.562004, 0.0024781723, 5.873795, -74.72317, 96, 110},
    {12.699208, 44, 7.1271896, -172.21022, 0.0022837273, 6.688714, -151.16339, 96, 111}};
// The second gain, 2.9, lies off the ladder of thirds, but its row obeys the same relations: twice
// the square root of 2.9 is 3.4058774, and 512 - 96 * 3.4058774 = 185.0358. Models 34 and 35 share
// the list and differ in the row that their ISO tables pick, 34 always the first and 35 always the
// second.
constexpr AnalogGainEntry analogGains34[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {2.9, 24, 3.4058774, 185.03578, 0.003214288, 2.788734, 214.65866, 96, 101}};
// Thirteen rows, up to a gain of 16. Models 36 and 42 use it from ISO 800 and model 40 from ISO
// 400, so the same last row means 12800 for the first two and 6400 for the third.
constexpr AnalogGainEntry analogGains36[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {1.2599211, 24, 2.244924, 296.48727, 0.003504599, 1.5720412, 328.78568, 96, 101},
    {1.587401, 26, 2.5198421, 270.09515, 0.0034358522, 1.8601584, 301.75998, 96, 102},
    {2, 28, 2.828427, 240.471, 0.0033586866, 2.1835592, 271.42465, 96, 103},
    {2.5198421, 30, 3.174802, 207.219, 0.0032720712, 2.5465643, 237.3744, 96, 104},
    {3.174802, 32, 3.5635948, 169.8949, 0.0031748486, 2.9540238, 199.1543, 96, 105},
    {4, 34, 4, 128, 0.0030657202, 3.4113817, 156.25368, 96, 106},
    {5.0396843, 36, 4.489848, 80.97457, 0.0029432275, 3.9247484, 108.09936, 96, 107},
    {6.349604, 38, 5.0396843, 28.190317, 0.002805734, 4.500983, 54.047962, 96, 108},
    {8, 40, 5.656854, -31.058008, 0.002651403, 5.1477847, -6.622678, 96, 109},
    {10.079369, 42, 6.349604, -97.562004, 0.0024781723, 5.873795, -74.72317, 96, 110},
    {12.699208, 44, 7.1271896, -172.21022, 0.0022837273, 6.688714, -151.16339, 96, 111},
    {16, 46, 8, -256, 0.0020654702, 7.60343, -236.96463, 96, 112}};
// One row longer than analogGains36. The extra gain of 20.158737 lets model 38 reach ISO 8000 at
// level 1, where model 40, with the same levels, has to stop at 6400.
constexpr AnalogGainEntry analogGains38[] = {{1, 22, 2, 320, 0.0035658453, 1.3153577, 352.86282, 96, 100},
    {1.2599211, 24, 2.244924, 296.48727, 0.003504599, 1.5720412, 328.78568, 96, 101},
    {1.587401, 26, 2.5198421, 270.09515, 0.0034358522, 1.8601584, 301.75998, 96, 102},
    {2, 28, 2.828427, 240.471, 0.0033586866, 2.1835592, 271.42465, 96, 103},
    {2.5198421, 30, 3.174802, 207.219, 0.0032720712, 2.5465643, 237.3744, 96, 104},
    {3.174802, 32, 3.5635948, 169.8949, 0.0031748486, 2.9540238, 199.1543, 96, 105},
    {4, 34, 4, 128, 0.0030657202, 3.4113817, 156.25368, 96, 106},
    {5.0396843, 36, 4.489848, 80.97457, 0.0029432275, 3.9247484, 108.09936, 96, 107},
    {6.349604, 38, 5.0396843, 28.190317, 0.002805734, 4.500983, 54.047962, 96, 108},
    {8, 40, 5.656854, -31.058008, 0.002651403, 5.1477847, -6.622678, 96, 109},
    {10.079369, 42, 6.349604, -97.562004, 0.0024781723, 5.873795, -74.72317, 96, 110},
    {12.699208, 44, 7.1271896, -172.21022, 0.0022837273, 6.688714, -151.16339, 96, 111},
    {16, 46, 8, -256, 0.0020654702, 7.60343, -236.96463, 96, 112},
    {20.158737, 48, 8.979696, -350.05084, 0.0018204848, 8.630163, -333.27325, 96, 113}};

// The first number is the level relative to the film reference ISO, in exact thirds of a stop,
// while the second is the rounded ISO that goes with it: 0.62996054 * 400 is 252, listed as 250.
// The third is 512 + 537.5833 / level, so 0.5 gives 1587.1666 and 2 gives 780.7917. It falls
// towards 512, the outputBlackLevel of the data blocks, as the level rises. ISO tables address
// these rows by position, so a row put in anywhere but at the end shifts all later indices.
constexpr IsoLevelEntry isoLevels01[] = {{0.5, 200, 1587.1666}, {0.62996054, 250, 1365.3604},
    {0.7937005, 320, 1189.3125}, {1, 400, 1049.5834}, {1.2599211, 500, 938.6802}, {1.587401, 640, 850.65625},
    {2, 800, 780.7917}, {2.5198421, 1000, 725.3401}, {3.174802, 1250, 681.3281}, {4, 1600, 646.3958},
    {5.0396843, 2000, 618.67004}, {6.349604, 2500, 596.66406}, {8, 3200, 579.19794}};
// Whole stops only, to match the four values of isoEntries02. Index 1 is therefore ISO 400 here,
// while it is 250 in isoLevels01.
constexpr IsoLevelEntry isoLevels02[] = {
    {0.5, 200, 1587.1666}, {1, 400, 1049.5834}, {2, 800, 780.7917}, {4, 1600, 646.3958}};
// Starts two stops below the reference and ends at 1000. The low end is used twice by isoEntries03
// and isoEntries05: once at gain 1, and again after the jump to a gain of 10.079369, where the
// level for ISO 125 gives ISO 1250.
constexpr IsoLevelEntry isoLevels03[] = {{0.25, 100, 2662.3333}, {0.31498027, 125, 2218.7207},
    {0.39685026, 160, 1866.6251}, {0.5, 200, 1587.1666}, {0.62996054, 250, 1365.3604}, {0.7937005, 320, 1189.3125},
    {1, 400, 1049.5834}, {1.2599211, 500, 938.6802}, {1.587401, 640, 850.65625}, {2, 800, 780.7917},
    {2.5198421, 1000, 725.3401}};
// Both ends of the stop are listed, 200 and 400. The end value matters at the top of isoEntries06,
// where there is no further gain row: 3200 is gain 8 at level 1, whereas 400 is reached with gain
// 2 at level 0.5.
constexpr IsoLevelEntry isoLevels06[] = {
    {0.5, 200, 1587.1666}, {0.62996054, 250, 1365.3604}, {0.7937005, 320, 1189.3125}, {1, 400, 1049.5834}};
// Two stops, from 200 to 800, in seven rows. The four ISO tables of model 07 split them between
// two gain ranges, so index 0 serves ISO 200 in one range and 640 in the other.
constexpr IsoLevelEntry isoLevels07[] = {{0.5, 200, 1587.1666}, {0.62996054, 250, 1365.3604},
    {0.7937005, 320, 1189.3125}, {1, 400, 1049.5834}, {1.2599211, 500, 938.6802}, {1.587401, 640, 850.65625},
    {2, 800, 780.7917}};
// Three stops up to level 2. The last index, 9, is the one that isoEntries08 holds for everything
// above ISO 800, so a further row at the end would go unused until that table is changed as well.
constexpr IsoLevelEntry isoLevels08[] = {{0.25, 100, 2662.3333}, {0.31498027, 125, 2218.7207},
    {0.39685026, 160, 1866.6251}, {0.5, 200, 1587.1666}, {0.62996054, 250, 1365.3604}, {0.7937005, 320, 1189.3125},
    {1, 400, 1049.5834}, {1.2599211, 500, 938.6802}, {1.587401, 640, 850.65625}, {2, 800, 780.7917}};
// Begins at 125 rather than 100, which makes every index one lower than in isoLevels03. Three data
// blocks share it, 10, 34 and 35, and their models reach all their ISO values through these
// fifteen levels without a change of gain.
constexpr IsoLevelEntry isoLevels10[] = {{0.31498027, 125, 2218.7207}, {0.39685026, 160, 1866.6251},
    {0.5, 200, 1587.1666}, {0.62996054, 250, 1365.3604}, {0.7937005, 320, 1189.3125}, {1, 400, 1049.5834},
    {1.2599211, 500, 938.6802}, {1.587401, 640, 850.65625}, {2, 800, 780.7917}, {2.5198421, 1000, 725.3401},
    {3.174802, 1250, 681.3281}, {4, 1600, 646.3958}, {5.0396843, 2000, 618.67004}, {6.349604, 2500, 596.66406},
    {8, 3200, 579.19794}};
// Continues isoLevels03 by one row, to 1250. The indices up to 10 mean the same in both lists.
// isoEntries11 stays on the new index 11 for the rest of its range.
constexpr IsoLevelEntry isoLevels11[] = {{0.25, 100, 2662.3333}, {0.31498027, 125, 2218.7207},
    {0.39685026, 160, 1866.6251}, {0.5, 200, 1587.1666}, {0.62996054, 250, 1365.3604}, {0.7937005, 320, 1189.3125},
    {1, 400, 1049.5834}, {1.2599211, 500, 938.6802}, {1.587401, 640, 850.65625}, {2, 800, 780.7917},
    {2.5198421, 1000, 725.3401}, {3.174802, 1250, 681.3281}};
// A single level, so the models that use it set every ISO with gain alone and their tables have 0
// as the level index throughout. The level is 1 at ISO 800 because these data blocks have a
// filmReferenceIso of 800. With a reference of 400 the same ISO would be level 2 and have the
// third number 780.7917.
constexpr IsoLevelEntry isoLevels12[] = {{1, 800, 1049.5834}};
// Four levels over one stop, from 320 to 640. isoEntries14a walks through them at gain 1 and then
// holds the last one, 1.587401, while the gain rises.
constexpr IsoLevelEntry isoLevels14[] = {
    {0.7937005, 320, 1189.3125}, {1, 400, 1049.5834}, {1.2599211, 500, 938.6802}, {1.587401, 640, 850.65625}};
// Level 1.587401 belongs to ISO 1250 here but to 640 in the longer lists, since the reference is
// 800: 800 * 1.587401 is about 1270. The third number depends on the level and not on the ISO, so
// it is 850.65625 in both places.
constexpr IsoLevelEntry isoLevels24[] = {{1.587401, 1250, 850.65625}};
// Half the reference of 800. The third number, 1587.1666, is the same as for ISO 200 in the lists
// with a reference of 400, because both are level 0.5. Models 26 and 33 share this list.
constexpr IsoLevelEntry isoLevels26[] = {{0.5, 400, 1587.1666}};
// Uses the reference of 400, unlike the lists for 24, 26 and 32 around it: 320 is a third of a
// stop below 400, hence 0.7937005. Model 27's data block has to keep filmReferenceIso at 400 for
// this to hold.
constexpr IsoLevelEntry isoLevels27[] = {{0.7937005, 320, 1189.3125}};
// A third of a stop above the reference of 800, so 1000 and not 500. Only models 32 and 41 use it,
// and both have that reference.
constexpr IsoLevelEntry isoLevels32[] = {{1.2599211, 1000, 938.6802}};
// The first seven rows of isoLevels10, ending at 500. Models 37 and 39 hold the last index, 6,
// while their gain rises.
constexpr IsoLevelEntry isoLevels37[] = {{0.31498027, 125, 2218.7207}, {0.39685026, 160, 1866.6251},
    {0.5, 200, 1587.1666}, {0.62996054, 250, 1365.3604}, {0.7937005, 320, 1189.3125}, {1, 400, 1049.5834},
    {1.2599211, 500, 938.6802}};
// The first seven rows of isoLevels03, so it ends at level 1. Its highest index is 6, as in
// isoLevels37, but that index means ISO 400 here and 500 there; the ISO tables of the two can't be
// exchanged.
constexpr IsoLevelEntry isoLevels38[] = {{0.25, 100, 2662.3333}, {0.31498027, 125, 2218.7207},
    {0.39685026, 160, 1866.6251}, {0.5, 200, 1587.1666}, {0.62996054, 250, 1365.3604}, {0.7937005, 320, 1189.3125},
    {1, 400, 1049.5834}};

// Several numbers here rest on one another. An input black of 256 at 15 bits and an output black
// of 512 on the 16-bit scale of clipLevel are the same share of the range, 1/128. filmClipExposure
// times filmReferenceIso is 1500 in all version 4 blocks: 3.75 * 400 here, 1.875 * 800 for the
// models with the higher reference. The levels in isoLevels are relative to that same reference,
// so changing it alone would leave three places in disagreement.
constexpr ColourScienceData data01Generation4 = {.version = 4,
    .reconstructionMode = 1,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations01,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains01,
    .isoLevels = isoLevels01,
    .clipLevel = 65535};

// Repeats the version 4 block except for the version, the four film numbers that change, and the
// shared tone and saturation defaults. The white code, the reference ISO and the ISO exponent are
// 0, and the black code is 64 instead of 128. The other models' version 5 blocks differ from their
// version 4 blocks in the same fields. Black levels, flags, gains and levels describe the sensor
// and have to stay equal within a pair, so change them in both.
constexpr ColourScienceData data01Generation5 = {.version = 5,
    .reconstructionMode = 1,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains01,
    .isoLevels = isoLevels01,
    .clipLevel = 65535};

// Same as data01Generation4 but for the reconstruction mode and the coarser level list. Its ISO
// table has four entries, and an index from isoEntries01 would mean another ISO here.
constexpr ColourScienceData data02Generation4 = {.version = 4,
    .reconstructionMode = 2,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations01,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains01,
    .isoLevels = isoLevels02,
    .clipLevel = 65535};

// The zero reference ISO doesn't disturb the level list, whose numbers are already relative to
// 400. isoLevels02 is used unchanged in both versions.
constexpr ColourScienceData data02Generation5 = {.version = 5,
    .reconstructionMode = 2,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains01,
    .isoLevels = isoLevels02,
    .clipLevel = 65535};

// Models 03, 19 and 31 all point to this pair. Other models with the same gains and levels, 20 and
// 21, need blocks of their own because their reconstruction mode differs. In this table the mode
// equals the model number modulo 4, so 3, 19 and 31 can share and 20 and 21 can't.
constexpr ColourScienceData data03Generation4 = {.version = 4,
    .reconstructionMode = 3,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaults03,
    .gammaSaturations = saturations03,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains03,
    .isoLevels = isoLevels03,
    .clipLevel = 65535};

// Drops the tone and saturation defaults that set this model apart in version 4. What still
// distinguishes it from data01Generation5 is the mode, the gain list with its jump and the levels.
constexpr ColourScienceData data03Generation5 = {.version = 5,
    .reconstructionMode = 3,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains03,
    .isoLevels = isoLevels03,
    .clipLevel = 65535};

// Equals data01Generation4 except that the mode is 0. The two models also differ in their
// illuminants, but those are chosen in the records further down and not in this block.
constexpr ColourScienceData data04Generation4 = {.version = 4,
    .reconstructionMode = 0,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations01,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains01,
    .isoLevels = isoLevels01,
    .clipLevel = 65535};

// Equals data01Generation5 with the mode 0, so a change to the gains or levels of one is probably
// needed in the other; both name the same lists, which makes an edit of the lists themselves reach
// both.
constexpr ColourScienceData data04Generation5 = {.version = 5,
    .reconstructionMode = 0,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains01,
    .isoLevels = isoLevels01,
    .clipLevel = 65535};

// Serves four models, 05, 09, 17 and 29. Tests use 29 as a generic camera and pictures belong to
// 05, so giving 05 measured data means making a new block rather than editing this one. It differs
// from data21Generation4 only in the shorter gain list.
constexpr ColourScienceData data05Generation4 = {.version = 4,
    .reconstructionMode = 1,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaults03,
    .gammaSaturations = saturations03,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains05,
    .isoLevels = isoLevels03,
    .clipLevel = 65535};

// Shared by the same four models as the version 4 block. When 05 gets a block of its own, both of
// its records have to be redirected, or the two versions would describe different sensors.
constexpr ColourScienceData data05Generation5 = {.version = 5,
    .reconstructionMode = 1,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains05,
    .isoLevels = isoLevels03,
    .clipLevel = 65535};

// Takes its tone defaults, saturations, gains and levels from lists that no other model uses, so
// its look and its ISO steps can be changed without side effects. The number 6 in its row of the
// camera table belongs with these gains, since the decibels in isoEntries06 are counted from the
// second gain row.
constexpr ColourScienceData data06Generation4 = {.version = 4,
    .reconstructionMode = 2,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaults06,
    .gammaSaturations = saturations06,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains06,
    .isoLevels = isoLevels06,
    .clipLevel = 65535};

// The tone and saturation defaults come from the shared version 5 sets here, so the side effects
// that the version 4 block avoids do exist for these two fields.
constexpr ColourScienceData data06Generation5 = {.version = 5,
    .reconstructionMode = 2,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains06,
    .isoLevels = isoLevels06,
    .clipLevel = 65535};

// The white balance of the shot is already in the data, yet it can still be changed, while the ISO
// can't. The two facts are separate flags: asShotWhiteBalanceApplied tells what the samples
// contain, and whiteBalanceEditable what may be set. Tests know which settings of this model can
// be changed, so flipping a flag affects them.
constexpr ColourScienceData data07Generation4 = {.version = 4,
    .reconstructionMode = 3,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations07,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains07,
    .isoLevels = isoLevels07,
    .clipLevel = 65535};

// Keeps the three flags of the version 4 block. They describe the recorded samples, which are the
// same whichever version develops them.
constexpr ColourScienceData data07Generation5 = {.version = 5,
    .reconstructionMode = 3,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains07,
    .isoLevels = isoLevels07,
    .clipLevel = 65535};

// Neither white balance nor ISO can be changed. In all blocks where whiteBalanceEditable is false,
// here and in 26 and 27, asShotWhiteBalanceApplied is true. The reverse doesn't hold, as 07 shows.
constexpr ColourScienceData data08Generation4 = {.version = 4,
    .reconstructionMode = 0,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations08,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = false,
    .isoEditable = false,
    .analogGains = analogGains08,
    .isoLevels = isoLevels08,
    .clipLevel = 65535};

// Gamma 10 is at 1 in the shared list too, so the unboosted entry of saturations08 keeps its
// factor in version 5. Gamma 1 falls from 1.25 to 1, and gamma 2 rises to 1.4.
constexpr ColourScienceData data08Generation5 = {.version = 5,
    .reconstructionMode = 0,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = false,
    .isoEditable = false,
    .analogGains = analogGains08,
    .isoLevels = isoLevels08,
    .clipLevel = 65535};

// Differs from data02Generation4 in the level list alone; the mode is 2 in both. The fifteen
// levels from 125 to 3200 take the place of four, and the single gain row stays.
constexpr ColourScienceData data10Generation4 = {.version = 4,
    .reconstructionMode = 2,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations01,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains01,
    .isoLevels = isoLevels10,
    .clipLevel = 65535};

// With one gain row and editable ISO, this model's whole ISO range lies in the levels. The same is
// true of 01, 02 and 04, which share the gain list.
constexpr ColourScienceData data10Generation5 = {.version = 5,
    .reconstructionMode = 2,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains01,
    .isoLevels = isoLevels10,
    .clipLevel = 65535};

// The samples don't contain the white balance, but the ISO is fixed, a combination that none of
// the blocks before this one has. Its gain list has twenty rows, and the ISO table uses the last
// of them.
constexpr ColourScienceData data11Generation4 = {.version = 4,
    .reconstructionMode = 3,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations11,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains11,
    .isoLevels = isoLevels11,
    .clipLevel = 65535};

// isoLevels11 has no other users than this pair, while analogGains11 also serves 14, 23, 27 and
// 28. Measured gains for this model therefore need a new list, but measured levels can go into the
// old one.
constexpr ColourScienceData data11Generation5 = {.version = 5,
    .reconstructionMode = 3,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains11,
    .isoLevels = isoLevels11,
    .clipLevel = 65535};

// The first block with a reference of ISO 800. The clip exposure halves to 1.875, so their product
// stays 1500, and the only level is 1 at ISO 800. Set the reference back to 400 and the level
// list, whose numbers are relative to it, would be off by a stop.
constexpr ColourScienceData data12Generation4 = {.version = 4,
    .reconstructionMode = 0,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations12,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains12,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// filmReferenceIso is 0 as in all version 5 blocks, but filmClipExposure still has the 1.875 that
// goes with ISO 800. Copying the value 3.75 from another version 5 block would lose the difference
// between the two groups of models.
constexpr ColourScienceData data12Generation5 = {.version = 5,
    .reconstructionMode = 0,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains12,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// Uses the sixteen gain rows of model 07 from a start at ISO 800, which ends the range at 32 * 800
// = 25600. That is why isoEntries13 stops a stop earlier than isoEntries12.
constexpr ColourScienceData data13Generation4 = {.version = 4,
    .reconstructionMode = 1,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations12,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains07,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// Apart from the mode and the gain list this equals data12Generation5. The level list is the same,
// so the difference in range between the two comes entirely from the gain rows.
constexpr ColourScienceData data13Generation5 = {.version = 5,
    .reconstructionMode = 1,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains07,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// Serves models 14 and 22. Blocks 23 and 28 repeat it with the modes 3 and 0, so the gains and
// levels of four cameras stay in step only as long as these three pairs name the same lists.
constexpr ColourScienceData data14Generation4 = {.version = 4,
    .reconstructionMode = 2,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations07,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains11,
    .isoLevels = isoLevels14,
    .clipLevel = 65535};

// Model 22 has its own records but no data of its own: both of them point to the version 4 and 5
// blocks of 14.
constexpr ColourScienceData data14Generation5 = {.version = 5,
    .reconstructionMode = 2,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains11,
    .isoLevels = isoLevels14,
    .clipLevel = 65535};

// Model 12 with the mode 3 in place of 0. Both reach ISO 51200, because both use the nineteen rows
// of analogGains12.
constexpr ColourScienceData data15Generation4 = {.version = 4,
    .reconstructionMode = 3,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations12,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains12,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// Repeats data12Generation5 apart from the mode. As there, the reference ISO is 0 while the level
// list still counts from 800.
constexpr ColourScienceData data15Generation5 = {.version = 5,
    .reconstructionMode = 3,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains12,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// Model 13 with the mode 0. It also equals data12Generation4 except for the gain list, so it
// differs from one neighbour in how the samples are read and from the other in how far the gain
// goes.
constexpr ColourScienceData data16Generation4 = {.version = 4,
    .reconstructionMode = 0,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations12,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains07,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// The gain list comes from model 07, whose own levels have a reference of ISO 400. That works
// because gain rows have no ISO in them: the same row 15 means 25600 here at level 1 and there at
// level 2.
constexpr ColourScienceData data16Generation5 = {.version = 5,
    .reconstructionMode = 0,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains07,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// Equal to data05Generation4 except for the mode, 2 instead of 1. The mode is why 18 can't point
// to the block that 05, 09, 17 and 29 share, although its ISO table is the same.
constexpr ColourScienceData data18Generation4 = {.version = 4,
    .reconstructionMode = 2,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaults03,
    .gammaSaturations = saturations03,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains05,
    .isoLevels = isoLevels03,
    .clipLevel = 65535};

// Apart from the mode, this equals data05Generation5. Gains and levels are named in both, so an
// edit of analogGains05 reaches five models in all.
constexpr ColourScienceData data18Generation5 = {.version = 5,
    .reconstructionMode = 2,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains05,
    .isoLevels = isoLevels03,
    .clipLevel = 65535};

// Repeats data03Generation4 with the mode 0 and uses the same ISO table, with the same jump in
// gain above ISO 1000.
constexpr ColourScienceData data20Generation4 = {.version = 4,
    .reconstructionMode = 0,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaults03,
    .gammaSaturations = saturations03,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains03,
    .isoLevels = isoLevels03,
    .clipLevel = 65535};

// Since tone and saturation defaults are common to version 5, it differs from data04Generation5
// only in gains and levels. In version 4 the two also differ in tone and saturation.
constexpr ColourScienceData data20Generation5 = {.version = 5,
    .reconstructionMode = 0,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains03,
    .isoLevels = isoLevels03,
    .clipLevel = 65535};

// Another copy of data03Generation4, here with the mode 1. It has the mode of model 05 but keeps
// the nine gain rows of 03, and so it needs isoEntries03 and not isoEntries05. Swapping the tables
// would still compile, because the indices are plain numbers.
constexpr ColourScienceData data21Generation4 = {.version = 4,
    .reconstructionMode = 1,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaults03,
    .gammaSaturations = saturations03,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains03,
    .isoLevels = isoLevels03,
    .clipLevel = 65535};

// Differs from data05Generation5 in one field, the gain list. Merging the two would cut off the
// row that isoEntries03 uses for ISO 25600.
constexpr ColourScienceData data21Generation5 = {.version = 5,
    .reconstructionMode = 1,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains03,
    .isoLevels = isoLevels03,
    .clipLevel = 65535};

// Model 14 with the mode 3. Flags, gains and levels are the same, and so are both of its ISO
// tables.
constexpr ColourScienceData data23Generation4 = {.version = 4,
    .reconstructionMode = 3,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations07,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains11,
    .isoLevels = isoLevels14,
    .clipLevel = 65535};

// The version 5 partner keeps the applied white balance and the fixed ISO. Compared with
// data27Generation5 it has the same mode and gains, but the white balance can be edited and there
// are four levels instead of one.
constexpr ColourScienceData data23Generation5 = {.version = 5,
    .reconstructionMode = 3,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains11,
    .isoLevels = isoLevels14,
    .clipLevel = 65535};

// The single level is 1.587401 at ISO 1250, not 1 at 800, though the reference is 800. The lowest
// ISO of a model need not be its reference; the level is what connects the two.
constexpr ColourScienceData data24Generation4 = {.version = 4,
    .reconstructionMode = 0,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations24,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains24,
    .isoLevels = isoLevels24,
    .clipLevel = 65535};

// Equals data32Generation5 except for gains and levels. The shift of a third of a stop in the
// level, down from 1250 to 1000, comes with one more gain row, so both models end at ISO 12800.
constexpr ColourScienceData data24Generation5 = {.version = 5,
    .reconstructionMode = 0,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains24,
    .isoLevels = isoLevels24,
    .clipLevel = 65535};

// The mode is 1; all else is as in data24Generation4. The two share their ISO table as well.
constexpr ColourScienceData data25Generation4 = {.version = 4,
    .reconstructionMode = 1,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations24,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains24,
    .isoLevels = isoLevels24,
    .clipLevel = 65535};

// Same relation to data24Generation5. The level of isoLevels24 stays relative to 800 although the
// field for the reference is 0.
constexpr ColourScienceData data25Generation5 = {.version = 5,
    .reconstructionMode = 1,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains24,
    .isoLevels = isoLevels24,
    .clipLevel = 65535};

// Starts a stop below its reference, at level 0.5 for ISO 400, and still has the clip exposure
// 1.875 of the ISO 800 group. The ISO of the level row and filmReferenceIso are easily confused
// here: 400 is the first and 800 the second.
constexpr ColourScienceData data26Generation4 = {.version = 4,
    .reconstructionMode = 2,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations07,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = false,
    .isoEditable = false,
    .analogGains = analogGains12,
    .isoLevels = isoLevels26,
    .clipLevel = 65535};

// All settings are fixed, and the white balance is in the samples. Tests rely on these flags for
// this model. The gain list is that of model 12, whose top row of 64 gives 64 * 0.5 * 800 = 25600
// here.
constexpr ColourScienceData data26Generation5 = {.version = 5,
    .reconstructionMode = 2,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = false,
    .isoEditable = false,
    .analogGains = analogGains12,
    .isoLevels = isoLevels26,
    .clipLevel = 65535};

// Has the fixed settings of model 26 but the reference of ISO 400. Its highest ISO is the same,
// 25600, reached by another route: gain 80.63495 at level 0.7937005 is a factor of 64, and 64 *
// 400 = 25600.
constexpr ColourScienceData data27Generation4 = {.version = 4,
    .reconstructionMode = 3,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations07,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = false,
    .isoEditable = false,
    .analogGains = analogGains11,
    .isoLevels = isoLevels27,
    .clipLevel = 65535};

// Keeps the clip exposure at 3.75, unlike data26Generation5. With the reference ISO at 0 in both,
// this field and the level list are what is left of the difference in base sensitivity.
constexpr ColourScienceData data27Generation5 = {.version = 5,
    .reconstructionMode = 3,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = false,
    .isoEditable = false,
    .analogGains = analogGains11,
    .isoLevels = isoLevels27,
    .clipLevel = 65535};

// The third variation on model 14, with the mode 0. Its two ISO tables overlap between 2000 and
// 5000, exactly as for 14, 22 and 23.
constexpr ColourScienceData data28Generation4 = {.version = 4,
    .reconstructionMode = 0,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations07,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains11,
    .isoLevels = isoLevels14,
    .clipLevel = 65535};

// Has the same gains, levels and flags as data14Generation5. A change to how these cameras treat
// white balance or ISO has to be made in six blocks, two each for 14, 23 and 28.
constexpr ColourScienceData data28Generation5 = {.version = 5,
    .reconstructionMode = 0,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains11,
    .isoLevels = isoLevels14,
    .clipLevel = 65535};

// Uses the gains, levels and ISO table of model 08 with the treatment of model 11: the white
// balance isn't applied and can be edited. Samples from 08 and 30 thus need different handling at
// the same ISO.
constexpr ColourScienceData data30Generation4 = {.version = 4,
    .reconstructionMode = 2,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations11,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains08,
    .isoLevels = isoLevels08,
    .clipLevel = 65535};

// In version 5 the saturations no longer separate this block from data08Generation5. The mode and
// the two white balance flags still do.
constexpr ColourScienceData data30Generation5 = {.version = 5,
    .reconstructionMode = 2,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains08,
    .isoLevels = isoLevels08,
    .clipLevel = 65535};

// Level 1.2599211 at ISO 1000 on a reference of 800. Gains and levels belong together here: with
// the shorter analogGains24 the last entry of isoEntries32, row 11, would have no gain.
constexpr ColourScienceData data32Generation4 = {.version = 4,
    .reconstructionMode = 0,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations24,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains32,
    .isoLevels = isoLevels32,
    .clipLevel = 65535};

// Because the level list has one entry, ISO changes are gain changes throughout, as in the other
// blocks with one level. isoEditable is false in all of them.
constexpr ColourScienceData data32Generation5 = {.version = 5,
    .reconstructionMode = 0,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains32,
    .isoLevels = isoLevels32,
    .clipLevel = 65535};

// White balance is applied but can be edited, as for 07, while the reference is 800. It uses all
// 22 gain rows of analogGains08 from level 0.5 and so reaches 128 * 0.5 * 800 = 51200.
constexpr ColourScienceData data33Generation4 = {.version = 4,
    .reconstructionMode = 1,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations33,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains08,
    .isoLevels = isoLevels26,
    .clipLevel = 65535};

// Gamma 14, which appears in version 4 for this model alone, is in the shared version 5 list for
// its sake.
constexpr ColourScienceData data33Generation5 = {.version = 5,
    .reconstructionMode = 1,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = true,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains08,
    .isoLevels = isoLevels26,
    .clipLevel = 65535};

// Equals data10Generation4 except for the second gain row at 2.9. Its ISO table is that of model
// 10, which stays on row 0.
constexpr ColourScienceData data34Generation4 = {.version = 4,
    .reconstructionMode = 2,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations01,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains34,
    .isoLevels = isoLevels10,
    .clipLevel = 65535};

// The second row of analogGains34 has no entry in this model's ISO table. It must not be removed
// as unused, because model 35 shares the list and works entirely from that row.
constexpr ColourScienceData data34Generation5 = {.version = 5,
    .reconstructionMode = 2,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains34,
    .isoLevels = isoLevels10,
    .clipLevel = 65535};

// The mode is the only difference from data34Generation4. What really sets the two models apart at
// a given ISO is the gain row, and that choice is made in isoEntries35 and not here.
constexpr ColourScienceData data35Generation4 = {.version = 4,
    .reconstructionMode = 3,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations01,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains34,
    .isoLevels = isoLevels10,
    .clipLevel = 65535};

// The fields match data34Generation5 but for the mode. Giving this model measured gains would need
// a list of its own, with the row for the higher gain still at index 1.
constexpr ColourScienceData data35Generation5 = {.version = 5,
    .reconstructionMode = 3,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = true,
    .analogGains = analogGains34,
    .isoLevels = isoLevels10,
    .clipLevel = 65535};

// Shares its level list and reference with model 12 and has a shorter gain list, thirteen rows, so
// its range ends at 16 * 800 = 12800.
constexpr ColourScienceData data36Generation4 = {.version = 4,
    .reconstructionMode = 0,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations24,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains36,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// Differs from data12Generation5 in the gain list only. In version 4 the saturation lists differ
// too, since 12 has an entry for gamma 12 and this model hasn't.
constexpr ColourScienceData data36Generation5 = {.version = 5,
    .reconstructionMode = 0,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains36,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// Returns to the reference of ISO 400 with the clip exposure 3.75, although it shares gains and
// saturations with model 24, which uses 800. Those two lists don't depend on the reference; the
// level list does.
constexpr ColourScienceData data37Generation4 = {.version = 4,
    .reconstructionMode = 1,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations24,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains24,
    .isoLevels = isoLevels37,
    .clipLevel = 65535};

// The ISO can't be edited although there are seven levels. More than one level is thus no sign
// that a model allows it, and the flag has to be set on its own.
constexpr ColourScienceData data37Generation5 = {.version = 5,
    .reconstructionMode = 1,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains24,
    .isoLevels = isoLevels37,
    .clipLevel = 65535};

// The one user of analogGains38. Its levels go lower than those of 37 but end a third of a stop
// earlier, at level 1.
constexpr ColourScienceData data38Generation4 = {.version = 4,
    .reconstructionMode = 2,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations24,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains38,
    .isoLevels = isoLevels38,
    .clipLevel = 65535};

// Both blocks of this pair name analogGains38, whose fourteen rows are needed for ISO 8000. Going
// back to the list of model 36 in either version would lose that value there.
constexpr ColourScienceData data38Generation5 = {.version = 5,
    .reconstructionMode = 2,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains38,
    .isoLevels = isoLevels38,
    .clipLevel = 65535};

// Model 37 with the mode 3. Gains, levels, flags and the ISO table are shared.
constexpr ColourScienceData data39Generation4 = {.version = 4,
    .reconstructionMode = 3,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations24,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains24,
    .isoLevels = isoLevels37,
    .clipLevel = 65535};

// Follows data37Generation5 in all but the mode, so both models have the same seventeen ISO values
// in either version.
constexpr ColourScienceData data39Generation5 = {.version = 5,
    .reconstructionMode = 3,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains24,
    .isoLevels = isoLevels37,
    .clipLevel = 65535};

// Combines the levels of model 38 with the gains of model 36. Levels and gains are independent
// lists, and only the ISO table, isoEntries40, is made for this combination.
constexpr ColourScienceData data40Generation4 = {.version = 4,
    .reconstructionMode = 0,
    .filmWhiteCode = 940,
    .filmReferenceIso = 400,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations24,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains36,
    .isoLevels = isoLevels38,
    .clipLevel = 65535};

// The reference behind isoLevels38 is 400, so the clip exposure is 3.75 here, whereas 36 and 42
// use the same gain list with 1.875.
constexpr ColourScienceData data40Generation5 = {.version = 5,
    .reconstructionMode = 0,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 3.75,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains36,
    .isoLevels = isoLevels38,
    .clipLevel = 65535};

// Model 32 with the mode 1. It also has the mode of 25, but starts at ISO 1000 instead of 1250 and
// has the longer gain list.
constexpr ColourScienceData data41Generation4 = {.version = 4,
    .reconstructionMode = 1,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations24,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains32,
    .isoLevels = isoLevels32,
    .clipLevel = 65535};

// Gains, levels and clip exposure are those of data32Generation5; the ISO table is common to both
// models too.
constexpr ColourScienceData data41Generation5 = {.version = 5,
    .reconstructionMode = 1,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains32,
    .isoLevels = isoLevels32,
    .clipLevel = 65535};

// The last model, and model 36 with the mode 2. A new model that differs only in such a field
// still needs a complete pair of blocks.
constexpr ColourScienceData data42Generation4 = {.version = 4,
    .reconstructionMode = 2,
    .filmWhiteCode = 940,
    .filmReferenceIso = 800,
    .filmIsoExponent = 0.15,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 128,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration4,
    .gammaSaturations = saturations24,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains36,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// Uses the same lists as data36Generation5. With one level and thirteen gain rows there are
// exactly thirteen ISO values, one for each gain row.
constexpr ColourScienceData data42Generation5 = {.version = 5,
    .reconstructionMode = 2,
    .filmWhiteCode = 0,
    .filmReferenceIso = 0,
    .filmIsoExponent = 0,
    .outputBlackLevel = 512,
    .inputBlackLevel = 256,
    .filmBlackCode = 64,
    .filmMiddleGreyCode = 400,
    .blackLevelBitDepth = 15,
    .filmClipExposure = 1.875,
    .toneDefaults = toneDefaultsGeneration5,
    .gammaSaturations = saturationsGeneration5,
    .gamutCompressionThreshold = 0.5714286,
    .gamutMeasureLevel = 226,
    .gamutMeasureLevelBitDepth = 16,
    .gamutCompressionLimit = 0.71875,
    .asShotWhiteBalanceApplied = false,
    .whiteBalanceEditable = true,
    .isoEditable = false,
    .analogGains = analogGains36,
    .isoLevels = isoLevels12,
    .clipLevel = 65535};

// ISO tables

constexpr IsoEntry isoEntries01[] = {{200, 0, 0, 0}, {250, 0, 0, 1}, {320, 0, 0, 2}, {400, 0, 0, 3}, {500, 0, 0, 4},
    {640, 0, 0, 5}, {800, 0, 0, 6}, {1000, 0, 0, 7}, {1250, 0, 0, 8}, {1600, 0, 0, 9}, {2000, 0, 0, 10},
    {2500, 0, 0, 11}, {3200, 0, 0, 12}};
// The third and fourth numbers are positions in the gain and level lists of the model's data
// block. Here the gain stays at row 0 and the level runs through isoLevels02, so ISO 1600 is gain
// 1 at level 4, times 400. An index past the end of a list compiles without complaint, since the
// lists aren't connected to this table.
constexpr IsoEntry isoEntries02[] = {{200, 0, 0, 0}, {400, 0, 0, 1}, {800, 0, 0, 2}, {1600, 0, 0, 3}};
constexpr IsoEntry isoEntries03[] = {{100, 0, 0, 0}, {125, 0, 0, 1}, {160, 0, 0, 2}, {200, 0, 0, 3}, {250, 0, 0, 4},
    {320, 0, 0, 5}, {400, 0, 0, 6}, {500, 0, 0, 7}, {640, 0, 0, 8}, {800, 0, 0, 9}, {1000, 0, 0, 10}, {1250, 20, 1, 1},
    {1600, 20, 1, 2}, {2000, 20, 1, 3}, {2500, 20, 1, 4}, {3200, 20, 1, 5}, {4000, 20, 1, 6}, {5000, 20, 1, 7},
    {6400, 22, 2, 7}, {8000, 24, 3, 7}, {10000, 26, 4, 7}, {12800, 28, 5, 7}, {16000, 30, 6, 7}, {20000, 32, 7, 7},
    {25600, 34, 8, 7}};
// Follows isoEntries03 up to 5000. At 6400 it takes one more level, index 8, before the gain moves
// on, because analogGains05 has one row less. The top value is then 40.317474 * 1.587401 * 400 =
// 25600, the same ISO with less gain and a higher level.
constexpr IsoEntry isoEntries05[] = {{100, 0, 0, 0}, {125, 0, 0, 1}, {160, 0, 0, 2}, {200, 0, 0, 3}, {250, 0, 0, 4},
    {320, 0, 0, 5}, {400, 0, 0, 6}, {500, 0, 0, 7}, {640, 0, 0, 8}, {800, 0, 0, 9}, {1000, 0, 0, 10}, {1250, 20, 1, 1},
    {1600, 20, 1, 2}, {2000, 20, 1, 3}, {2500, 20, 1, 4}, {3200, 20, 1, 5}, {4000, 20, 1, 6}, {5000, 20, 1, 7},
    {6400, 20, 1, 8}, {8000, 22, 2, 8}, {10000, 24, 3, 8}, {12800, 26, 4, 8}, {16000, 28, 5, 8}, {20000, 30, 6, 8},
    {25600, 32, 7, 8}};
// The decibels are counted from the second gain row, so gain 1 is -6 and gain 8, which is 18 dB,
// is 12. The 6 at the end of this model's row in the camera table is the difference. Each gain row
// covers a stop with three levels, and the last entry adds the fourth level, because no further
// gain row follows: 8 * 1 * 400 = 3200.
constexpr IsoEntry isoEntries06[] = {{200, -6, 0, 0}, {250, -6, 0, 1}, {320, -6, 0, 2}, {400, 0, 1, 0}, {500, 0, 1, 1},
    {640, 0, 1, 2}, {800, 6, 2, 0}, {1000, 6, 2, 1}, {1250, 6, 2, 2}, {1600, 12, 3, 0}, {2000, 12, 3, 1},
    {2500, 12, 3, 2}, {3200, 12, 3, 3}};
// The first of four tables for one model, whose ranges overlap. It covers the low gains and goes a
// single step beyond the highest level, to ISO 1000.
constexpr IsoEntry isoEntries07a[] = {{200, 0, 0, 0}, {250, 0, 0, 1}, {320, 0, 0, 2}, {400, 0, 0, 3}, {500, 0, 0, 4},
    {640, 0, 0, 5}, {800, 0, 0, 6}, {1000, 2, 1, 6}};
// Begins with all the entries of isoEntries07a and continues the same way to 2000. A value found
// in both tables therefore means the same gain and level.
constexpr IsoEntry isoEntries07b[] = {{200, 0, 0, 0}, {250, 0, 0, 1}, {320, 0, 0, 2}, {400, 0, 0, 3}, {500, 0, 0, 4},
    {640, 0, 0, 5}, {800, 0, 0, 6}, {1000, 2, 1, 6}, {1250, 4, 2, 6}, {1600, 6, 3, 6}, {2000, 8, 4, 6}};
// Starts at gain row 5 with the lowest level, so it reaches the values that it shares with the
// first two tables by another route. ISO 640 is gain 3.174802 at level 0.5 here, but gain 1 at
// level 1.587401 in isoEntries07a. The ISO value alone doesn't determine the gain for this model;
// the table has to be known too.
constexpr IsoEntry isoEntries07c[] = {{640, 10, 5, 0}, {800, 10, 5, 1}, {1000, 10, 5, 2}, {1250, 10, 5, 3},
    {1600, 10, 5, 4}, {2000, 10, 5, 5}, {2500, 10, 5, 6}, {3200, 12, 6, 6}, {4000, 14, 7, 6}, {5000, 16, 8, 6},
    {6400, 18, 9, 6}, {8000, 20, 10, 6}, {10000, 22, 11, 6}, {12800, 24, 12, 6}};
// Holds the same entries as isoEntries07c from 1000 to 12800, and three more up to 25600. It
// leaves out 640 and 800. The last entry needs gain row 15, the last one of analogGains07.
constexpr IsoEntry isoEntries07d[] = {{1000, 10, 5, 2}, {1250, 10, 5, 3}, {1600, 10, 5, 4}, {2000, 10, 5, 5},
    {2500, 10, 5, 6}, {3200, 12, 6, 6}, {4000, 14, 7, 6}, {5000, 16, 8, 6}, {6400, 18, 9, 6}, {8000, 20, 10, 6},
    {10000, 22, 11, 6}, {12800, 24, 12, 6}, {16000, 26, 13, 6}, {20000, 28, 14, 6}, {25600, 30, 15, 6}};
// Ten levels at gain 1, then one gain row per third of a stop with the level held at index 9.
// Beyond ISO 800 the decibels are twice the row index, since a third of a stop is 2.007 dB. At the
// top, 128 * 2 * 400 = 102400.
constexpr IsoEntry isoEntries08[] = {{100, 0, 0, 0}, {125, 0, 0, 1}, {160, 0, 0, 2}, {200, 0, 0, 3}, {250, 0, 0, 4},
    {320, 0, 0, 5}, {400, 0, 0, 6}, {500, 0, 0, 7}, {640, 0, 0, 8}, {800, 0, 0, 9}, {1000, 2, 1, 9}, {1250, 4, 2, 9},
    {1600, 6, 3, 9}, {2000, 8, 4, 9}, {2500, 10, 5, 9}, {3200, 12, 6, 9}, {4000, 14, 7, 9}, {5000, 16, 8, 9},
    {6400, 18, 9, 9}, {8000, 20, 10, 9}, {10000, 22, 11, 9}, {12800, 24, 12, 9}, {16000, 26, 13, 9}, {20000, 28, 14, 9},
    {25600, 30, 15, 9}, {32000, 32, 16, 9}, {40000, 34, 17, 9}, {51200, 36, 18, 9}, {64000, 38, 19, 9},
    {80000, 40, 20, 9}, {102400, 42, 21, 9}};
// The level index alone changes, from 0 to 14, and it matches the position in isoLevels10. Models
// 10 and 34 share the table, which works for 34 because row 0 of its gain list is the same as that
// of 10.
constexpr IsoEntry isoEntries10[] = {{125, 0, 0, 0}, {160, 0, 0, 1}, {200, 0, 0, 2}, {250, 0, 0, 3}, {320, 0, 0, 4},
    {400, 0, 0, 5}, {500, 0, 0, 6}, {640, 0, 0, 7}, {800, 0, 0, 8}, {1000, 0, 0, 9}, {1250, 0, 0, 10}, {1600, 0, 0, 11},
    {2000, 0, 0, 12}, {2500, 0, 0, 13}, {3200, 0, 0, 14}};
// The switch from level to gain comes two entries later than in isoEntries08, after 1250. It
// therefore reaches ISO 102400 with gain row 19 instead of 21, as the held level is 3.174802 and
// not 2.
constexpr IsoEntry isoEntries11[] = {{100, 0, 0, 0}, {125, 0, 0, 1}, {160, 0, 0, 2}, {200, 0, 0, 3}, {250, 0, 0, 4},
    {320, 0, 0, 5}, {400, 0, 0, 6}, {500, 0, 0, 7}, {640, 0, 0, 8}, {800, 0, 0, 9}, {1000, 0, 0, 10}, {1250, 0, 0, 11},
    {1600, 2, 1, 11}, {2000, 4, 2, 11}, {2500, 6, 3, 11}, {3200, 8, 4, 11}, {4000, 10, 5, 11}, {5000, 12, 6, 11},
    {6400, 14, 7, 11}, {8000, 16, 8, 11}, {10000, 18, 9, 11}, {12800, 20, 10, 11}, {16000, 22, 11, 11},
    {20000, 24, 12, 11}, {25600, 26, 13, 11}, {32000, 28, 14, 11}, {40000, 30, 15, 11}, {51200, 32, 16, 11},
    {64000, 34, 17, 11}, {80000, 36, 18, 11}, {102400, 38, 19, 11}};
// Steps of a sixth of a stop, twice as fine as the gain rows. The decibels count every step while
// the gain row is half of them, rounded down: ISO 900 has 1 dB and still row 0, ISO 1000 has 2 dB
// and row 1. In the odd entries the second number thus carries a decibel that the gain row doesn't
// show, so it can't be worked out from the row.
constexpr IsoEntry isoEntries12[] = {{800, 0, 0, 0}, {900, 1, 0, 0}, {1000, 2, 1, 0}, {1100, 3, 1, 0}, {1250, 4, 2, 0},
    {1400, 5, 2, 0}, {1600, 6, 3, 0}, {1800, 7, 3, 0}, {2000, 8, 4, 0}, {2200, 9, 4, 0}, {2500, 10, 5, 0},
    {2800, 11, 5, 0}, {3200, 12, 6, 0}, {3600, 13, 6, 0}, {4000, 14, 7, 0}, {4500, 15, 7, 0}, {5000, 16, 8, 0},
    {5700, 17, 8, 0}, {6400, 18, 9, 0}, {7200, 19, 9, 0}, {8000, 20, 10, 0}, {8900, 21, 10, 0}, {10000, 22, 11, 0},
    {11300, 23, 11, 0}, {12800, 24, 12, 0}, {14300, 25, 12, 0}, {16000, 26, 13, 0}, {17900, 27, 13, 0},
    {20000, 28, 14, 0}, {22600, 29, 14, 0}, {25600, 30, 15, 0}, {28600, 31, 15, 0}, {32000, 32, 16, 0},
    {35800, 33, 16, 0}, {40000, 34, 17, 0}, {45300, 35, 17, 0}, {51200, 36, 18, 0}};
// The entries of isoEntries12 up to 25600. It ends at row 15 because the models that use it have
// the sixteen rows of analogGains07; the longer table would point beyond them.
constexpr IsoEntry isoEntries13[] = {{800, 0, 0, 0}, {900, 1, 0, 0}, {1000, 2, 1, 0}, {1100, 3, 1, 0}, {1250, 4, 2, 0},
    {1400, 5, 2, 0}, {1600, 6, 3, 0}, {1800, 7, 3, 0}, {2000, 8, 4, 0}, {2200, 9, 4, 0}, {2500, 10, 5, 0},
    {2800, 11, 5, 0}, {3200, 12, 6, 0}, {3600, 13, 6, 0}, {4000, 14, 7, 0}, {4500, 15, 7, 0}, {5000, 16, 8, 0},
    {5700, 17, 8, 0}, {6400, 18, 9, 0}, {7200, 19, 9, 0}, {8000, 20, 10, 0}, {8900, 21, 10, 0}, {10000, 22, 11, 0},
    {11300, 23, 11, 0}, {12800, 24, 12, 0}, {14300, 25, 12, 0}, {16000, 26, 13, 0}, {17900, 27, 13, 0},
    {20000, 28, 14, 0}, {22600, 29, 14, 0}, {25600, 30, 15, 0}};
// The low half of two overlapping tables. After the four levels at gain 1 the level stays at index
// 3, so ISO 800 is 1.2599211 * 1.587401 * 400 = 800.
constexpr IsoEntry isoEntries14a[] = {{320, 0, 0, 0}, {400, 0, 0, 1}, {500, 0, 0, 2}, {640, 0, 0, 3}, {800, 2, 1, 3},
    {1000, 4, 2, 3}, {1250, 6, 3, 3}, {1600, 8, 4, 3}, {2000, 10, 5, 3}, {2500, 12, 6, 3}, {3200, 14, 7, 3},
    {4000, 16, 8, 3}, {5000, 18, 9, 3}};
// Repeats the five entries from 2000 to 5000 with the same gains and levels as isoEntries14a.
// Unlike the tables of model 07, either table gives the same answer for a shared value, and a
// change to one of these entries has to be made in both.
constexpr IsoEntry isoEntries14b[] = {{2000, 10, 5, 3}, {2500, 12, 6, 3}, {3200, 14, 7, 3}, {4000, 16, 8, 3},
    {5000, 18, 9, 3}, {6400, 20, 10, 3}, {8000, 22, 11, 3}, {10000, 24, 12, 3}, {12800, 26, 13, 3}, {16000, 28, 14, 3},
    {20000, 30, 15, 3}, {25600, 32, 16, 3}, {32000, 34, 17, 3}, {40000, 36, 18, 3}, {51200, 38, 19, 3}};
// With a single level, the level index is always 0 and the gain row is the position in the table.
// The first ISO is 1250 because that level is 1.587401 on a reference of 800.
constexpr IsoEntry isoEntries24[] = {{1250, 0, 0, 0}, {1600, 2, 1, 0}, {2000, 4, 2, 0}, {2500, 6, 3, 0},
    {3200, 8, 4, 0}, {4000, 10, 5, 0}, {5000, 12, 6, 0}, {6400, 14, 7, 0}, {8000, 16, 8, 0}, {10000, 18, 9, 0},
    {12800, 20, 10, 0}};
// ISO 400 at level 0.5 on a reference of 800; from there each third of a stop is one gain row. The
// table ends at 2000, the value where the next one begins.
constexpr IsoEntry isoEntries26a[] = {{400, 0, 0, 0}, {500, 2, 1, 0}, {640, 4, 2, 0}, {800, 6, 3, 0}, {1000, 8, 4, 0},
    {1250, 10, 5, 0}, {1600, 12, 6, 0}, {2000, 14, 7, 0}};
// The first entry repeats the last of isoEntries26a, so the two tables share one ISO value. The 19
// in the camera table counts it once: 8 + 12 - 1.
constexpr IsoEntry isoEntries26b[] = {{2000, 14, 7, 0}, {2500, 16, 8, 0}, {3200, 18, 9, 0}, {4000, 20, 10, 0},
    {5000, 22, 11, 0}, {6400, 24, 12, 0}, {8000, 26, 13, 0}, {10000, 28, 14, 0}, {12800, 30, 15, 0}, {16000, 32, 16, 0},
    {20000, 34, 17, 0}, {25600, 36, 18, 0}};
// Looks like isoEntries26a moved down a third of a stop, but the reference behind it is 400: gain
// 5.0396843 at level 0.7937005 is a factor of 4, hence ISO 1600 at the end.
constexpr IsoEntry isoEntries27a[] = {{320, 0, 0, 0}, {400, 2, 1, 0}, {500, 4, 2, 0}, {640, 6, 3, 0}, {800, 8, 4, 0},
    {1000, 10, 5, 0}, {1250, 12, 6, 0}, {1600, 14, 7, 0}};
// Shares ISO 1600 with the table before. Its last entry uses row 19, the final row of
// analogGains11.
constexpr IsoEntry isoEntries27b[] = {{1600, 14, 7, 0}, {2000, 16, 8, 0}, {2500, 18, 9, 0}, {3200, 20, 10, 0},
    {4000, 22, 11, 0}, {5000, 24, 12, 0}, {6400, 26, 13, 0}, {8000, 28, 14, 0}, {10000, 30, 15, 0}, {12800, 32, 16, 0},
    {16000, 34, 17, 0}, {20000, 36, 18, 0}, {25600, 38, 19, 0}};
// Twelve entries for the twelve rows of analogGains32, one each. Adding an ISO value at the end
// means adding a gain row first.
constexpr IsoEntry isoEntries32[] = {{1000, 0, 0, 0}, {1250, 2, 1, 0}, {1600, 4, 2, 0}, {2000, 6, 3, 0},
    {2500, 8, 4, 0}, {3200, 10, 5, 0}, {4000, 12, 6, 0}, {5000, 14, 7, 0}, {6400, 16, 8, 0}, {8000, 18, 9, 0},
    {10000, 20, 10, 0}, {12800, 22, 11, 0}};
// Starts with the same entries as the two tables of model 26 put together, then goes on to 51200
// in one table. The three extra values need gain rows 19 to 21, which analogGains08 has and the
// list of model 26 hasn't.
constexpr IsoEntry isoEntries33[] = {{400, 0, 0, 0}, {500, 2, 1, 0}, {640, 4, 2, 0}, {800, 6, 3, 0}, {1000, 8, 4, 0},
    {1250, 10, 5, 0}, {1600, 12, 6, 0}, {2000, 14, 7, 0}, {2500, 16, 8, 0}, {3200, 18, 9, 0}, {4000, 20, 10, 0},
    {5000, 22, 11, 0}, {6400, 24, 12, 0}, {8000, 26, 13, 0}, {10000, 28, 14, 0}, {12800, 30, 15, 0}, {16000, 32, 16, 0},
    {20000, 34, 17, 0}, {25600, 36, 18, 0}, {32000, 38, 19, 0}, {40000, 40, 20, 0}, {51200, 42, 21, 0}};
constexpr IsoEntry isoEntries35[] = {{125, 9, 1, 0}, {160, 9, 1, 1}, {200, 9, 1, 2}, {250, 9, 1, 3}, {320, 9, 1, 4},
    {400, 9, 1, 5}, {500, 9, 1, 6}, {640, 9, 1, 7}, {800, 9, 1, 8}, {1000, 9, 1, 9}, {1250, 9, 1, 10}, {1600, 9, 1, 11},
    {2000, 9, 1, 12}, {2500, 9, 1, 13}, {3200, 9, 1, 14}};
// Has the values of isoEntries12 in whole thirds of a stop, up to 12800, so every entry moves the
// gain by one row.
constexpr IsoEntry isoEntries36[] = {{800, 0, 0, 0}, {1000, 2, 1, 0}, {1250, 4, 2, 0}, {1600, 6, 3, 0}, {2000, 8, 4, 0},
    {2500, 10, 5, 0}, {3200, 12, 6, 0}, {4000, 14, 7, 0}, {5000, 16, 8, 0}, {6400, 18, 9, 0}, {8000, 20, 10, 0},
    {10000, 22, 11, 0}, {12800, 24, 12, 0}};
// Seven levels at gain 1, then ten steps of gain at level index 6, which is 1.2599211. The end is
// 10.079369 * 1.2599211 * 400 = 5080, listed as 5000.
constexpr IsoEntry isoEntries37[] = {{125, 0, 0, 0}, {160, 0, 0, 1}, {200, 0, 0, 2}, {250, 0, 0, 3}, {320, 0, 0, 4},
    {400, 0, 0, 5}, {500, 0, 0, 6}, {640, 2, 1, 6}, {800, 4, 2, 6}, {1000, 6, 3, 6}, {1250, 8, 4, 6}, {1600, 10, 5, 6},
    {2000, 12, 6, 6}, {2500, 14, 7, 6}, {3200, 16, 8, 6}, {4000, 18, 9, 6}, {5000, 20, 10, 6}};
// Changes to gain above 400, one entry earlier in ISO than isoEntries37, because the highest level
// is 1. From then on the gain is simply the ISO divided by 400, apart from rounding.
constexpr IsoEntry isoEntries38[] = {{100, 0, 0, 0}, {125, 0, 0, 1}, {160, 0, 0, 2}, {200, 0, 0, 3}, {250, 0, 0, 4},
    {320, 0, 0, 5}, {400, 0, 0, 6}, {500, 2, 1, 6}, {640, 4, 2, 6}, {800, 6, 3, 6}, {1000, 8, 4, 6}, {1250, 10, 5, 6},
    {1600, 12, 6, 6}, {2000, 14, 7, 6}, {2500, 16, 8, 6}, {3200, 18, 9, 6}, {4000, 20, 10, 6}, {5000, 22, 11, 6},
    {6400, 24, 12, 6}, {8000, 26, 13, 6}};
// The entries of isoEntries38 without the last one, 8000. The models share their levels, but this
// one's gain list ends at 16, and 16 * 400 = 6400.
constexpr IsoEntry isoEntries40[] = {{100, 0, 0, 0}, {125, 0, 0, 1}, {160, 0, 0, 2}, {200, 0, 0, 3}, {250, 0, 0, 4},
    {320, 0, 0, 5}, {400, 0, 0, 6}, {500, 2, 1, 6}, {640, 4, 2, 6}, {800, 6, 3, 6}, {1000, 8, 4, 6}, {1250, 10, 5, 6},
    {1600, 12, 6, 6}, {2000, 14, 7, 6}, {2500, 16, 8, 6}, {3200, 18, 9, 6}, {4000, 20, 10, 6}, {5000, 22, 11, 6},
    {6400, 24, 12, 6}};

// Models

constexpr ColourScienceRecord records01[] = {
    {4, &data01Generation4, &illuminants01}, {5, &data01Generation5, &illuminants01}};
// Two variants of the calibration point to the same records, so picking either gives the same
// numbers. Both rows are still needed for a lookup by variant number to succeed. The version at
// the start of a record must equal the version inside the block that it points to.
constexpr CalibrationVariantRow rows01[] = {{1, records01, false}, {2, records01, false}};
// The list has one element per ISO table of the model. Most models have one; 07 has four, and 14,
// 22, 23, 26, 27 and 28 have two.
constexpr IsoTable isoTables01[] = {isoEntries01};

constexpr ColourScienceRecord records02[] = {
    {4, &data02Generation4, &illuminants01}, {5, &data02Generation5, &illuminants01}};
constexpr CalibrationVariantRow rows02[] = {{1, records02, false}};
constexpr IsoTable isoTables02[] = {isoEntries02};

constexpr ColourScienceRecord records03[] = {
    {4, &data03Generation4, &illuminants03}, {5, &data03Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows03[] = {{1, records03, false}};
constexpr IsoTable isoTables03[] = {isoEntries03};

constexpr ColourScienceRecord records04[] = {
    {4, &data04Generation4, &illuminants03}, {5, &data04Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows04[] = {{1, records04, false}};
// Borrows the ISO table of model 01. This holds because data04 names the same gain and level lists
// as data01, so the positions mean the same.
constexpr IsoTable isoTables04[] = {isoEntries01};

constexpr ColourScienceRecord records05[] = {
    {4, &data05Generation4, &illuminants03}, {5, &data05Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows05[] = {{1, records05, false}};
constexpr IsoTable isoTables05[] = {isoEntries05};

constexpr ColourScienceRecord records06[] = {
    {4, &data06Generation4, &illuminants06}, {5, &data06Generation5, &illuminants06}};
constexpr CalibrationVariantRow rows06[] = {{1, records06, false}};
constexpr IsoTable isoTables06[] = {isoEntries06};

constexpr ColourScienceRecord records07[] = {
    {4, &data07Generation4, &illuminants03}, {5, &data07Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows07[] = {{1, records07, false}};
// Readers see these tables by position, so the order belongs to the data. ISO 640 alone has two
// different gains among them, and putting the tables in another order would exchange the two.
constexpr IsoTable isoTables07[] = {isoEntries07a, isoEntries07b, isoEntries07c, isoEntries07d};

constexpr ColourScienceRecord records08[] = {
    {4, &data08Generation4, &illuminants03}, {5, &data08Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows08[] = {{1, records08, false}, {2, records08, false}};
constexpr IsoTable isoTables08[] = {isoEntries08};

constexpr ColourScienceRecord records09[] = {
    {4, &data05Generation4, &illuminants03}, {5, &data05Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows09[] = {{1, records09, false}};
constexpr IsoTable isoTables09[] = {isoEntries05};

constexpr ColourScienceRecord records10[] = {
    {4, &data10Generation4, &illuminants03}, {5, &data10Generation5, &illuminants03}};
// The flag is true for models 10, 34 and 35 and false for all others. These three are also the
// ones that use isoLevels10.
constexpr CalibrationVariantRow rows10[] = {{1, records10, true}};
constexpr IsoTable isoTables10[] = {isoEntries10};

constexpr ColourScienceRecord records11[] = {
    {4, &data11Generation4, &illuminants03}, {5, &data11Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows11[] = {{1, records11, false}};
constexpr IsoTable isoTables11[] = {isoEntries11};

constexpr ColourScienceRecord records12[] = {
    {4, &data12Generation4, &illuminants03}, {5, &data12Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows12[] = {{1, records12, false}};
constexpr IsoTable isoTables12[] = {isoEntries12};

constexpr ColourScienceRecord records13[] = {
    {4, &data13Generation4, &illuminants03}, {5, &data13Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows13[] = {{1, records13, false}};
constexpr IsoTable isoTables13[] = {isoEntries13};

constexpr ColourScienceRecord records14[] = {
    {4, &data14Generation4, &illuminants03}, {5, &data14Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows14[] = {{1, records14, false}};
// Both halves have to be listed, or the values above 5000 would be missing and the count of 23 in
// the camera table would be wrong.
constexpr IsoTable isoTables14[] = {isoEntries14a, isoEntries14b};

constexpr ColourScienceRecord records15[] = {
    {4, &data15Generation4, &illuminants03}, {5, &data15Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows15[] = {{1, records15, false}};
constexpr IsoTable isoTables15[] = {isoEntries12};

constexpr ColourScienceRecord records16[] = {
    {4, &data16Generation4, &illuminants03}, {5, &data16Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows16[] = {{1, records16, false}};
constexpr IsoTable isoTables16[] = {isoEntries13};

// A complete record list that points to the blocks of model 05. Having its own list lets this
// model get its own data later by changing these pointers, without touching 05, 09 or 29.
constexpr ColourScienceRecord records17[] = {
    {4, &data05Generation4, &illuminants03}, {5, &data05Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows17[] = {{1, records17, false}};
constexpr IsoTable isoTables17[] = {isoEntries05};

constexpr ColourScienceRecord records18[] = {
    {4, &data18Generation4, &illuminants03}, {5, &data18Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows18[] = {{1, records18, false}};
constexpr IsoTable isoTables18[] = {isoEntries05};

constexpr ColourScienceRecord records19[] = {
    {4, &data03Generation4, &illuminants03}, {5, &data03Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows19[] = {{1, records19, false}};
constexpr IsoTable isoTables19[] = {isoEntries03};

constexpr ColourScienceRecord records20[] = {
    {4, &data20Generation4, &illuminants03}, {5, &data20Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows20[] = {{1, records20, false}};
constexpr IsoTable isoTables20[] = {isoEntries03};

constexpr ColourScienceRecord records21[] = {
    {4, &data21Generation4, &illuminants03}, {5, &data21Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows21[] = {{1, records21, false}};
constexpr IsoTable isoTables21[] = {isoEntries03};

// Borrows both data blocks and both ISO tables from model 14. Whoever changes the gain or level
// lists of 14 changes this camera too.
constexpr ColourScienceRecord records22[] = {
    {4, &data14Generation4, &illuminants03}, {5, &data14Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows22[] = {{1, records22, false}};
constexpr IsoTable isoTables22[] = {isoEntries14a, isoEntries14b};

constexpr ColourScienceRecord records23[] = {
    {4, &data23Generation4, &illuminants03}, {5, &data23Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows23[] = {{1, records23, false}};
constexpr IsoTable isoTables23[] = {isoEntries14a, isoEntries14b};

constexpr ColourScienceRecord records24[] = {
    {4, &data24Generation4, &illuminants03}, {5, &data24Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows24[] = {{1, records24, false}};
constexpr IsoTable isoTables24[] = {isoEntries24};

constexpr ColourScienceRecord records25[] = {
    {4, &data25Generation4, &illuminants03}, {5, &data25Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows25[] = {{1, records25, false}};
constexpr IsoTable isoTables25[] = {isoEntries24};

constexpr ColourScienceRecord records26[] = {
    {4, &data26Generation4, &illuminants03}, {5, &data26Generation5, &illuminants03}};
// Like 01, 08 and 27, this model has a second variant with the same records. New data for one
// variant would need a second record list.
constexpr CalibrationVariantRow rows26[] = {{1, records26, false}, {2, records26, false}};
constexpr IsoTable isoTables26[] = {isoEntries26a, isoEntries26b};

constexpr ColourScienceRecord records27[] = {
    {4, &data27Generation4, &illuminants03}, {5, &data27Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows27[] = {{1, records27, false}, {2, records27, false}};
constexpr IsoTable isoTables27[] = {isoEntries27a, isoEntries27b};

constexpr ColourScienceRecord records28[] = {
    {4, &data28Generation4, &illuminants03}, {5, &data28Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows28[] = {{1, records28, false}};
constexpr IsoTable isoTables28[] = {isoEntries14a, isoEntries14b};

constexpr ColourScienceRecord records29[] = {
    {4, &data05Generation4, &illuminants03}, {5, &data05Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows29[] = {{1, records29, false}};
constexpr IsoTable isoTables29[] = {isoEntries05};

constexpr ColourScienceRecord records30[] = {
    {4, &data30Generation4, &illuminants03}, {5, &data30Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows30[] = {{1, records30, false}};
constexpr IsoTable isoTables30[] = {isoEntries08};

constexpr ColourScienceRecord records31[] = {
    {4, &data03Generation4, &illuminants03}, {5, &data03Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows31[] = {{1, records31, false}};
constexpr IsoTable isoTables31[] = {isoEntries03};

constexpr ColourScienceRecord records32[] = {
    {4, &data32Generation4, &illuminants03}, {5, &data32Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows32[] = {{1, records32, false}};
constexpr IsoTable isoTables32[] = {isoEntries32};

constexpr ColourScienceRecord records33[] = {
    {4, &data33Generation4, &illuminants03}, {5, &data33Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows33[] = {{1, records33, false}};
constexpr IsoTable isoTables33[] = {isoEntries33};

constexpr ColourScienceRecord records34[] = {
    {4, &data34Generation4, &illuminants03}, {5, &data34Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows34[] = {{1, records34, true}};
constexpr IsoTable isoTables34[] = {isoEntries10};

constexpr ColourScienceRecord records35[] = {
    {4, &data35Generation4, &illuminants03}, {5, &data35Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows35[] = {{1, records35, true}};
// Must not be replaced by isoEntries10, although the ISO values agree: that would move the model
// from the gain of 2.9 to the gain of 1.
constexpr IsoTable isoTables35[] = {isoEntries35};

constexpr ColourScienceRecord records36[] = {
    {4, &data36Generation4, &illuminants03}, {5, &data36Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows36[] = {{1, records36, false}};
constexpr IsoTable isoTables36[] = {isoEntries36};

constexpr ColourScienceRecord records37[] = {
    {4, &data37Generation4, &illuminants03}, {5, &data37Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows37[] = {{1, records37, false}};
constexpr IsoTable isoTables37[] = {isoEntries37};

constexpr ColourScienceRecord records38[] = {
    {4, &data38Generation4, &illuminants03}, {5, &data38Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows38[] = {{1, records38, false}};
constexpr IsoTable isoTables38[] = {isoEntries38};

constexpr ColourScienceRecord records39[] = {
    {4, &data39Generation4, &illuminants03}, {5, &data39Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows39[] = {{1, records39, false}};
constexpr IsoTable isoTables39[] = {isoEntries37};

constexpr ColourScienceRecord records40[] = {
    {4, &data40Generation4, &illuminants03}, {5, &data40Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows40[] = {{1, records40, false}};
// Needs its own table despite sharing levels with 38 and gains with 36. The table of 38 asks for
// gain row 13, which doesn't exist here, and the table of 36 starts from another reference.
constexpr IsoTable isoTables40[] = {isoEntries40};

constexpr ColourScienceRecord records41[] = {
    {4, &data41Generation4, &illuminants03}, {5, &data41Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows41[] = {{1, records41, false}};
constexpr IsoTable isoTables41[] = {isoEntries32};

constexpr ColourScienceRecord records42[] = {
    {4, &data42Generation4, &illuminants03}, {5, &data42Generation5, &illuminants03}};
constexpr CalibrationVariantRow rows42[] = {{1, records42, false}};
constexpr IsoTable isoTables42[] = {isoEntries36};

} // namespace

// The row for a model stands at the index equal to its number, so the rows can't be sorted or
// thinned out; row 0 is an empty filler. The fourth number counts the different ISO values over
// all tables of the model: for 14, 13 + 15 entries less 5 shared ones give 23. It has to follow
// every change to the ISO tables. With too few rows the array would be filled up with empty ones
// without an error, so raise the size together with the rows. constinit makes the table ready
// before any code runs.
constinit const std::array<CameraCalibrationTable, 43> cameraCalibrationTables = {{
    {0, {}, {}, 0, 0},
    {1, rows01, isoTables01, 13, 0},
    {2, rows02, isoTables02, 4, 0},
    {3, rows03, isoTables03, 25, 0},
    {4, rows04, isoTables04, 13, 0},
    {5, rows05, isoTables05, 25, 0},
    {6, rows06, isoTables06, 13, 6},
    {7, rows07, isoTables07, 22, 0},
    {8, rows08, isoTables08, 31, 0},
    {9, rows09, isoTables09, 25, 0},
    {10, rows10, isoTables10, 15, 0},
    {11, rows11, isoTables11, 31, 0},
    {12, rows12, isoTables12, 37, 0},
    {13, rows13, isoTables13, 31, 0},
    {14, rows14, isoTables14, 23, 0},
    {15, rows15, isoTables15, 37, 0},
    {16, rows16, isoTables16, 31, 0},
    {17, rows17, isoTables17, 25, 0},
    {18, rows18, isoTables18, 25, 0},
    {19, rows19, isoTables19, 25, 0},
    {20, rows20, isoTables20, 25, 0},
    {21, rows21, isoTables21, 25, 0},
    {22, rows22, isoTables22, 23, 0},
    {23, rows23, isoTables23, 23, 0},
    {24, rows24, isoTables24, 11, 0},
    {25, rows25, isoTables25, 11, 0},
    {26, rows26, isoTables26, 19, 0},
    {27, rows27, isoTables27, 20, 0},
    {28, rows28, isoTables28, 23, 0},
    {29, rows29, isoTables29, 25, 0},
    {30, rows30, isoTables30, 31, 0},
    {31, rows31, isoTables31, 25, 0},
    {32, rows32, isoTables32, 12, 0},
    {33, rows33, isoTables33, 22, 0},
    {34, rows34, isoTables34, 15, 0},
    {35, rows35, isoTables35, 15, 0},
    {36, rows36, isoTables36, 13, 0},
    {37, rows37, isoTables37, 17, 0},
    {38, rows38, isoTables38, 20, 0},
    {39, rows39, isoTables39, 17, 0},
    {40, rows40, isoTables40, 19, 0},
    {41, rows41, isoTables41, 12, 0},
    {42, rows42, isoTables42, 13, 0},
}};

} // namespace zelk
