import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { fileURLToPath } from 'node:url';
import type {
  ImagePromptAction,
  ImagePromptAnswers,
  LocalPromptJob,
} from '../../../contract/images/image-prompt-form.ts';
import { create, type InstructionSurroundings } from './index.ts';
import { brief } from './test-products.ts';

const RESOURCES = fileURLToPath(new URL('../../../resources', import.meta.url));

/** A brief for three main images, in which the seller has left everything else open. */
export const MAIN_BRIEF = brief('main', { main_count: 3 });

export type Answer = <A extends ImagePromptAction['action']>(
  request: ImagePromptAction & { action: A },
) => Promise<ImagePromptAnswers[A]>;

/** The command with the files of a project, as each start of the program opens it. */
export function openInstructions(root: string, changes: Partial<InstructionSurroundings> = {}): Answer {
  const instructions = create({
    root,
    resources: RESOURCES,
    readProduct: async () => Promise.reject(new Error('There are no products')),
    jobFolder: () => '',
    chooseFiles: async () => null,
    chooseSaveTarget: async () => null,
    ...changes,
  });
  return instructions.answer as Answer;
}

export function projectRoot(t: TestContext): string {
  const root = mkdtempSync(join(tmpdir(), 'instructions-'));
  t.after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  return root;
}

/** Files that look like photos to everybody who doesn't open them. */
export function writePhotos(folder: string, names: string[]): string[] {
  return names.map(name => {
    const path = join(folder, name);
    writeFileSync(path, randomBytes(2048));
    return path;
  });
}

/** What the page sends for a draft. */
export function briefOf({ id, revision: local_revision }: LocalPromptJob, name = '陶瓷马克杯') {
  return { id, mode: 'main' as const, settings: MAIN_BRIEF, local: { name, sku_text: '' }, local_revision };
}
