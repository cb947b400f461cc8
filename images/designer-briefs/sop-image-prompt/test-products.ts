/*
 * Builds the input for the tests and runs it through the real instruction writer. A test takes its
 * settings from `brief` and its product from `draft` or `planned`, and `instruct` hands both to
 * `compose` together with the program's own resources folder. Every call builds new objects, so a
 * test can alter its job before use without touching that of another test.
 */
import { join } from 'node:path';
import type {
  BriefMode,
  ImagePromptSettings,
  LocalPromptJob,
} from '../../../contract/images/image-prompt-form.ts';
import { settings } from './checked-brief.ts';
import type { InstructedJob, PlannedJob } from './exported-files.ts';
import { compose } from './whole-instruction.ts';

const RESOURCES = join(import.meta.dirname, '../../../resources');

/** A brief as the page sends it, when the seller has changed only this. */
export function brief(mode: BriefMode, changes: object = {}): ImagePromptSettings {
  // 6000 of height in slices of 1000 make six screens, and a test that expects a sixth one relies
  // on it.
  const sizes = { width: 1024, height: 1024, detail_width: 750, detail_height: 6000, slice_height: 1000 };
  const counts = { main_count: 10, sku_count: 1, sets: 1 };
  const choices = { common_color: false, common_layout: false, quantity_mode: '不写' };
  // The changes are spread last, so they win over the defaults above them.
  return settings({ entry_mode: mode, form_version: 2, ...sizes, ...counts, ...choices, ...changes }, mode);
}

/** A draft with its photos, and its SKUs with what is delivered. */
export function draft(name: string, photos: string[], skus: [string, string][] = []): LocalPromptJob {
  return {
    id: 'local-1',
    local: true,
    revision: 1,
    state: 'editing',
    sku_text: '',
    assets: [],
    form: {
      title: name,
      skus: skus.map(([value1, contents], index) => ({
        id: `s${index}`,
        code: `SKU00${index + 1}`,
        value1,
        contents,
        complete: true,
      })),
    },
    preparation: {
      name,
      revision: 1,
      facts: [],
      attachments: photos.map(photo => ({ id: photo, name: photo, file: photo, sha256: photo })),
    },
  };
}

/** A product of the plan. Each SKU has a colour, a size and a photo of its own. */
export function planned(
  changes: { facts?: [field: string, value: string][]; form?: object } = {},
): PlannedJob {
  // The name serves as the id, too, so `reference_ids: ['blue']` in a plan points at the third
  // photo. Without SKU ids, a photo belongs to no SKU in particular.
  const photo = (name: string, sku_ids: string[] = []) => ({
    id: name,
    name: `${name}.jpg`,
    sha256: name,
    relative: `${name}.jpg`,
    role: 'product_primary',
    sku_ids,
    dimensions: { width: 800, height: 800 },
  });
  const sku = (id: string, value1: string, value2: string) => ({
    id,
    code: id,
    value1,
    value2,
    price: 29,
    stock: 1,
    image: '',
  });
  // A test that gives `form.skus` replaces both SKUs, and one that gives facts replaces the
  // default fact. The cast through `unknown` switches off the check of the shape, so the compiler
  // won't report a field that `PlannedJob` gains or renames.
  return {
    id: 'job',
    builder_id: 'job',
    assets: [],
    form: { title: '收纳箱', skus: [sku('A1', '白色', '大号'), sku('A2', '蓝色', '大号')], ...changes.form },
    preparation: {
      name: '收纳箱',
      revision: 1,
      facts: (changes.facts ?? [['材质', '牛津布']]).map(([field, value], index) => ({
        id: `f${index}`,
        field,
        value,
        status: 'confirmed',
      })),
      attachments: [photo('main'), photo('white', ['A1']), photo('blue', ['A2'])],
    },
  } as unknown as PlannedJob;
}

export function instruct(job: InstructedJob, wanted: ImagePromptSettings) {
  return compose(job, wanted, RESOURCES);
}
