import type { PlanScope } from '../../contract/product-plan.ts';
import { fireWindowEvent, type PlanIntake } from '../kit/window-events.ts';

/** A file that the seller has chosen, with its content. */
export interface AttachmentFile {
  name: string;
  /** In bytes. */
  size: number;
  /** Base64. */
  data: string;
  kind: 'image' | 'text';
}

/** Opens the dialog for a new product, wherever the seller is. */
export function openProductPlanDialog(intake: PlanIntake = {}): void {
  fireWindowEvent('product-plan-intake-open', intake);
}

export async function readAttachmentFile(file: File): Promise<AttachmentFile> {
  const { name, size, type } = file;
  const data = await readBase64(file, name);
  return { name, size, data, kind: type.startsWith('image/') ? 'image' : 'text' };
}

/** The content of a file, or of a part of it. */
export async function readBase64(content: Blob, name: string): Promise<string> {
  const address = await new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error(`文件读取失败：${name}`));
    reader.readAsDataURL(content);
  });
  return address.slice(address.indexOf(',') + 1);
}

const SKU_COPY =
  /(?:SKU|规格).{0,12}(?:文案|改写|优化)|(?:优化|改写|修改).{0,12}(?:SKU|规格)(?:文案|展示值|值)?/i;
const NOT_SKU_COPY =
  /商品经营方案|商品方案|经营方案|(?:SKU|规格)\s*图|(?:修改|设置|更新).{0,8}(?:SKU|规格)\s*(?:价格|售价|库存|编码)/i;
const TITLE = /(?:只|仅).{0,6}标题|(?:修改|优化|调整).{0,8}(?:本款|当前商品)?标题/;
const IMAGES = /(?:修改|优化|调整|重做).{0,14}(?:主图|详情图?|SKU图|第[一二三四五六七八九十\d]+张图)/i;

/** Whether the seller wants the texts of the SKUs to be written anew. */
export function isSkuCopyInstruction(text: string): boolean {
  return SKU_COPY.test(text) && !NOT_SKU_COPY.test(text);
}

/** The part of a plan that an instruction is about. */
export function productInstructionScope(text: string): PlanScope {
  if (isSkuCopyInstruction(text)) return 'sku_copy';
  if (TITLE.test(text)) return 'title';
  return IMAGES.test(text) ? 'images' : 'full';
}
