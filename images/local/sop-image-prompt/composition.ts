/*
 * Turns a job, its materials and the settings of the brief into one instruction for image tools
 * and the text files that go with it. The job is first told as a product and checked for gaps,
 * then split into groups of tasks and a list of wishes. The instruction, the task list, the
 * product record and the labelled settings are all written from these same results. What the
 * instruction has no room for comes back as attachment_fields. Missing entries are refused before
 * any template is read.
 */
import {
  BRIEF_LABELS,
  type ImagePromptSettings,
  LEFT_OPEN,
  STYLE_LEFT_OPEN,
} from '../../../contract/image-briefs.ts';
import { refuse } from '../../../platform/refusal.ts';
import { instructionFor, introduction, RULES_FILE, TASKS_FILE } from './instruction.ts';
import type { ImagePromptMaterial, InstructedJob } from './materials.ts';
import { type TaskGroup, tasksFor } from './tasks.ts';
import { tasksText } from './tasks-text.ts';
import { filledTemplate, type TemplateKind } from './templates.ts';
import { type ToldProduct, tellProduct, withoutPrivate } from './told-product.ts';
import { backgroundOf, COMMON_COLOR, COMMON_LAYOUT, type Wish, wishesOf } from './wishes.ts';

export interface Composition {
  prompt: string;
  /** What didn't fit into it. */
  attachment_fields: string[];
  /** The text files that go with it, by their names. */
  files: Map<string, string>;
}

interface Input {
  job: InstructedJob;
  materials: ImagePromptMaterial[];
  settings: ImagePromptSettings;
  readTemplate(kind: TemplateKind): Promise<string>;
}

export const INSTRUCTION_FILE = '制作指令.txt';

/** An instruction with everything that belongs to it. Read alone, it leaves nothing to ask. */
export async function compose({
  job,
  materials,
  settings: brief,
  readTemplate,
}: Input): Promise<Composition> {
  // Later steps must use settings and not brief, or what withoutPrivate takes out of the benefits
  // would reach the prompt and the files again.
  const settings = { ...brief, benefits: withoutPrivate(job, brief.benefits ?? '') };
  const product = tellProduct(job, materials, settings);
  requireComplete(job, product, settings);
  const groups = tasksFor(product, settings);
  const wishes = wishesOf(settings, product);
  // The background is added as a wish for the instruction only. The task list and the product
  // record get the wishes without it.
  const { prompt, left } = instructionFor(product, groups, [...wishes, ...backgroundOf(settings)], settings);
  const files = new Map([
    [TASKS_FILE, tasksText(product, groups, wishes, settings)],
    [RULES_FILE, await rulesText(settings, readTemplate)],
    ['商品资料.json', jsonText(productRecord(product, groups, wishes))],
    ['制作设置.json', jsonText(labelled(introduction(product, groups, settings), settings))],
    [INSTRUCTION_FILE, prompt],
  ]);
  return { prompt, attachment_fields: left, files };
}

/**
 * The first gap found is the one that the seller reads, so the name comes before SKUs, prices and
 * quantities.
 */
function requireComplete(
  job: InstructedJob,
  { name, skus }: ToldProduct,
  settings: ImagePromptSettings,
): void {
  const { sku_count, entry_mode, show_price, price_details, quantity_mode, quantity_text } = settings;
  if (!name) throw refuse('请填写产品名称', 400);
  if (sku_count > 0 && job.local) {
    // Rows are compared in their plain form: "Ａ１｜10  件" and "A1｜10 件" are the same SKU and can't
    // be told apart on an image.
    const told = job.form.skus.map(({ value1, contents }) => plain(`${value1}｜${contents}`));
    // With no rows at all, every() is true and both sizes are 0, so the empty form needs its own
    // check below.
    const isClear = job.form.skus.every(({ complete }) => complete) && new Set(told).size === told.length;
    if (!isClear || told.length === 0)
      throw refuse(
        '请填写可区分的真实SKU，每行“规格｜实际供货内容或数量”；附件文件名不能代替已识别的SKU资料',
        400,
      );
  }
  // Jobs that aren't local skip the check of the form, and for them it is enough that some SKU
  // exists.
  if (sku_count > 0 && skus.length === 0)
    throw refuse('商品还没有SKU，请先到“商品文案”添加，再制作SKU图', 400);
  if (show_price === '是' && !price_details)
    throw refuse(
      entry_mode === 'main' ? '请填写已核实商品价格与计价单位' : '请填写已核实的价格，并写明是哪个SKU的',
      400,
    );
  if (quantity_mode === '指定文字' && !quantity_text) throw refuse('请填写指定数量说明文字', 400);
}

/**
 * Full-width characters become ordinary ones and each run of white space one blank. Case is kept,
 * so "a1" and "A1" stay different.
 */
function plain(text: string): string {
  return text.normalize('NFKC').replace(/\s+/g, ' ').trim();
}

async function rulesText(
  settings: ImagePromptSettings,
  readTemplate: Input['readTemplate'],
): Promise<string> {
  // The template for details is read only when details are wanted, so its absence can't stop other
  // jobs.
  const detail = settings.include_detail ? await readTemplate('detail') : '';
  return filledTemplate(await readTemplate('main'), detail, settings);
}

/** For tools. People read the same in the other files. */
function productRecord(
  { name, facts, skus, materials }: ToldProduct,
  groups: TaskGroup[],
  wishes: Wish[],
): object {
  // The record names SKUs by code and never by id. An id of an attachment that matches no told SKU
  // is dropped by flatMap.
  const codes = new Map(skus.map(({ id, code }) => [id, code]));
  return {
    note: `给图片工具读取，内容和“${TASKS_FILE}”相同。`,
    name,
    confirmed_facts: facts.map(({ field, value, only }) => ({
      ...{ field, value },
      ...(only.length > 0 && { skus: only.map(({ code }) => code) }),
    })),
    skus: skus.map(({ id: _, ...sku }) => sku),
    image_plan: groups.map(({ tasks, ...group }) => ({
      ...group,
      images: tasks.map(({ photos, ...task }) => ({ ...task, photos: photos.map(({ file }) => file) })),
    })),
    attachments: materials.map(({ file, category, sku_ids }) => ({
      ...{ file, category },
      skus: sku_ids.flatMap(id => codes.get(id) ?? []),
    })),
    wishes: Object.fromEntries(wishes),
  };
}

/** What the seller has decided, with the words of the form. The rest is up to whoever draws. */
function labelled(wanted: string, settings: ImagePromptSettings): object {
  const { display_types, stagger, angles, common_color, common_layout } = settings;
  // The labels decide which settings are listed. A setting without a value gives undefined here
  // and is filtered out at the end.
  const said = Object.entries(BRIEF_LABELS).map(([key, label]) => {
    return [label, (settings as unknown as Record<string, string | undefined>)[key]] as const;
  });
  const all = [
    ['说明', `卖家选定的设置，给图片工具读取。画图看“${TASKS_FILE}”。`],
    ['制作内容', wanted],
    ...said,
    ['产品展示方式', display_types.join('、')],
    ['错落陈列方式', stagger.join('、')],
    ['展示角度', angles.join('、')],
    ['共同配色要求', common_color ? COMMON_COLOR : ''],
    ['共同构图要求', common_layout ? COMMON_LAYOUT : ''],
  ] as const;
  // Only decisions remain: empty texts, empty lists joined to nothing and both phrases for "left
  // open" disappear, so a tool doesn't read them as requirements.
  return Object.fromEntries(all.filter(([, text]) => text && text !== LEFT_OPEN && text !== STYLE_LEFT_OPEN));
}

function jsonText(value: object): string {
  return JSON.stringify(value, null, 2);
}
