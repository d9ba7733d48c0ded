#pragma once

/// Lower case for A to Z alone, whatever the locale; the other bytes of UTF-8 stay.
constexpr unsigned char foldedASCII(unsigned char byte) { return byte + (unsigned(byte - 'A') < 26 ? 'a' - 'A' : 0); }
