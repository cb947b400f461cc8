import { openDisplay } from '../scripts/display.ts';
import { buildScreens } from '../scripts/screens.ts';
import { commandFigure } from './command.ts';
import { sidecarFigure } from './sidecar.ts';
import { startFigure } from './start.ts';

const FIGURES = { start: startFigure, command: commandFigure, sidecar: sidecarFigure };

await openDisplay();
buildScreens();
for (const [name, measure] of Object.entries(FIGURES))
  console.log(`${name}: ${(await measure()).toFixed(2)}`);
process.exit();
