/*
 * Writes the text from which a person draws the images: what to do, the wishes, the photos, each
 * image in turn, and at the end the product's facts and the rules for checking. `tasksText` first
 * collects chapters as titles with lines, then drops the empty ones and numbers the rest.
 * Sentences that the instruction for image tools contains as well are imported from there, so both
 * texts agree. Nothing is shortened for length here, which lets that instruction refer to this
 * text for what doesn't fit.
 */
import type { ImagePromptSettings } from '../../../contract/images/image-prompt-form.ts';
import type { ImagePromptMaterial } from './exported-files.ts';
import { nameIn } from './exported-photo-names.ts';
import type { ToldProduct } from './facts-for-designers.ts';
import { textRules } from './general-rules.ts';
import type { ImageTask, TaskGroup } from './images-to-draw.ts';
import {
  DRAWING_RULES,
  introduction,
  photosLine,
  photoTexts,
  sentence,
  wordsText,
} from './text-for-image-tools.ts';
import { backgroundOf, type Wish } from './wishes-for-all-images.ts';

/** SKUs in one photo. Each image of them names the photo, too. */
const MOST_NAMED = 4;

type Chapter = [title: string, lines: string[]];

/** What a person reads who draws the images. */
export function tasksText(
  product: ToldProduct,
  groups: TaskGroup[],
  wishes: Wish[],
  settings: ImagePromptSettings,
  rules: string,
): string {
  const { name, materials, skus, facts } = product;
  // A brief for detail images alone gets the list of SKUs, because no image of its own names them
  // there. Once a group of kind `sku` exists, the list stays out.
  const isToldOfSkus = settings.entry_mode !== 'main' && !groups.some(({ kind }) => kind === 'sku');
  // The order here is the order in the text. A chapter with nothing to say needs an empty list: an
  // empty string would count as a line and keep the title.
  const chapters: Chapter[] = [
    [
      '要做什么',
      [
        introduction(product, groups, settings),
        photosLine(product, settings),
        `${DRAWING_RULES}。没有写到的都由你定。`,
        `${['图上只写每张“文字”一行给的字和卖家要求写上的话，引号不写', ...textRules(settings)].join('，')}。`,
        `画图只看这一份${materials.length > 0 ? '和“素材”文件夹' : ''}，其余文件给图片工具用。`,
      ],
    ],
    // Behind dozens of images, nobody would read it before drawing the first one.
    ['卖家的要求，和别处不一致时以这里为准', wishes.map(labelled)],
    ['附带的文件，都在“素材”文件夹里', materials.map(material => materialLine(material, product))],
    ...groups.map(
      ({ wanted, common, tasks, rest }): Chapter => [
        wanted,
        [
          ...(common ? [sentence(common)] : []),
          ...tasks.flatMap(task => taskLines(task, settings.format.toLowerCase())),
          ...(rest ? ['', sentence(rest)] : []),
        ],
      ],
    ),
    [
      '有哪些SKU',
      (isToldOfSkus ? skus : []).map(sku => [sku.code, sku.name, sku.contents].filter(Boolean).join('　')),
    ],
    [
      '商品资料，只用来看懂商品',
      [
        ...facts.map(({ field, value, only }) => {
          // An empty `only` means that the fact holds for all SKUs. One that holds just for 白色
          // ends in （只有白色）.
          const limit = only.length > 0 ? `（只有${only.map(sku => sku.name || sku.code).join('、')}）` : '';
          return `${field}：${value}${limit}`;
        }),
        ...backgroundOf(settings).map(labelled),
        // Of a planned product, these only repeat the facts.
        ...(facts.length === 0 && settings.benefits ? [`卖点：${settings.benefits}`] : []),
      ],
    ],
    ['怎么画，怎么核对', rules.split('\n')],
  ];
  // Has to come before the numbering. Without wishes and materials, the first group of images is
  // chapter 2 and not 4.
  const filled = chapters.filter(([, lines]) => lines.length > 0);
  return [
    `${name}：逐张要求`,
    ...filled.map(([title, lines], index) => [`${index + 1}. ${title}`, ...lines.map(inOneBlock)].join('\n')),
  ].join('\n\n');
}

function labelled([label, text]: Wish): string {
  return `${label}：${text}`;
}

/** What the seller has typed can have lines of its own, and numbers before them. They aren't chapters. */
function inOneBlock(line: string): string {
  return line.replaceAll('\n', '\n　　');
}

function materialLine(material: ImagePromptMaterial, { skus }: ToldProduct): string {
  const { category, sku_ids, shows_product, note } = material;
  const shown = skus.filter(({ id }) => sku_ids.includes(id)).map(({ name, code }) => name || code);
  const told = [category];
  // Four SKUs are all named. Five become the first name and the count: 拍的是白色等 5 款.
  if (shown.length > MOST_NAMED) told.push(`拍的是${shown[0]}等 ${shown.length} 款`);
  else if (shown.length > 0) told.push(`拍的是${shown.join('、')}`);
  // The order of the cases matters, since the first match wins: a 参考图 gets its own hint even if it
  // shows no product. A photo that shows the product and fits neither category gets none.
  if (category === '参考图') told.push('只看风格和配色，里面的商品不画');
  else if (category.startsWith('现有')) told.push('现在用着的图，只供参考');
  else if (!shows_product) told.push('核对规格和文字时看');
  if (note) told.push(`卖家说：${note}`);
  return `${nameIn(material)}　${told.join('，')}`;
}

function taskLines(task: ImageTask, ending: string): string[] {
  const { place, file, title, picture, photos, wishes = [] } = task;
  // `wordsText` brings its own 文字, which the label has already. Taking out the first one turns
  // 文字“很稳” into “很稳” and 不加文字 into 不加, while a 文字 within the quoted words stays.
  return [
    '',
    `【${[place, title].filter(Boolean).join(' ')}】`,
    ...(picture ? [`画面：${sentence(picture)}`] : []),
    `文字：${wordsText(task).replace('文字', '')}`,
    ...photoTexts(photos, nameIn),
    ...(wishes.length > 0 ? [`卖家要求：${wishes.join('；')}`] : []),
    ...(file ? [`文件名：${file}.${ending}`] : []),
  ];
}
