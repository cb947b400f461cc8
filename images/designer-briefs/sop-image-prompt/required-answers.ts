/*
 * Stops an export whose brief lacks an answer that the images depend on. All conditions are worked
 * out first, and the first one that holds is thrown as a refusal with status 400, so the seller
 * sees one message at a time, in the order of the list.
 */
import type { ImagePromptSettings } from '../../../contract/images/image-prompt-form.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { InstructedJob } from './exported-files.ts';
import type { ToldProduct } from './facts-for-designers.ts';

export function requireComplete(
  job: InstructedJob,
  { name, skus }: ToldProduct,
  brief: ImagePromptSettings,
): void {
  const { sku_count, entry_mode, show_price, price_details, quantity_mode, quantity_text } = brief;
  const typed = (job.local && job.form.skus) || [];
  const told = typed.map(({ value1, contents }) =>
    `${value1}｜${contents}`.normalize('NFKC').replace(/\s+/g, ''),
  );
  // Rows are compared without blanks and after NFKC, so "红 色｜１个" and "红色｜1个" count as the same
  // SKU. An empty list passes here, too, which is why the check below also asks for a row.
  const isClear = typed.every(({ complete }) => complete) && new Set(told).size === told.length;
  const faults: [isWrong: boolean, message: string][] = [
    [!name, '请填写产品名称'],
    [
      sku_count > 0 && job.local === true && !(isClear && told.length > 0),
      '请填写可区分的真实SKU，每行“规格｜实际供货内容或数量”；附件文件名不能代替已识别的SKU资料',
    ],
    [sku_count > 0 && skus.length === 0, '商品还没有SKU，请先到“商品文案”添加，再制作SKU图'],
    [
      show_price === '是' && !price_details,
      entry_mode === 'main' ? '请填写已核实商品价格与计价单位' : '请填写已核实的价格，并写明是哪个SKU的',
    ],
    [quantity_mode === '指定文字' && !quantity_text, '请填写指定数量说明文字'],
  ];
  const fault = faults.find(([isWrong]) => isWrong);
  if (fault) throw refuse(fault[1], 400);
}
