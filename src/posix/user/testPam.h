#pragma once

#include <map>
#include <string>
#include <vector>

// For tests: libtest_pam.so stands in for the host's PAM library. It answers to that library's name
// once it is loaded.
struct TestPam {
   std::vector<int> questions;          // their styles; the login asks them all at once
   std::map<std::string, int> results;  // of the steps that fail
   std::string calls;                   // all steps so far
};

extern "C" TestPam testPam;
