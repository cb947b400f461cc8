import { join } from 'node:path';
import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { readIfPresent } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';

/** How images are made that sell, in general: one for main and SKU images, and one for detail images. */
export type TemplateKind = 'main' | 'detail';

/** Of the files that come with the program. With other texts, nobody would know what was agreed with whoever draws. */
export const hashes: Readonly<Record<TemplateKind, string>> = {
  main: '88cc43b9a3ab46e63895e3496b18c57ab1684853aae2b70bffe54fd537d8a457',
  detail: 'b9ff9b3694f83753da62ec73dc37578f4f18786723a3c6837beb6bd60d4aea1a',
};

/** Between these lines stands what is only about SKU images. */
const SKU_PART = /^<!-- SKU -->\n([\s\S]*?)^<!-- \/SKU -->\n/gm;
const FORMAT_PLACE = '【格式】';

export async function readTemplate(resources: string, kind: TemplateKind): Promise<string> {
  const bytes = await readIfPresent(join(resources, 'image-prompts', `${kind}.md`));
  if (!bytes) throw refuse('软件缺少图片制作要求的模板，请重新安装软件，或更新到最新版本');
  if (bytesDigest(bytes) !== hashes[kind])
    throw refuse('图片制作要求的模板被改动过，不能使用。请重新安装软件，或更新到最新版本');
  return bytes.toString();
}

/** The template for main images alone. */
export function mainTemplate(text: string): string {
  return text.replaceAll('\r', '').replace(SKU_PART, '');
}

/** The same template for main and SKU images. */
export function wholeTemplate(text: string): string {
  return text.replaceAll('\r', '').replace(SKU_PART, (_, part) => part);
}

/** What the seller wants of file format and texts, in the place that a template keeps for it. */
export function withFormat(text: string, settings: ImagePromptSettings): string {
  return text.replace(FORMAT_PLACE, () => formatText(settings));
}

export function formatText({
  format,
  show_price,
  show_name,
  quantity_mode,
  entry_mode,
}: ImagePromptSettings): string {
  const ofSku = entry_mode === 'main' ? '只使用已核实的商品价格与计价单位' : '只使用已核实且与SKU对应的价格';
  return [
    `格式${format}`,
    show_price === '是' ? ofSku : '不写价格',
    show_name === '是' ? '第一张写上产品名称' : '不写产品名称',
    quantity_mode === '指定文字' ? '数量说明使用指定文字' : '不写数量脚注',
  ].join('，');
}
