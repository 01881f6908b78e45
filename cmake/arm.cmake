# The real target, 32-bit ARM with VFP, built with Debian's cross compiler against its ":armhf"
# packages.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR arm)
set(CMAKE_C_COMPILER arm-linux-gnueabihf-gcc)  # For hosts that are built with this file.
set(CMAKE_CXX_COMPILER arm-linux-gnueabihf-g++)
set(CMAKE_LIBRARY_ARCHITECTURE arm-linux-gnueabihf)
set(CMAKE_C_FLAGS_INIT "-march=armv6 -mfpu=vfp -marm")
# -Wno-psabi: g++ 7 passed some arguments differently, which concerns nobody here.
set(CMAKE_CXX_FLAGS_INIT "-march=armv6 -mfpu=vfp -marm -Wno-psabi")
# Without -L, or threads crash at their start; without -cpu, as Debian's libraries need ARMv7.
set(CMAKE_CROSSCOMPILING_EMULATOR qemu-arm)
