import { join } from 'node:path';
import type { ImagePromptSettings } from '../../../contract/images/image-prompt-form.ts';
import { UNPACK_AGAIN } from '../../../contract/recognized-messages.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { readIfPresent } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import { isSliced } from './long-detail-image.ts';

/** How images are made that sell, in general. What is about long detail images alone stands in a template of its own. */
export type TemplateKind = 'main' | 'detail';

/** Of the files that come with the program. With other texts, nobody would know what was agreed with whoever draws. */
export const hashes: Readonly<Record<TemplateKind, string>> = {
  main: '0c1f7eb1e18a0b48f101209c0e40c8baeb7fe1761429c832fa1d127c6fd5e68b',
  detail: 'a1e40811be52751f71ae3712f058365a6d4ac6eb6e04359430f3efc88e0e5a01',
};

const DETAIL_PLACE = '【详情图】\n';

export async function readTemplate(resources: string, kind: TemplateKind): Promise<string> {
  const bytes = await readIfPresent(join(resources, 'image-prompts', `${kind}.txt`));
  if (!bytes) throw refuse(`软件缺少图片制作要求的模板。${UNPACK_AGAIN}`);
  if (bytesDigest(bytes) !== hashes[kind])
    throw refuse(`图片制作要求的模板被改动过，不能使用。${UNPACK_AGAIN}`);
  return bytes.toString();
}

/** Two lines of a template enclose a part that only some briefs need. */
const PART = /^<!-- (\S+) -->\n([\s\S]*?)^<!-- \/\1 -->\n/gm;

/** The templates as they hold for one brief: without the parts about images that nobody asks for. */
export function filledTemplate(main: string, detail: string, settings: ImagePromptSettings): string {
  const { main_count, sku_count } = settings;
  const wanted = new Map([
    ['主图', main_count > 0],
    ['SKU图', sku_count > 0],
    ['切片', isSliced(settings)],
  ]);
  const whole = main.replace(DETAIL_PLACE, () => detail);
  return whole.replace(PART, (_, part, inner) => (wanted.get(part) ? inner : '')).trim();
}

/** Where one of them is wanted, it stands among the texts of its images. */
export function textRules({ show_price, show_name }: ImagePromptSettings): string[] {
  return [...(show_price === '是' ? [] : ['不写价格']), ...(show_name === '是' ? [] : ['不写产品名称'])];
}
