#pragma once

/// The entry of every stand-alone program. The launcher calls it in the installation's folder and makes its result
/// the exit status; an exception that leaves it becomes a message and a non-zero status.
extern "C" int tvomain(int argc, char** argv);
