import { setTimeout as pause } from 'node:timers/promises';
import { pageOf } from '../platform/desktop/index.ts';
import { openProgram } from '../tests/setup/program.ts';
import { firstPaint } from './first-paint.ts';

// Opens the program in the given folder and prints the time at which the home page was shown. Before that, the window
// is empty, so the home page is the first content.
const program = await openProgram(String(process.argv[2]));
// An earlier check would slow the page down: this process also answers the page's requests.
await pause(1500);
const page = await pageOf(program.window);
await page.waitForSelector('main[data-action-page=home] .run-counter');
console.log(await firstPaint(page));
program.close();
await program.ended;
process.exit();
