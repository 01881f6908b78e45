#pragma once

const char* getHostVersion();
/// The length of "host" once for each item.
int sumUp(int itemN);
