import { setTimeout as pause } from 'node:timers/promises';
import { pageOf } from '../platform/desktop/index.ts';
import { openProgram } from '../tests/setup/program.ts';
import { firstPaint } from './first-paint.ts';

// Opens the program in the folder that it is told, and says when the home page stood. The frame before it is empty.
const program = await openProgram(String(process.argv[2]));
// Whoever looks earlier holds up the page: the same process answers its requests.
await pause(1500);
const page = await pageOf(program.window);
await page.waitForSelector('main[data-action-page=home] .run-counter');
console.log(await firstPaint(page));
program.close();
await program.ended;
process.exit();
