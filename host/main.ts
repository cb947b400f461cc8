import { findPaths } from './paths.ts';
import { runProgram } from './program.ts';

await runProgram(findPaths());
