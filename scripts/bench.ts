/*
 * Opens a display and builds the screens, then takes the figures one after another, so that no
 * measurement competes with the next, and prints them with two decimals.
 */
import { commandFigure } from '../bench/command.ts';
import { sidecarFigure } from '../bench/sidecar.ts';
import { startFigure } from '../bench/start.ts';
import { openDisplay } from './display.ts';
import { buildScreens } from './screens.ts';

const FIGURES = { start: startFigure, command: commandFigure, sidecar: sidecarFigure };

const display = await openDisplay();
await buildScreens();
for (const [name, measure] of Object.entries(FIGURES))
  console.log(`${name}: ${(await measure()).toFixed(2)}`);
display.stop();
process.exit();
