import { openProgram } from './program.ts';
import { serve } from './serve.ts';

// Runs the program in a process of its own.
const { router } = await openProgram(process.argv[2]);
serve(router.invoke);
