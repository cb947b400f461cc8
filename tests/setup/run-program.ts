import { findPaths } from '../../host/paths.ts';
import { runProgram } from '../../host/start-and-end.ts';

// Runs the program in a separate process, in the given project folder.
await runProgram({ ...findPaths(), root: String(process.argv[2]) });
