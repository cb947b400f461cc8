import { join } from 'node:path';
import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { readIfPresent } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import { isSliced } from './tasks.ts';

/** How images are made that sell, in general. What is about long detail images alone stands in a template of its own. */
export type TemplateKind = 'main' | 'detail';

/** Of the files that come with the program. With other texts, nobody would know what was agreed with whoever draws. */
export const hashes: Readonly<Record<TemplateKind, string>> = {
  main: 'ffe15599908856be692a83dccb0516770867720cbc1d3a240f601dad8a9627f4',
  detail: 'dbdac779272f81b0d1c5aa9b22f0ff3248ecf53f4fb0a080f251bc2f6b473d00',
};

const FORMAT_PLACE = '【格式】';
const DETAIL_PLACE = '【详情图】\n';

export async function readTemplate(resources: string, kind: TemplateKind): Promise<string> {
  const bytes = await readIfPresent(join(resources, 'image-prompts', `${kind}.md`));
  if (!bytes) throw refuse('软件缺少图片制作要求的模板，请重新安装软件，或更新到最新版本');
  if (bytesDigest(bytes) !== hashes[kind])
    throw refuse('图片制作要求的模板被改动过，不能使用。请重新安装软件，或更新到最新版本');
  return bytes.toString();
}

/** The templates as they hold for one brief: without the parts about images that nobody asks for. */
export function filledTemplate(main: string, detail: string, settings: ImagePromptSettings): string {
  const { main_count, sku_count, format } = settings;
  const wanted: [part: string, isWanted: boolean][] = [
    ['主图', main_count > 0],
    ['SKU图', sku_count > 0],
    ['切片', isSliced(settings)],
  ];
  const whole = main.replace(DETAIL_PLACE, () => detail);
  return wanted
    .reduce((text, [part, isWanted]) => withPart(text, part, isWanted), whole)
    .replace(FORMAT_PLACE, () => [`格式${format}`, ...textRules(settings)].join('，'));
}

/** Two lines of the template enclose a part. */
function withPart(text: string, name: string, isWanted: boolean): string {
  const part = new RegExp(`^<!-- ${name} -->\n([\\s\\S]*?)^<!-- /${name} -->\n`, 'gm');
  return text.replace(part, (_, inner) => (isWanted ? inner : ''));
}

/** Where one of them is wanted, it stands among the texts of its images. */
export function textRules({ show_price, show_name }: ImagePromptSettings): string[] {
  return [...(show_price === '是' ? [] : ['不写价格']), ...(show_name === '是' ? [] : ['不写产品名称'])];
}
