import { findPaths } from '../../host/paths.ts';
import { runProgram } from '../../host/program.ts';

// The program as a process of its own, in the project folder that it is told.
await runProgram({ ...findPaths(), root: String(process.argv[2]) });
