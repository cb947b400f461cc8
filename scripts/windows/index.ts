import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { openDisplay } from '../display.ts';
import { openWine } from './wine.ts';

const work = fileURLToPath(new URL('../../release/windows', import.meta.url));
rmSync(work, { recursive: true, force: true });
await openDisplay();
const wine = await openWine(work);
console.log(wine.drive, readFileSync(join(work, 'wine.txt'), 'utf8'));
