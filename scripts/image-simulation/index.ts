import { copyFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { fixtureFile, markerFile } from '../../images/providers/image-provider-test-request/index.ts';

const TEST_IMAGE = fileURLToPath(new URL('input.png', import.meta.url));

/** Puts in place what the program needs to simulate image services. */
export function prepareImageSimulation(root: string): void {
  const marker = markerFile(root);
  const fixture = fixtureFile(root);
  if (!existsSync(marker)) writeFileSync(marker, '{}\n');
  if (!existsSync(fixture)) {
    mkdirSync(dirname(fixture), { recursive: true });
    copyFileSync(TEST_IMAGE, fixture);
  }
  console.log(
    `Images are simulated, and the program is in test mode. To leave it, delete ${basename(marker)}`,
  );
}
