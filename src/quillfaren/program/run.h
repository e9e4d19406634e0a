#pragma once

namespace quillfaren {

struct CommandLine;

/// Runs the program from its options to the end of its window. Returns the exit code of the process.
int run(const CommandLine& command_line);

}  // namespace quillfaren
