import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { fileURLToPath } from 'node:url';
import type {
  ImagePromptAction,
  ImagePromptAnswers,
  ImagePromptSettings,
  LocalPromptJob,
} from '../../../contract/image-briefs.ts';
import { create, type InstructionSurroundings } from './index.ts';

const RESOURCES = fileURLToPath(new URL('../../../resources', import.meta.url));

/** A brief for three main images, in which the seller has left everything else open. */
export const MAIN_BRIEF: ImagePromptSettings = {
  ...{
    entry_mode: 'main',
    form_version: 2,
    include_detail: false,
    common_color: false,
    common_layout: false,
  },
  ...{ main_count: 3, width: 1024, height: 1024, sku_count: 0, sku_width: 1024, sku_height: 1024 },
  ...{ sets: 1, detail_width: 750, detail_height: 1000, slice_height: 0, format: 'PNG' },
  ...{ show_name: '否', show_price: '否', quantity_mode: '不写', arrangement_mode: '由模型安排' },
  ...{ display_types: ['由模型安排'], stagger: ['由模型安排'], angles: ['由模型安排'] },
};

export type Answer = <A extends ImagePromptAction['action']>(
  request: ImagePromptAction & { action: A },
) => Promise<ImagePromptAnswers[A]>;

/** The command with the files of a project, as each start of the program opens it. */
export function openInstructions(root: string, changes: Partial<InstructionSurroundings> = {}): Answer {
  const instructions = create({
    ...{ root, resources: RESOURCES },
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
