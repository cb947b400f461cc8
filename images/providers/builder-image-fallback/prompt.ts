import { join } from 'node:path';
import type { ImageScene, PatternKind } from '../../../contract/images/single-image.ts';
import { categoryNames, type DraftForm } from '../../../contract/listings/drafts.ts';
import { isRecord } from '../../../contract/payload.ts';
import { withoutForbidden } from '../../../contract/products/forbidden-words.ts';
import { rowsOf, trimmed } from '../../../contract/readiness/draft-parts.ts';
import { UNPACK_AGAIN } from '../../../contract/recognized-messages.ts';
import { readJson } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';

/** The texts from which prompts are made, by scene. They come with the program. */
export interface Templates {
  scenes: Partial<Record<ImageScene, SceneTexts>>;
}

interface SceneTexts {
  /** Has the names of values between two pairs of braces. */
  template?: string;
  /** In characters. */
  max_chars?: number;
  /** What stands for `scene_style` in the template. */
  scene_style_by_category_keyword?: TextsByCategory;
  /** The whole prompt, for each option of the scene. */
  options?: Partial<Record<PatternKind, string>>;
  /** The whole prompt, for each category. */
  fixed_options_by_category_keyword?: TextsByCategory;
}

/** By regular expressions for the name of a category. The first one that fits counts, or else `default`. */
type TextsByCategory = Record<string, string>;

const LARGEST = 1024 * 1024;
const VALUE_NAME = /\{\{(\w+)\}\}/g;
const LONGEST_HEADLINE = 12;
const MOST_SELLING_POINTS = 3;
const WORDS = new Intl.Segmenter('zh', { granularity: 'word' });

export async function readTemplates(resources: string): Promise<Templates> {
  const templates = await readJson(join(resources, 'builder-image-templates.json'), { limit: LARGEST });
  if (isRecord(templates) && isRecord(templates.scenes)) return templates as object as Templates;
  throw refuse(`软件缺少制作图片的模板。${UNPACK_AGAIN}`);
}

/** What an image model is told to make of a listing's main image. */
export function promptFor(
  form: DraftForm,
  scene: ImageScene,
  option: PatternKind | undefined,
  { scenes }: Templates,
): string {
  const texts = Object.hasOwn(scenes, scene) ? scenes[scene] : undefined;
  if (!texts || scene === 'video_ad') throw refuse('没有这种图片，请重新选择');
  const { template = '', max_chars, options, fixed_options_by_category_keyword: fixed } = texts;
  const category = categoryNames(form).findLast(Boolean) ?? '';
  if (fixed) return textFor(category, fixed);
  if (options) {
    const text = Object.hasOwn(options, option ?? '') && option ? options[option] : undefined;
    if (!text) throw refuse('请选择图片要展示的内容');
    return text;
  }
  const values = valuesOf(form, category, texts);
  const filled = template.replace(VALUE_NAME, (_, name) => values.get(name) ?? '');
  const prompt = tidied(filled);
  return max_chars ? [...prompt].slice(0, max_chars).join('') : prompt;
}

function textFor(category: string, texts: TextsByCategory): string {
  const keyword = Object.keys(texts).find(key => key !== 'default' && new RegExp(key, 'u').test(category));
  return (keyword && texts[keyword]) || texts.default || '';
}

function valuesOf(form: DraftForm, category: string, texts: SceneTexts): Map<string, string> {
  const title = trimmed(form.title);
  const attributes = rowsOf(form.attributes)
    .map(({ name, value }) => ({ name: trimmed(name), value: trimmed(value) }))
    .filter(({ value }) => value);
  const attribute = (names: RegExp) => attributes.find(({ name }) => names.test(name))?.value;
  const material = attribute(/材质|面料/);
  const sellingPoints = attributes.slice(0, MOST_SELLING_POINTS).map(({ value }) => withoutForbidden(value));
  return new Map([
    ['product_name', title],
    ['category', category],
    ['material_desc', material ? `${material}质感` : ''],
    ['color', attribute(/颜色/) ?? ''],
    ['headline', headline(withoutForbidden(title))],
    [
      'selling_points_quoted',
      sellingPoints
        .filter(Boolean)
        .map(value => `“${value}”`)
        .join('、'),
    ],
    ['scene_style', textFor(category, texts.scene_style_by_category_keyword ?? {})],
  ]);
}

/** The beginning of a title. It ends with a whole word, because it will stand on the image. */
function headline(title: string): string {
  const longest = [...title].slice(0, LONGEST_HEADLINE).join('');
  const ends = [...WORDS.segment(title)].map(({ index, segment }) => index + segment.length);
  const end = ends.findLast(end => end <= longest.length) ?? longest.length;
  return longest.slice(0, end).trim();
}

/** Removes the punctuation that empty values have left. */
function tidied(text: string): string {
  return text
    .replace(/[，、]{2,}/g, '，')
    .replace(/^[，、]+|[，、]+(?=[。”]|$)/g, '')
    .replace(/[，\s]*，/g, '，')
    .trim();
}
