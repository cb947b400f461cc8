import { copyFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  fixtureFile,
  markerFile,
  oneclickFixtureFile,
  SIMULATION_MARKER,
} from '../../images/providers/image-provider-test-request/index.ts';

/** Drawn by `draw.ts`. */
const TEST_IMAGE = fileURLToPath(new URL('input.png', import.meta.url));

/** Puts in place what the program needs to simulate image services. What is there already stays. */
export function prepareImageSimulation(root: string): void {
  const marker = markerFile(root);
  if (!existsSync(marker)) writeFileSync(marker, SIMULATION_MARKER);
  for (const fixture of [fixtureFile(root), oneclickFixtureFile(root)]) {
    if (existsSync(fixture)) continue;
    mkdirSync(dirname(fixture), { recursive: true });
    copyFileSync(TEST_IMAGE, fixture);
  }
}
