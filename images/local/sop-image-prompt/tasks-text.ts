/*
 * Writes the whole brief as plain text for the person who draws. Chapters are first collected as
 * pairs of a title and lines, where an empty list means that there is nothing to say. Those left
 * over are numbered and joined with blank lines between them. Task groups become chapters of their
 * own through groupChapter, which calls taskLines for each image.
 */
import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { KIND_NAMES } from '../../../contract/image-suite.ts';
import {
  DRAWING_RULES,
  introduction,
  photosLine,
  photoTexts,
  RULES_FILE,
  sentence,
  sizeOf,
  wordsText,
} from './instruction.ts';
import { type ImagePromptMaterial, nameIn } from './materials.ts';
import { type ImageTask, type TaskGroup, unitOf } from './tasks.ts';
import { textRules } from './templates.ts';
import { newTo } from './told-ideas.ts';
import type { ToldProduct } from './told-product.ts';
import { backgroundOf, type Wish } from './wishes.ts';

type Chapter = [title: string, lines: string[]];

/** What a person reads who draws the images. */
export function tasksText(
  product: ToldProduct,
  groups: TaskGroup[],
  wishes: Wish[],
  settings: ImagePromptSettings,
): string {
  const { name, materials, skus, facts } = product;
  // SKUs get a chapter of their own only when no group draws them, since the SKU tasks would name
  // them already.
  const isToldOfSkus = settings.entry_mode !== 'main' && !groups.some(({ kind }) => kind === 'sku');
  const benefits = newTo(facts, settings.benefits).join('；');
  const chapters: Chapter[] = [
    [
      '要做什么',
      [
        introduction(product, groups, settings),
        photosLine(product, settings),
        `${DRAWING_RULES}。没有写到的都由你定。`,
        `${['图上只写每张“文字”一行给的字，引号不写', ...textRules(settings)].join('，')}。`,
        `画图看这一份和“素材”文件夹，交付前照“${RULES_FILE}”核对。其余文件内容相同，给图片工具用。`,
      ],
    ],
    // Behind dozens of images, nobody would read it before drawing the first one.
    ['卖家的要求，和别处不一致时以这里为准', wishes.map(([label, text]) => `${label}：${text}`)],
    ['附带的文件，都在“素材”文件夹里', materials.map(material => materialLine(material, product))],
    ...groups.map((group): Chapter => groupChapter(group, settings)),
    [
      '有哪些SKU',
      isToldOfSkus
        ? skus.map(({ code, name, contents }) => [code, name, contents].filter(Boolean).join('　'))
        : [],
    ],
    [
      '商品资料，只用来看懂商品',
      [
        ...facts.map(({ field, value, only }) => {
          // A fact that holds for some SKUs only must say so, or it would be read as true of all.
          const limit = only.length > 0 ? `（只有${only.map(sku => sku.name || sku.code).join('、')}）` : '';
          return `${field}：${value}${limit}`;
        }),
        ...backgroundOf(settings).map(([label, text]) => `${label}：${text}`),
        ...(benefits ? [`卖点：${benefits}`] : []),
      ],
    ],
  ];
  // Empty chapters go before numbering, so the numbers have no gaps: if the second of three is
  // empty, the third becomes “2.”.
  const filled = chapters.filter(([, lines]) => lines.length > 0);
  return [
    `${name}：逐张要求`,
    ...filled.map(([title, lines], index) => [`${index + 1}. ${title}`, ...lines.map(inOneBlock)].join('\n')),
  ].join('\n\n');
}

/** What the seller has typed can have lines of its own, and numbers before them. They aren't chapters. */
function inOneBlock(line: string): string {
  // Continuation lines start with two full-width spaces, so a typed “2. …” can't stand at the
  // start of a line like a chapter title.
  return line.replaceAll('\n', '\n　　');
}

function materialLine(material: ImagePromptMaterial, { skus }: ToldProduct): string {
  const { category, sku_ids, shows_product } = material;
  const shown = skus.filter(({ id }) => sku_ids.includes(id)).map(({ name, code }) => name || code);
  // The category comes first, then the SKUs shown, then at most one hint on use. The branches are
  // tried in order, so a reference image gets its style hint whatever shows_product says.
  const told = [category];
  if (shown.length > 0) told.push(`拍的是${shown.join('、')}`);
  if (category === '参考图') told.push('只看风格和配色，里面的商品不画');
  else if (category.startsWith('现有')) told.push('现在用着的图，只供参考');
  else if (!shows_product) told.push('核对规格和文字时看');
  return `${nameIn(material)}　${told.join('，')}`;
}

function groupChapter({ kind, common, tasks, rest }: TaskGroup, settings: ImagePromptSettings): Chapter {
  const { format, main_count, sku_count } = settings;
  // Main images are counted by main_count and not by tasks, because there can be fewer tasks and
  // the rest line speaks for the others. Three SKU tasks with a sku_count of 2 read “3 个SKU，各 2
  // 张”.
  const counts = {
    main: `${main_count} 张，每张 `,
    sku: `${tasks.length} 个SKU，各 ${sku_count} 张，每张 `,
    detail: `${tasks.length} ${unitOf(kind)}，总共 `,
  };
  return [
    `${KIND_NAMES[kind]}（${counts[kind]}${sizeOf(kind, settings)}）`,
    [
      ...(common ? [sentence(common)] : []),
      ...tasks.flatMap(task => taskLines(task, format.toLowerCase())),
      ...(rest ? ['', sentence(rest)] : []),
    ],
  ];
}

function taskLines(task: ImageTask, ending: string): string[] {
  const { place, file, title, picture, photos } = task;
  // The empty first line sets each task apart from what precedes it. The label 文字 is written here,
  // so its first occurrence is taken out of wordsText's result. Tasks without a file, such as the
  // parts of a long image, get no file name line.
  return [
    '',
    `【${[place, title].filter(Boolean).join(' ')}】`,
    ...(picture ? [`画面：${sentence(picture)}`] : []),
    `文字：${wordsText(task).replace('文字', '')}`,
    ...photoTexts(photos, nameIn),
    ...(file ? [`文件名：${file}.${ending}`] : []),
  ];
}
