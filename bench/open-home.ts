import { pageOf } from '../platform/desktop/index.ts';
import { openProgram } from '../tests/setup/program.ts';

// Opens the program in the folder that it is told, and says when the seller could use the home page.
const program = await openProgram(String(process.argv[2]));
const page = await pageOf(program.window);
await page.waitForSelector('main[data-action-page=home] .run-counter');
console.log('usable');
program.close();
await program.ended;
process.exit();
