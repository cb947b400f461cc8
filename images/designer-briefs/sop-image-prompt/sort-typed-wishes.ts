import type { ImagePromptSettings } from '../../../contract/images/image-prompt-form.ts';
import { factSentences } from '../../../contract/products/fact-pieces.ts';
import { isForBuyers, isRemark } from '../../../contract/products/private-facts.ts';
import type { ImagePromptMaterial, InstructedJob } from './exported-files.ts';
import { numberOf } from './exported-photo-names.ts';
import { photosNamedIn } from './main-and-named-photos.ts';

/** A brief in which each text stands where it belongs. What isn't told apart here holds for all images. */
export type Brief = ImagePromptSettings & {
  /** What is wanted of a single image. */
  placed: PlacedWish[];
  /** The images that the seller asks for. */
  requests: string[];
};

export interface Typed {
  brief: Brief;
  /** What is said of a photo, by its id. */
  notes: Map<string, string>;
  /** What points to something that whoever draws hasn't got. */
  lost: string[];
}

export interface PlacedWish {
  kind: 'main' | 'detail';
  /** From 0. The last one is endless. */
  index: number;
  text: string;
}

/** "多少片写大" and "我妈也吃这个" are said to whoever draws, and never printed. "放大10倍" is a text. */
const TO_DESIGNER = /写[大小清]|^突出|(?<!自)[我咱]/;
/** "做一张尺码图", "要有一张教人怎么换的". */
export const REQUEST = /(?<![不别勿先每][^，,]{0,6})(?:[做加画来出放]|要有?)一?[张屏]/;
/** "第三张写上：送发网" and "第三张写“送发网”". */
export const DICTATED = /(?<![不别勿][^，,]{0,3})写[^：“]{0,20}[：“]+([^”]+)/;
/** "参考我上次那个链接". */
const LOST = /链接|网址|(?:参考|[照像按跟和]).{0,10}(?:上[次回]|以前|之前|店里|那[几张个次])/;
const ADDRESS = /https?:|www\./;
const PLACE = /第\s*(?:([一二三四五六七八九十])|(\d+))\s*[张屏]|首[图张屏]|最后一[张屏]/;
const PLACES = new RegExp(PLACE, 'g');
/** "第1张是正面，第2张是底部" is about two photos or images, and "第1张和第2张是正面" is one sentence. */
const NEXT_PLACE =
  /[，,](?=\s?(?:首[图张屏]|(?:第\s?[一二三四五六七八九十\d]+|最后一)\s?[张屏]|[做加画来出放要]有?一[张屏]))/;
/** "第1张正面第2张底部". */
const NEXT_AT_ONCE = /(?<![和与跟、到至照像按比看考用])\s?(?=第[一二三四五六七八九十\d]+张)/;
/** "图1" is the first photo, but "参考图1" isn't. */
const PHOTO = /(?<!\p{Script=Han})图\s*([一二三四五六七八九十]|\d+)/gu;
/** Nobody says more of their photos, and each is compared with all of them. */
const MOST_NOTES = 100;
/** What the program asks for when the seller doesn't say anything: on the page, for an offer, and in a local program. */
const USUAL_PLAN = /^(?:根据|基于本款)(?:1688货源资料和)?已确认的?商品事实/;

export function sortTyped(
  settings: ImagePromptSettings,
  job: InstructedJob,
  materials: ImagePromptMaterial[],
): Typed {
  const { special = '', quantity_mode, quantity_text = '' } = settings;
  const [uses, aboutUses] = parted(settings.usage);
  const [praise, aboutPraise] = parted(settings.benefits);
  const isQuantitySaid = quantity_mode === '指定文字' && isSaid(quantity_text);
  const typed = piecesOf(special);
  const elsewhere = [
    ...aboutUses,
    ...aboutPraise,
    ...(isQuantitySaid ? [quantity_text] : []),
    ...plannedWishes(job),
  ];
  const further = [...new Set(elsewhere)].filter(text => !special.includes(text));

  const placed: PlacedWish[] = [];
  const requests: string[] = [];
  const lost: string[] = [];
  const general = [...typed, ...further].filter(text => {
    const place = placeOf(text, settings);
    if (LOST.test(text) && !ADDRESS.test(text)) lost.push(text);
    else if (place) placed.push(place);
    else if (REQUEST.test(text)) requests.push(text);
    else return true;
    return false;
  });
  const { notes, rest } = sortNotes(settings.photo_notes, materials);
  return {
    brief: {
      ...settings,
      usage: uses,
      benefits: praise,
      // As long as all of it holds for all images, it stays as it was typed.
      special: String(general) === String(typed) ? special : general.join('；'),
      photo_notes: rest,
      ...(isQuantitySaid && { quantity_mode: '不写', quantity_text: '' }),
      placed,
      requests,
    },
    notes,
    lost,
  };
}

function isSaid(text: string): boolean {
  return isRemark(text) || TO_DESIGNER.test(text);
}

/** A text for images, and what was said to whoever draws. Of "别写这个", nobody needs to know what it was. */
function parted(text = ''): [open: string, said: string[]] {
  // "显瘦 不挑身材 透气"
  if (!isSaid(text)) return [/[，,、；;。\n]/.test(text) ? text : text.split(BETWEEN_WISHES).join('，'), []];
  const pieces = factSentences(text).flatMap(sentence => sentence.split(/[，,\s]+/));
  return [
    pieces.filter(piece => !isSaid(piece)).join('；'),
    pieces.filter(piece => isSaid(piece) && !isRemark(piece)),
  ];
}

/** Many sellers type a blank in place of a comma. In "第3张 放餐椅上", it is none. */
const BETWEEN_WISHES = /[，,]|(?<![张屏图])(?<=\p{Script=Han})\s+(?=\p{Script=Han})/u;

/** What follows a colon belongs together, up to the next image. */
function piecesOf(text: string): string[] {
  return factSentences(text).flatMap(sentence =>
    sentence.split(/[：“]/.test(sentence) ? NEXT_PLACE : BETWEEN_WISHES),
  );
}

/** What was wanted of the plan is wanted of its images. Whether they show a price, the brief says. */
function plannedWishes(job: InstructedJob): string[] {
  const { instruction = '', scope } = (!job.local && job.preparation.operation_plan) || {};
  if (scope !== 'full' || USUAL_PLAN.test(instruction)) return [];
  return piecesOf(instruction).filter(isForBuyers);
}

function placeOf(text: string, { main_count, include_detail }: ImagePromptSettings): PlacedWish | undefined {
  const index = placeIn(text);
  const isMain = main_count > 0 && !text.includes('屏');
  return index >= 0 && (isMain || include_detail)
    ? { kind: isMain ? 'main' : 'detail', index, text }
    : undefined;
}

/** From 0, or -1. The last one has no number. */
function placeIn(text: string): number {
  const [found, word = '', digits] = PLACE.exec(text) ?? [];
  if (digits) return Number(digits) - 1;
  if (!found || word) return word ? '一二三四五六七八九十'.indexOf(word) : -1;
  return found.startsWith('首') ? 0 : Number.POSITIVE_INFINITY;
}

/** A sentence about a photo stands with it. There, “第2张” is a photo and no image. */
function sortNotes(
  text = '',
  materials: ImagePromptMaterial[] = [],
): { notes: Typed['notes']; rest: string } {
  const notes = new Map<string, string>();
  const sentences = factSentences(text.replace(PHOTO, '第$1张'))
    .flatMap(sentence => sentence.split(NEXT_PLACE))
    .flatMap(part => (part.startsWith('第') ? part.split(NEXT_AT_ONCE) : part));
  const rest = sentences.filter((sentence, index) => {
    if (index >= MOST_NOTES) return true;
    const places = [...sentence.matchAll(PLACES)].map(([place]) => placeIn(place));
    const counted = materials.filter(
      (material, at) =>
        places.includes(Number(numberOf(material)) - 1) || (places.includes(Infinity) && !materials[at + 1]),
    );
    const meant = counted.length > 0 ? counted : photosNamedIn(sentence, materials);
    for (const { id } of meant) notes.set(id, [notes.get(id), sentence].filter(Boolean).join('；'));
    return meant.length === 0;
  });
  return { notes, rest: rest.length === sentences.length ? text : rest.join('；') };
}
