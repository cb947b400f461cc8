/*
 * Turns a product job and the typed settings into one prompt, a map of named text files and the
 * warnings for the seller. Control runs straight through compose: the typed wishes are sorted into
 * settings and notes, these shape what is told of the product, and tasks, wishes and texts are
 * derived from that pair. Two helpers give the same content as JSON records for tools.
 */
import type { ImagePromptSettings } from '../../../contract/images/image-prompt-form.ts';
import { COST_SHEET, type ImagePromptMaterial, type InstructedJob, listMaterials } from './exported-files.ts';
import { type ToldProduct, tellProduct, withoutPrivate } from './facts-for-designers.ts';
import { filledTemplate, readTemplate } from './general-rules.ts';
import { type TaskGroup, tasksFor } from './images-to-draw.ts';
import { requireComplete } from './required-answers.ts';
import { unshownSkus } from './sku-images-to-draw.ts';
import { type Brief, sortTyped } from './sort-typed-wishes.ts';
import { tasksText } from './text-for-designers.ts';
import { instructionFor, TASKS_FILE } from './text-for-image-tools.ts';
import { backgroundOf, type Wish, wishesOf } from './wishes-for-all-images.ts';

export interface Composition {
  prompt: string;
  /** What didn't fit into it. */
  attachment_fields: string[];
  /** The text files that go with it, by their names. */
  files: Map<string, string>;
  materials: ImagePromptMaterial[];
  /** What the seller should add before somebody draws the images. */
  warnings: string[];
}

/** An instruction with everything that belongs to it. Read alone, it leaves nothing to ask. */
export async function compose(
  job: InstructedJob,
  typed: ImagePromptSettings,
  resources: string,
): Promise<Composition> {
  const materials = listMaterials(job);
  // The filtered benefits go in before sorting, so everything derived from the settings below sees
  // only them. From here on, the raw input is read again just for photo_notes.
  const open = { ...typed, benefits: withoutPrivate(job, typed.benefits ?? '') };
  const { brief: settings, notes, lost } = sortTyped(open, job, materials);
  const product = tellProduct(job, materials, settings, notes);
  // Its result isn't used, so it can stop the work only by throwing. It stands before the
  // templates are read and the texts are built.
  requireComplete(job, product, settings);
  const groups = tasksFor(product, settings);
  const wishes = wishesOf(settings, product);
  // There, no list of the files says what the seller has said of each.
  const said = wishesOf({ ...settings, photo_notes: typed.photo_notes }, product);
  // The prompt gets the seller's own photo notes and the background, while the files get the
  // wishes as sorted. What finds no room comes back as left.
  const { prompt, left } = instructionFor(product, groups, [...said, ...backgroundOf(settings)], settings);
  const detail = settings.include_detail ? await readTemplate(resources, 'detail') : '';
  const rules = filledTemplate(await readTemplate(resources, 'main'), detail, settings);
  const files = new Map([
    [TASKS_FILE, tasksText(product, groups, wishes, settings, rules)],
    ['商品资料.json', JSON.stringify(productRecord(product, groups, wishes), null, 2)],
    ['制作设置.json', JSON.stringify(settingsRecord(settings), null, 2)],
    ['本次执行要求.md', rules],
    ['制作指令.txt', prompt],
  ]);
  // Without SKU images, a missing photo spoils nothing, so nobody is warned.
  const unshown = settings.sku_count > 0 ? unshownSkus(product).map(({ name }) => `“${name}”`) : [];
  const costs = job.local ? job.preparation.attachments.filter(({ name }) => COST_SHEET.test(name)) : [];
  const warnings = [
    ...costs.map(({ name }) => `“${name}”不会交出去，里面可能有进价。`),
    ...lost.map(text => `“${text}”没有写进指令，做图的人看不到：请写上网址，或把图片加到素材。`),
    ...(unshown.length > 0 ? [`${unshown.join('、')}没有照片，SKU图上只能写字：请添加照片。`] : []),
  ];
  return { prompt, attachment_fields: left, files, materials, warnings };
}

/** For tools. What the seller didn't choose stays out. */
function settingsRecord({ placed: _, requests: __, ...settings }: Brief): object {
  // Only empty strings are dropped: 0, false and empty lists stay. The entry mode appears twice,
  // as entry_mode and as mode.
  return {
    ...Object.fromEntries(Object.entries(settings).filter(([, value]) => value !== '')),
    mode: settings.entry_mode,
    character_count_rule: 'Unicode字符数，含空格及LF换行',
  };
}

/** What is known of the product, as tools can read it. */
function productRecord(
  { name, facts, skus, materials }: ToldProduct,
  groups: TaskGroup[],
  wishes: Wish[],
): object {
  // The codes come in the order of the SKUs, not of the ids, and an id without a SKU is passed
  // over.
  const codesOf = (ids: string[]) => skus.filter(({ id }) => ids.includes(id)).map(({ code }) => code);
  return {
    note: `给图片工具读取，内容和“${TASKS_FILE}”相同。`,
    name,
    ...(facts.length > 0 && {
      facts: facts.map(({ field, value, only }) => ({ field, value, skus: only.map(({ code }) => code) })),
    }),
    skus: skus.map(({ id: _, ...sku }) => sku),
    image_plan: groups.map(({ tasks, ...group }) => ({
      ...group,
      images: tasks.map(({ photos, ...task }) => ({ ...task, photos: photos.map(({ file }) => file) })),
    })),
    attachments: materials.map(({ file, category, sku_ids }) => ({ file, category, skus: codesOf(sku_ids) })),
    wishes: Object.fromEntries(wishes),
  };
}
