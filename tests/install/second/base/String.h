#pragma once

const char* getHostVersion();
/// Returns `itemN` times the length of "host".
int sumUp(int itemN);
