/*
 * Measures the export of an image instruction, in time and in how long it blocks the event loop.
 * withInstruction opens the host without a window, creates a product with large photos, previews
 * its instruction, and passes on a function that exports it. The time is compared with copying and
 * hashing the same photos by hand.
 */
import { copyFile, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { ExportedInstruction, ImagePromptPreview } from '../contract/images/image-prompt-form.ts';
import { openWindowless } from '../host/test-windowless.ts';
import { MAIN_BRIEF } from '../images/designer-briefs/sop-image-prompt/test-instructions.ts';
import { fileDigests } from '../platform/digest.ts';
import { testRoot } from '../sidecar/test-process.ts';
import { largePhotos } from './attachments.ts';
import { medianRatio } from './median-ratio.ts';

const ROUNDS = 7;

/** The time to export the instruction for a product with 30 photos of 20 MB ÷ plainly copying and hashing these photos. */
export function instructionExportFigure(): Promise<number> {
  return withInstruction(async (exportIt, root) => {
    // This untimed export warms up the host and shows which files an export contains.
    const { path, files } = await exportIt();
    const photos = files.filter(name => name.startsWith('素材/'));
    const kept = join(root, 'kept');
    await mkdir(kept);
    // The photos are set aside under the names 0, 1, 2 and so on, because measure deletes the
    // export's folder.
    await Promise.all(photos.map((name, place) => copyFile(join(path, name), join(kept, `${place}`))));

    const measure = async () => {
      const began = performance.now();
      await exportIt();
      const time = performance.now() - began;
      // Deleting comes after the clock is read. It uses the path of the first export and fails if
      // nothing is there, so it relies on every export writing to that same folder.
      await rm(path, { recursive: true });
      return time;
    };
    const copyPlainly = async () => {
      const copies = join(root, 'copies');
      const began = performance.now();
      // Fails if the folder exists, which is why each round removes it at the end.
      await mkdir(copies);
      for (const place of photos.keys()) {
        const copy = join(copies, `${place}`);
        await copyFile(join(kept, `${place}`), copy);
        // Reads the finished copy again, so each photo is read twice and written once.
        await fileDigests([copy]);
      }
      const time = performance.now() - began;
      await rm(copies, { recursive: true });
      return time;
    };
    return medianRatio(ROUNDS, measure, copyPlainly);
  });
}

/** The longest time for which such an export holds up everything else, in milliseconds. */
export function instructionStallFigure(): Promise<number> {
  return withInstruction(async exportIt => {
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    await exportIt();
    delay.disable();
    return delay.max / 1e6;
  });
}

/** With the host's own commands, for a product whose instruction the seller has seen. */
async function withInstruction<T>(
  measure: (exportIt: () => Promise<ExportedInstruction>, root: string) => Promise<T>,
): Promise<T> {
  const root = testRoot();
  const photos = await largePhotos(join(root, 'chosen'));
  // The attach command below is given no paths. The photos come from this answer, in place of a
  // file dialog.
  const program = openWindowless(root, { chooseFiles: async () => photos });
  const { invoke } = program;
  try {
    const product = { name: '马克杯', source: '手工录入', external_request_id: 'instruction' };
    const { id, revision, preparation } = await invoke('sop.preparation_create', product);
    await invoke('sop.preparation_attach', { id, revision, preparation_revision: preparation.revision });
    const settings = { ...MAIN_BRIEF, name: product.name };
    const brief = { id, mode: 'main', settings } as const;
    const preview = (await invoke('sop.image_prompt', { action: 'preview', ...brief })) as ImagePromptPreview;
    // With fewer photos, the export would have less to do and the figures would be too low.
    if (preview.material_count !== photos.length) throw new Error('Some photos are missing');
    const { token } = preview;
    // Every export sends the same brief together with the token from its preview.
    return await measure(async () => {
      return (await invoke('sop.image_prompt', { action: 'export', ...brief, token })) as ExportedInstruction;
    }, root);
  } finally {
    // The program has to let go of its files before the folder is deleted.
    await program.close();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  }
}
