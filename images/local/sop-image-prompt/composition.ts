import {
  BRIEF_LABELS,
  type ImagePromptSettings,
  LEFT_OPEN,
  LONGEST_INSTRUCTION,
  OWN_WORDS,
  SAME_AS_MAIN,
  STYLE_LEFT_OPEN,
} from '../../../contract/image-briefs.ts';
import { type ImageKind, imageNumbers, KIND_NAMES } from '../../../contract/image-suite.ts';
import { refuse } from '../../../platform/refusal.ts';
import { type ImagePromptMaterial, type InstructedJob, nameIn, numberOf, shownSkus } from './materials.ts';
import { type ImageTask, type TaskGroup, tasksFor } from './tasks.ts';
import { formatText, mainTemplate, type TemplateKind, wholeTemplate, withFormat } from './templates.ts';
import { type ToldProduct, tellProduct } from './told-product.ts';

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

export const TASKS_FILE = '逐张要求.txt';
export const INSTRUCTION_FILE = '制作指令.txt';
const RULES_FILE = '本次执行要求.md';

const COMMON_COLOR = '整套图片用同一组颜色：底色不超过两种，强调色只用一种，文字和底色反差清楚';
const COMMON_LAYOUT = '整套图片的标题位置、字体和留白一致；商品占画面一半以上，文字不压住商品';

/** The images come first, but what the seller wants beside them has its place, too. */
const MOST_FOR_TASKS = 1100;

/** An instruction with everything that belongs to it. Read alone, it leaves nothing to ask. */
export async function compose({ job, materials, settings, readTemplate }: Input): Promise<Composition> {
  const product = tellProduct(job, materials, settings);
  requireComplete(job, product, settings);
  const groups = tasksFor(product, settings);
  const { prompt, left } = instruction(product, groups, settings);
  const files = new Map([
    [TASKS_FILE, tasksText(product, groups, settings)],
    [RULES_FILE, await rulesText(settings, readTemplate)],
    ['商品资料.json', jsonText(productRecord(job, product, groups, settings))],
    ['制作设置.json', jsonText(labelled(settings))],
    [INSTRUCTION_FILE, prompt],
  ]);
  return { prompt, attachment_fields: left, files };
}

function requireComplete(
  job: InstructedJob,
  { name, skus }: ToldProduct,
  settings: ImagePromptSettings,
): void {
  const { sku_count, entry_mode, show_price, price_details, quantity_mode, quantity_text } = settings;
  if (!name) throw refuse('请填写产品名称', 400);
  if (sku_count > 0 && job.local) {
    const told = job.form.skus.map(({ value1, contents }) => plain(`${value1}｜${contents}`));
    const isClear = job.form.skus.every(({ complete }) => complete) && new Set(told).size === told.length;
    if (!isClear || told.length === 0)
      throw refuse(
        '请填写可区分的真实SKU，每行“规格｜实际供货内容或数量”；附件文件名不能代替已识别的SKU资料',
        400,
      );
  }
  if (sku_count > 0 && skus.length === 0)
    throw refuse('商品还没有SKU，请先到“商品文案”添加，再制作SKU图', 400);
  if (show_price === '是' && !price_details)
    throw refuse(
      entry_mode === 'main' ? '请填写已核实商品价格与计价单位' : '请填写已核实的价格，并写明是哪个SKU的',
      400,
    );
  if (quantity_mode === '指定文字' && !quantity_text) throw refuse('请填写指定数量说明文字', 400);
}

function plain(text: string): string {
  return text.normalize('NFKC').replace(/\s+/g, ' ').trim();
}

/** Everything in one text that image tools take. What is too long for it stands in the files. */
function instruction(
  product: ToldProduct,
  groups: TaskGroup[],
  settings: ImagePromptSettings,
): { prompt: string; left: string[] } {
  const head = [introduction(product, settings), photosLine(product)];
  const end = closing(settings);
  const chosen: string[] = [];
  const left: string[] = [];
  const length = (lines: string[]) => [...[...head, ...lines, end].join('\n')].length;

  for (const { kind, tasks, rest } of groups) {
    const isOnly = groups.length === 1;
    const lines: string[] = [];
    const most = Math.floor(MOST_FOR_TASKS / groups.length);
    for (const task of tasks) {
      const line = taskLine(task, isOnly ? undefined : kind);
      if ([...[...lines, line].join('\n')].length > most) break;
      lines.push(line);
    }
    if (lines.length < tasks.length) {
      const unit = kind === 'detail' ? '屏' : '张';
      const further = tasks.slice(lines.length).map((_, index) => lines.length + index + 1);
      lines.push(
        `${isOnly ? '' : KIND_NAMES[kind]}第 ${imageNumbers(further)} ${unit}见附件“${TASKS_FILE}”。`,
      );
      left.push(`${KIND_NAMES[kind]}第 ${imageNumbers(further)} ${unit}`);
    }
    if (rest) lines.push(`${rest}。`);
    chosen.push(...lines);
  }
  for (const [label, text] of wishes(settings)) {
    const line = `${label}：${text.replace(/。$/, '')}。`;
    if (length([...chosen, line]) <= LONGEST_INSTRUCTION) chosen.push(line);
    else left.push(label);
  }
  const prompt = [...head, ...chosen, end].join('\n');
  if ([...prompt].length > LONGEST_INSTRUCTION)
    throw refuse(`制作指令超过 ${LONGEST_INSTRUCTION} 个字符，请把产品名称写短一些`, 400);
  return { prompt, left };
}

function introduction({ name }: ToldProduct, settings: ImagePromptSettings): string {
  const { main_count, sku_count, include_detail, format, platform } = settings;
  const parts = [
    main_count > 0 && `${main_count} 张主图（${settings.width} × ${settings.height}）`,
    sku_count > 0 && `每个SKU ${sku_count} 张SKU图（${settings.sku_width} × ${settings.sku_height}）`,
    include_detail && `${settings.sets} 套详情长图（${detailSize(settings)}）`,
  ];
  const used = platform ? `，用于${platform}` : '';
  return `为“${name}”制作${parts.filter(Boolean).join('、')}，${format}${used}。`;
}

function detailSize({ detail_width, detail_height, slice_height }: ImagePromptSettings): string {
  const size = `${detail_width} × ${detail_height}`;
  if (slice_height === 0) return `${size}，不切片`;
  return `${size}，按${detail_width}*${slice_height}顺序切片，末片保留剩余高度，不拉伸`;
}

function photosLine({ materials }: ToldProduct): string {
  const photos = materials.filter(({ shows_product }) => shows_product);
  const [main] = photos;
  if (!main) return '这次没有附商品照片。拿到照片再画，不要凭文字想象商品。';
  const others = photos.length > 1 ? '，其余照片看别的角度和细节' : '';
  return `商品以“${nameIn(main)}”为准${others}：外形、颜色、印字和件数都不能改动。`;
}

function taskLine({ place, title, picture, words, photos }: ImageTask, kind?: ImageKind): string {
  const name = [kind && KIND_NAMES[kind], place, title].filter(Boolean).join(' ');
  return `${name}：${picture}。${wordsText(words)}。${photosText(photos.map(numberOf))}`;
}

function wordsText(words: string[]): string {
  return words.length > 0 ? `文字${words.map(word => `“${word}”`).join('')}` : '不加文字';
}

function photosText(photos: string[]): string {
  return photos.length > 0 ? `照片：${photos.join('、')}。` : '';
}

function closing(settings: ImagePromptSettings): string {
  return [
    '其余直接安排：没有写到的由你决定，不用再问。',
    '每张只讲一件事，相邻两张换角度或远近。文字只用写明的，一字不差。',
    `不增加照片里没有的配件、赠品、认证、品牌和水印。${formatText(settings)}。`,
    `每张的完整要求在“${TASKS_FILE}”，做法在“${RULES_FILE}”。未达标不得交付。`,
  ].join('');
}

/** What the seller has said beside the images themselves. What they have left open isn't said. */
function wishes(settings: ImagePromptSettings): [label: string, text: string][] {
  const { sku_color, style, common_color, common_layout } = settings;
  const { usage, problem, appearance, photo_notes, spec_notes, reference_notes } = settings;
  const label = BRIEF_LABELS;
  const all: [string, string | undefined][] = [
    [label.appearance, appearance],
    ['不能宣传', settings.restrictions],
    ['特别要求', settings.special],
    ['目标人群与场景', settings.audience],
    ['已核实的卖点', settings.benefits],
    [label.usage, usage],
    [label.problem, problem],
    ['规格', settings.specifications],
    ['每个SKU的供货内容', settings.contents],
    [label.photo_notes, photo_notes],
    [label.spec_notes, spec_notes],
    [label.reference_notes, reference_notes],
    [label.style, style === STYLE_LEFT_OPEN ? '' : style],
    ['文字配色', settings.color],
    ['SKU图配色', sku_color === SAME_AS_MAIN ? '和主图相同' : sku_color],
    [label.detail_color, settings.detail_color],
    [label.brand_colors, settings.brand_colors],
    [label.sku_targets, settings.sku_targets],
    ['产品展示方式', chosenText(settings.display_types)],
    ['错落陈列方式', chosenText(settings.stagger, settings.stagger_custom)],
    ['展示角度', chosenText(settings.angles, settings.angles_custom)],
    ['展示件数', settings.display_count],
    ['角度说明', settings.display_angles],
    ['陈列位置', settings.arrangement_mode === '不同' ? '' : settings.arrangement],
    [label.main_arrangement, settings.main_arrangement],
    [label.detail_arrangement, settings.detail_arrangement],
    ['价格', settings.show_price === '是' ? settings.price_details : ''],
    ['共同配色要求', common_color ? COMMON_COLOR : ''],
    ['共同构图要求', common_layout ? COMMON_LAYOUT : ''],
    [label.file_naming, settings.file_naming],
    [label.save_location, settings.save_location],
    [label.delivery_time, settings.delivery_time],
  ];
  return all.filter((wish): wish is [string, string] => Boolean(wish[1]));
}

function chosenText(choices: string[], own = ''): string {
  return choices
    .map(choice => (choice === OWN_WORDS ? own : choice))
    .filter(choice => choice !== '' && choice !== LEFT_OPEN)
    .join('、');
}

/** What a person reads who draws the images. */
function tasksText(product: ToldProduct, groups: TaskGroup[], settings: ImagePromptSettings): string {
  const { name, materials, skus, facts } = product;
  const chapters: [title: string, lines: string[]][] = [
    ['要做什么', [introduction(product, settings), photosLine(product), `${formatText(settings)}。`]],
    [
      '照片和资料',
      materials.map(material => {
        const shown = shownSkus(
          material,
          skus.map(({ id, name }) => ({ id, value1: name })),
        );
        return `${nameIn(material)}　${[material.category, shown && `拍的是：${shown}`].filter(Boolean).join('，')}`;
      }),
    ],
    ...groups.map((group): [string, string[]] => [
      `${KIND_NAMES[group.kind]}（${group.tasks.length} ${group.kind === 'detail' ? '屏' : '张'}）`,
      [...group.tasks.flatMap(task => taskLines(task, settings)), ...(group.rest ? [`${group.rest}。`] : [])],
    ]),
    ['SKU', skus.map(({ code, name, contents }) => [code, name, contents].filter(Boolean).join('　'))],
    ['已核实的商品资料', facts.map(({ field, value }) => `${field}：${value}`)],
    ['其他要求', wishes(settings).map(([label, text]) => `${label}：${text}`)],
  ];
  const filled = chapters.filter(([, lines]) => lines.length > 0);
  return [
    `${name}：逐张要求`,
    ...filled.map(([title, lines], index) => [`${index + 1}. ${title}`, ...lines].join('\n')),
  ].join('\n\n');
}

function taskLines(
  { place, file, title, picture, words, photos }: ImageTask,
  { format, file_naming }: ImagePromptSettings,
): string[] {
  return [
    '',
    `【${[place, title].filter(Boolean).join(' ')}】`,
    `画面：${picture}。`,
    `文字：${words.length > 0 ? words.map(word => `“${word}”`).join(' ') : '不加文字'}`,
    ...(photos.length > 0 ? [`照片：${photos.map(nameIn).join('、')}`] : []),
    ...(file_naming ? [] : [`文件名：${file}.${format.toLowerCase()}`]),
  ];
}

async function rulesText(
  settings: ImagePromptSettings,
  readTemplate: Input['readTemplate'],
): Promise<string> {
  const { main_count, sku_count, include_detail, entry_mode } = settings;
  const kinds: TemplateKind[] = [];
  if (main_count > 0 || sku_count > 0) kinds.push('main');
  if (include_detail) kinds.push('detail');
  const parts: string[] = [];
  for (const kind of kinds) {
    const text = await readTemplate(kind);
    parts.push(withFormat(entry_mode === 'main' ? mainTemplate(text) : wholeTemplate(text), settings).trim());
  }
  return `${parts.join('\n\n')}\n`;
}

/** For tools. People read the same in the other files. */
function productRecord(
  { id: job_id, preparation }: InstructedJob,
  { name, facts, skus, materials }: ToldProduct,
  groups: TaskGroup[],
  settings: ImagePromptSettings,
): object {
  const { audience, benefits, specifications, contents, restrictions, usage, problem, appearance } = settings;
  const { photo_notes, spec_notes, reference_notes, supplement } = settings;
  const codes = new Map(skus.map(({ id, code }) => [id, code]));
  return {
    job_id,
    revision: preparation.revision,
    name,
    confirmed_facts: facts,
    supplement,
    skus: skus.map(({ id: _, ...sku }) => sku),
    image_plan: groups.map(({ kind, tasks, rest }) => ({
      kind,
      images: tasks.map(({ photos, ...task }) => ({ ...task, photos: photos.map(({ file }) => file) })),
      rest,
    })),
    attachments: materials.map(({ file, category, sha256, sku_ids }) => ({
      ...{ file, category, sha256 },
      skus: sku_ids.flatMap(id => codes.get(id) ?? []),
    })),
    note: '只含已核实、可以公开的资料。商品以照片为准。',
    product_inputs: {
      ...{ name, audience, benefits, specifications, contents, restrictions, usage, problem, appearance },
      ...{ photo_notes, spec_notes, reference_notes },
    },
  };
}

/** The brief, with the words that the seller has seen. */
function labelled(settings: ImagePromptSettings): object {
  const { display_types, stagger, angles, common_color, common_layout } = settings;
  const labels = Object.entries(BRIEF_LABELS).map(([key, label]) => [
    label,
    (settings as unknown as Record<string, unknown>)[key],
  ]);
  return {
    ...Object.fromEntries(labels),
    产品展示方式: display_types,
    错落陈列方式: stagger,
    展示角度: angles,
    共同配色要求: common_color ? COMMON_COLOR : '未勾选',
    共同构图要求: common_layout ? COMMON_LAYOUT : '未勾选',
  };
}

function jsonText(value: object): string {
  return JSON.stringify(value, null, 2);
}
