/*
 * Turns a seller's patch into new overrides of single rows and has `revise` work out the preview
 * from them. `applyRows` lines up the steps of a batch and the updates of single rows as one list
 * of changes. Each goes through `changedOverride`, which turns its operation into field values,
 * has `skuChanges` check them and decides between a typed and a calculated price. The overrides
 * gather in a copy, so a refusal halfway leaves the given ones as they were.
 */
import { typedPrice } from '../contract/money.ts';
import { asList, isGiven } from '../contract/payload.ts';
import type {
  PreviewPatch,
  RowBatch,
  RowChange,
  RowEdit,
  RowOperation,
  RowOverride,
  SkuChanges,
  SourcingPreview,
  SourcingRow,
} from '../contract/sourcing/preview.ts';
import { refuse } from '../platform/refusal.ts';
import { revise } from './offer-edits.ts';
import { isAmount, isSameAmount } from './selling-price.ts';
import { isStock, rowsFault } from './sku-faults.ts';
import { inOneLine, numericMeaning } from './spec-texts.ts';

/** What each operation changes of a row. A missing value is refused, as an emptied field is. */
const OPERATIONS: Record<RowOperation, (change: RowChange, row: SourcingRow) => RowEdit> = {
  exclude: () => ({ active: false }),
  include: () => ({ active: true }),
  multiplier: ({ value = null }) => ({ multiplier: value }),
  shipping_fee: ({ value = null }) => ({ shipping_fee: value }),
  price: ({ value, price = null }) => ({ price: value ?? price }),
  stock: ({ value = null }) => ({ stock: value }),
  replace: replacedTexts,
};

/** What a price is calculated from, as the seller calls it. */
const BASIS = [
  ['cost', '成本'],
  ['shipping_fee', '运费'],
  ['multiplier', '加价系数'],
] as const;

/**
 * The order counts: a level given as a number is an index into this list, so 1 means `value2`.
 */
const SPEC_TEXTS = ['value1', 'value2'] as const;

/**
 * The preview with all that a patch changes: of the whole, of single rows, or of many rows at once. A refused patch changes
 * nothing. Only the last change of many rows can be undone.
 */
export function applyRows(preview: SourcingPreview, patch: PreviewPatch): SourcingPreview {
  const { batch, row_updates = [] } = patch;
  const base = revise(preview, patch);
  if (batch?.operation === 'undo') return undone(base);
  const steps = batch ? stepsOf(batch) : [];
  if (steps.length === 0 && row_updates.length === 0) return base;
  // `hasOwn` keeps inherited names such as “toString” from passing. An update of a single row
  // needs no operation.
  if ([...steps, ...row_updates].some(({ operation }) => operation && !Object.hasOwn(OPERATIONS, operation)))
    throw refuse('批量操作类型无效');

  // A set, so that a row listed twice is changed once.
  const keys = steps.length > 0 ? new Set(asList(batch?.row_keys).map(String)) : [];
  // Changes of the batch come first, so an update of the same row works on their outcome.
  const changes = [
    ...[...keys].flatMap(key => steps.map(change => ({ key, change }))),
    ...row_updates.map(({ row_key, operation, patch, ...fields }) => ({
      key: row_key,
      change: { ...(patch ?? fields), operation },
    })),
  ];
  const rows = new Map(base.expanded_skus.map(row => [row.row_key, row]));
  if (changes.length === 0 || changes.some(({ key }) => !rows.has(key))) throw refuse('批量操作行无效');
  const row_overrides = { ...base.row_overrides };
  for (const { key, change } of changes) {
    // One row may be changed several times.
    const row = { ...rows.get(key), ...row_overrides[key] } as SourcingRow;
    // `includes` compares by identity: steps are passed on as they are, while updates of rows
    // become new objects. A copied step would count as an edit of a single row.
    const kind = { isPack: base.bundle, isBatch: steps.includes(change) };
    row_overrides[key] = changedOverride(row, row_overrides[key], change, kind);
  }

  const result = revise({ ...base, row_overrides });
  if (steps.length === 0) return result;
  // What was wrong before doesn't keep the seller from mending it bit by bit.
  const hasNewTexts = steps.some(({ operation }) => operation === 'replace');
  const fault = hasNewTexts && !rowsFault(base.expanded_skus) && rowsFault(result.expanded_skus);
  if (fault) throw refuse(fault);
  // Two steps on three rows make six changes but count as 3.
  const count = new Set(changes.map(({ key }) => key)).size;
  return { ...result, undo: { row_overrides: preview.row_overrides, count }, can_undo: true };
}

function undone({ undo, ...preview }: SourcingPreview): SourcingPreview {
  if (!undo) throw refuse('没有可撤销的批量操作');
  return revise({ ...preview, row_overrides: undo.row_overrides, can_undo: false });
}

/**
 * Several amounts and a replacement can come in one batch: a multiplier of 2 and a stock of 50
 * become two steps. The price has to follow the multiplier and the shipping fee, since with
 * `replace_manual_price` these would delete a price typed before them.
 */
function stepsOf({ operation, row_keys: _, ...change }: RowBatch): RowChange[] {
  if (operation === 'undo') return [];
  if (operation !== 'batch') return [{ ...change, operation }];
  const { find, replace, levels, replace_manual_price } = change;
  const amounts = (['multiplier', 'shipping_fee', 'price', 'stock'] as const)
    .filter(name => isGiven(change[name]))
    .map((name): RowChange => ({ operation: name, value: change[name], replace_manual_price }));
  return isGiven(find) ? [...amounts, { operation: 'replace', find, replace, levels }] : amounts;
}

/** In a batch, the prices that the seller has typed stay. For a single row, they have been asked. */
function changedOverride(
  row: SourcingRow,
  override: RowOverride | undefined,
  { operation, ...change }: RowChange,
  { isPack, isBatch }: { isPack: boolean; isBatch: boolean },
): RowOverride {
  const edit = { ...change, ...(operation && OPERATIONS[operation](change, row)) };
  const changes = skuChanges(row, edit);
  const next: RowOverride = { ...override, ...changes };
  // Edits made while the offer isn't sold in packs are also kept apart here, where `expandedRows`
  // finds them for packs of more than one piece.
  if (!isPack && Object.keys(changes).length > 0) next.packs = { ...override?.packs, ...changes };

  const hasNewBasis = BASIS.some(([name]) => name in changes);
  const keepsPrice = row.manual_price && !edit.replace_manual_price;
  // Only an amount that differs gets here: with a multiplier of 2, typing 2.0 changes nothing and
  // needs no consent.
  if (hasNewBasis && keepsPrice && !isBatch) throw refuse('这个SKU的售价是手填的，同意重新计算后才能修改');
  // The seller may also want a calculated price back where nothing else changes.
  if (!keepsPrice && BASIS.some(([name]) => edit[name] !== undefined)) {
    next.manual_price = false;
    delete next.price;
  }
  // Comes after the reset above, so a price typed along with a new cost stays.
  if (edit.price !== undefined) {
    if (!isGiven(edit.price)) throw refuse('请填写售价');
    next.price = typedPrice(String(edit.price));
    next.manual_price = true;
  }
  return next;
}

/** What an edit changes of a row, apart from its price. */
function skuChanges(row: SourcingRow, edit: RowEdit): SkuChanges {
  const changes: SkuChanges = {};
  if (typeof edit.active === 'boolean') changes.active = edit.active;
  for (const name of [...SPEC_TEXTS, 'note'] as const) {
    const text = edit[name] === undefined ? row[name] : inOneLine(edit[name]);
    if (text !== row[name]) changes[name] = text;
  }
  for (const [name, label] of BASIS) {
    if (edit[name] === undefined) continue;
    const amount = typedAmount(edit[name], label);
    if (name === 'multiplier' && amount === 0) throw refuse(`${label}必须大于0`);
    if (!isSameAmount(amount, row[name])) changes[name] = amount;
  }
  if (edit.stock !== undefined) {
    if (!isStock(edit.stock)) throw refuse('库存必须为非负整数');
    changes.stock = edit.stock;
  }
  return changes;
}

function replacedTexts({ find, replace, levels = 'both' }: RowChange, row: SourcingRow): RowEdit {
  if (!find) throw refuse('查找文本不能为空');
  const edit: RowEdit = {};
  for (const level of levels === 'both' ? SPEC_TEXTS : [levels].flat()) {
    const name = SPEC_TEXTS.find((name, index) => level === name || level === index);
    if (!name) throw refuse('请选择要替换哪个规格');
    // A function, because in a plain string `$&` would be read as a pattern.
    const text = row[name].replaceAll(find, () => replace ?? '');
    // Turning 28L into 28升 is refused, while 小号 28L may become 小款 28L.
    if (numericMeaning(text) !== numericMeaning(row[name]))
      throw refuse(`“${row[name]}”里的数字或单位会改变，请在表里直接修改`);
    edit[name] = text;
  }
  return edit;
}

/**
 * “12.50” becomes 12.5; “-1” and “1e3” are refused.
 */
function typedAmount(value: unknown, label: string): number {
  if (!isGiven(value)) throw refuse(`请填写${label}`);
  if (!isAmount(value)) throw refuse(`${label}“${value}”有误，请填写 12.50 这样的数字，最多六位小数`);
  return Number(value);
}
