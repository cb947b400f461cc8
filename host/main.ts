/*
 * Finds the program's paths and runs it with them.
 */
import { findPaths } from './paths.ts';
import { runProgram } from './start-and-end.ts';

await runProgram(findPaths());
