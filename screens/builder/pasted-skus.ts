import { MOST_SKUS } from '../../contract/limits.ts';
import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';
import { typedSpecValue } from '../../contract/listings/emoji-and-length.ts';
import { typedPrice } from '../../contract/money.ts';
import { withOwnCodes } from '../../contract/skus/codes.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { failureText } from '../kit/ui-report.ts';

/** Spreadsheets put quotes around a cell with line breaks or tabs, and double the quotes in it. */
const QUOTED_CELL = /(?<=^|[\t\n])"((?:[^"]|"")*)"(?=[\t\r\n]|$)/g;

/** More would fill the page, and mostly all rows have the same fault. */
const MOST_FAULTS = 5;

/** Reads SKUs from a pasted table. Each row has two spec values and a price. An error names the rows to mend. */
export function skusFromText(text: string): DraftSku[] {
  const rows = text.replace(QUOTED_CELL, (cell, content: string) =>
    /[\t\n]/.test(content) ? content.replaceAll('""', '"').replace(/\s+/g, ' ') : cell,
  );
  const lines = rows.replace(/(?:\r?\n\s*)+$/, '').split(/\r?\n/);
  const first = lines.findIndex(line => line.trim() !== '');
  const faults: string[] = [];
  const skus = lines.slice(first).flatMap((line, index) => {
    try {
      return skuFromLine(line);
    } catch (refusal) {
      faults.push(`第 ${first + index + 1} 行：${failureText(refusal)}`);
      return [];
    }
  });
  const others = faults.length > MOST_FAULTS ? [`还有 ${faults.length - MOST_FAULTS} 行也要改`] : [];
  if (faults.length > 0) throw new Error([...faults.slice(0, MOST_FAULTS), ...others].join('\n'));
  return skus;
}

function skuFromLine(line: string): DraftSku {
  if (line.trim() === '') throw new Error('是空行，请删除');
  const cells = line.split('\t');
  const [value1, value2, price] = cells;
  if (value1 === undefined || value2 === undefined || price === undefined || cells.length > 3)
    throw new Error(
      `需要 3 列（规格一、规格二、价格），这里有 ${cells.length} 列${cells.length === 2 ? '。只有一种规格时，中间加一个空列' : ''}`,
    );
  return {
    ...emptySku(crypto.randomUUID()),
    value1: typedSpecValue(value1),
    value2: typedSpecValue(value2),
    price: typedPrice(price),
  };
}

/** The SKUs of a draft and the new ones. The single empty SKU of a new draft is replaced. */
export function withAddedSkus(draft: Pick<Draft, 'code' | 'form'>, added: DraftSku[]): DraftSku[] {
  const kept = isWithoutSkus(draft) ? [] : (draft.form.skus ?? []);
  if (kept.length + added.length > MOST_SKUS) throw new Error(`最多 ${MOST_SKUS} 个SKU`);
  return [...kept, ...added];
}

/** A new draft has a single SKU, which is still empty. A check may have given it a code. */
export function isWithoutSkus(draft: Pick<Draft, 'code' | 'form'>): boolean {
  const skus = withOwnCodes(draft, draft.form.skus ?? []);
  return skus.length === 1 && skus.every(isEmpty);
}

function isEmpty({ value1, value2, code, price, image, named_image }: DraftSku): boolean {
  // An image that has come by itself says nothing.
  return !price && (!image || image === named_image) && [value1, value2, code].every(text => !text?.trim());
}
