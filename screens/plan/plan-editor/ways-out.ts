/*
 * Maps an item that blocks the plan to the place where the seller can settle it: a part of the
 * editor, another page or an action done on the spot. `wayOut` looks up the item's section in
 * `WAYS`, and the entry there may look closer at the item or the form.
 */
import { categoryNames, type DraftSku, targetStores } from '../../../contract/drafts.ts';
import type { PageKey } from '../../../contract/pages.ts';
import type { BlockingItem } from '../../../contract/plan-readiness.ts';
import type { PlannedJob } from '../open-product/index.ts';
import type { EditorPart } from './editor.ts';

/** Where the seller settles something that stands in the way of the plan. */
export type WayOut = { label: string } & (
  | { part: EditorPart; field?: string }
  | { page: PageKey }
  /** Here and now. */
  | { action: 'read_rules' | 'verify_store' }
);

export const STORE_FIELD = 'plan-editor-store';

const CHOOSE_STORE: WayOut = { label: '选择店铺', part: 'check', field: STORE_FIELD };
const CHOOSE_CATEGORY: WayOut = { label: '去选类目', page: 'plan-basic' };
const READ_RULES: WayOut = { label: '读取规则', action: 'read_rules' };
const SET_POLICY: WayOut = { label: '去设置', part: 'publishing' };

type FindWay = (item: BlockingItem, job: PlannedJob) => WayOut;

/**
 * The type asks for an entry for each section, so a new section doesn't compile without its way.
 */
const WAYS: Record<BlockingItem['section'], FindWay> = {
  store: () => CHOOSE_STORE,
  category: (_, { form }) => {
    if (!categoryNames(form).every(Boolean)) return CHOOSE_CATEGORY;
    // Rules are offered only for exactly one store; none or several lead to the choice of store
    // first.
    return targetStores(form).length === 1 ? READ_RULES : CHOOSE_STORE;
  },
  attributes: ({ code }) =>
    code === 'attribute_marks_missing' ? READ_RULES : { label: '去填属性', page: 'plan-basic' },
  // A form without a SKU list is sent to fill it in, but an empty list passes `every` and gets the
  // update of the specs.
  sku: (_, { form }) =>
    form.skus?.every(isPriced) ? { label: '更新规格', part: 'sku' } : { label: '去填SKU', page: 'plan-copy' },
  images: ({ field }) =>
    field.startsWith('execution_policy') ? SET_POLICY : { label: '去改图片', page: 'plan-images' },
  title: () => ({ label: '修改标题', part: 'contents' }),
  execution_policy: () => SET_POLICY,
  facts: ({ field }) =>
    field === 'selling_points'
      ? { label: '去改卖点', page: 'plan-copy' }
      : { label: '去补资料', page: 'plan-basic' },
  copy: () => ({ label: '去改文案', page: 'plan-copy' }),
};

export function wayOut(item: BlockingItem, job: PlannedJob): WayOut {
  return WAYS[item.section](item, job);
}

/**
 * A missing price becomes NaN and fails the comparison, as does 0.
 */
function isPriced({ code, price }: DraftSku): boolean {
  return Boolean(code) && Number(price) > 0;
}
