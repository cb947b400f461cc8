import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** A test version for one store's marketing. It has a title of its own and installs no updates. */
export function isMarketingTest(root: string): boolean {
  return existsSync(join(root, 'marketing-test-mode.json'));
}

/** No image is really made. The marker of the test mode must be there, too. */
export function isImageSimulation(): boolean {
  return process.argv.includes('--image-simulation');
}
