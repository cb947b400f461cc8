import { killBefore } from '../../platform/test-killed.ts';

/**
 * A program that plans a set of main images and makes one image as a sample, and is killed on the way. Its arguments are the
 * project root and the steps before the last of which it is killed.
 */
const [, , root = '', ...awaited] = process.argv;
const step = killBefore(awaited);

// Only now, so that all modules get the changed functions.
const { encryptWithoutPowerShell } = await import('../../platform/test-system.ts');
const { makeSample, openSetsOf } = await import('./test-sets.ts');
encryptWithoutPowerShell();
const sets = openSetsOf(root, {
  async request(address, options) {
    step(`${options?.method}`);
    return fetch(address, options);
  },
});
await makeSample(sets, root);
process.exit();
