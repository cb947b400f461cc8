import { killBefore } from '../../../platform/test-killed.ts';

/** A program that exports the instruction for the open draft, and is killed before the last file gets its name. */
const [, , root = ''] = process.argv;
killBefore(['校验清单.json']);

// Only now, so that all modules get the changed functions.
const { briefOf, openInstructions } = await import('./test-instructions.ts');
const answer = openInstructions(root);
const brief = briefOf(await answer({ action: 'local_load' }));
const { token } = await answer({ action: 'preview', ...brief });
await answer({ action: 'export', ...brief, token });
process.exit();
