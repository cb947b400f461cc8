import { join } from 'node:path';
import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { readIfPresent } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';

/** How images are made that sell, in general: one for main and SKU images, and one for detail images. */
export type TemplateKind = 'main' | 'detail';

/** Of the files that come with the program. With other texts, nobody would know what was agreed with whoever draws. */
export const hashes: Readonly<Record<TemplateKind, string>> = {
  main: '2fc7e87349c9a37833cea4229ae1cdb2e180533cd615eda2c1721b5daa2b19a0',
  detail: 'a35f45d0c43fa2e25c80a4d1a37d57c6b602ebdace8be4dcfdd2bdd4ad90f7b4',
};

const FORMAT_PLACE = '【格式】';

export async function readTemplate(resources: string, kind: TemplateKind): Promise<string> {
  const bytes = await readIfPresent(join(resources, 'image-prompts', `${kind}.md`));
  if (!bytes) throw refuse('软件缺少图片制作要求的模板，请重新安装软件，或更新到最新版本');
  if (bytesDigest(bytes) !== hashes[kind])
    throw refuse('图片制作要求的模板被改动过，不能使用。请重新安装软件，或更新到最新版本');
  return bytes.toString();
}

/** The template as it holds for one brief: without the parts about images that nobody asks for. */
export function filledTemplate(text: string, settings: ImagePromptSettings): string {
  const { main_count, sku_count } = settings;
  const withMain = withPart(text, '主图', main_count > 0);
  return withPart(withMain, 'SKU图', sku_count > 0).replace(
    FORMAT_PLACE,
    () => `格式${settings.format}，${textRules(settings)}`,
  );
}

/** Two lines of the template enclose a part. */
function withPart(text: string, name: string, isWanted: boolean): string {
  const part = new RegExp(`^<!-- ${name} -->\n([\\s\\S]*?)^<!-- /${name} -->\n`, 'gm');
  return text.replace(part, (_, inner) => (isWanted ? inner : ''));
}

export function textRules({ show_price, show_name, quantity_mode, entry_mode }: ImagePromptSettings): string {
  const prices = entry_mode === 'main' ? '只使用已核实的商品价格与计价单位' : '只使用已核实且与SKU对应的价格';
  return [
    show_price === '是' ? prices : '不写价格',
    show_name === '是' ? '产品名称只写在注明的图上' : '不写产品名称',
    quantity_mode === '指定文字' ? '数量说明使用指定文字' : '不写数量脚注',
  ].join('，');
}
