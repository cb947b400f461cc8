/*
 * Turns each thing that blocks a plan into a button: a label with a part of the plan editor,
 * another page, or the action of reading the rules. `wayOut` looks up the entry in `WAYS` by the
 * item's section, and `takeWay` carries it out later by testing which of the keys the way has.
 * Choosing a way changes nothing; only `takeWay` and `readRules` act.
 */
import { categoryNames, type DraftSku, targetStores } from '../../../contract/listings/drafts.ts';
import type { PageKey } from '../../../contract/pages.ts';
import type { BlockingItem } from '../../../contract/products/plan-readiness.ts';
import { writeStored } from '../../kit/storage.ts';
import { SELECTED_DRAFT, selectTasks } from '../../kit/task-handoff.ts';
import { PLAN_PLACE } from '../generate-plan.ts';
import type { OpenProduct, PlannedJob } from '../open-product/index.ts';
import type { Editor, Place } from './editor.ts';

/** Where the seller settles something that stands in the way of the plan. */
export type WayOut = { label: string } & (Place | { page: PageKey } | { action: 'read_rules' });

/** The ids of the fields to which the seller is led. */
export const FIELDS = {
  stores: 'plan-editor-store',
  date: 'plan-editor-date',
  title: 'plan-editor-title',
  hits: 'plan-editor-hits',
} as const;

export const CHOOSE_STORE: WayOut = { label: '选择店铺', part: 'check', field: FIELDS.stores };
export const CHOOSE_CATEGORY: WayOut = { label: '去选类目', page: 'plan-basic' };
const READ_RULES: WayOut = { label: '读取规则', action: 'read_rules' };
const SET_POLICY: WayOut = { label: '去设置', part: 'check' };

type FindWay = (item: BlockingItem, job: PlannedJob) => WayOut;

/**
 * The Record type demands an entry for each section, so a new kind of blocking item doesn't
 * compile until it has a way out.
 */
const WAYS: Record<BlockingItem['section'], FindWay> = {
  store: () => CHOOSE_STORE,
  category: (_, { form }) => {
    // The order matters: the category needs all its names first, then exactly one target store.
    // With two stores or none, the seller has to choose before the rules can be read.
    if (!categoryNames(form).every(Boolean)) return CHOOSE_CATEGORY;
    return targetStores(form).length === 1 ? READ_RULES : CHOOSE_STORE;
  },
  attributes: ({ code }) =>
    code === 'attribute_marks_missing' ? READ_RULES : { label: '去填属性', page: 'plan-basic' },
  // One SKU with a code but price 0 leads to 去填SKU, and so does a missing list. An empty list
  // passes `every` and leads to 更新规格.
  sku: (_, { form }) =>
    form.skus?.every(isPriced) ? { label: '更新规格', part: 'sku' } : { label: '去填SKU', page: 'plan-copy' },
  images: ({ field }) =>
    field.startsWith('execution_policy') ? SET_POLICY : { label: '去改图片', page: 'plan-images' },
  title: () => ({ label: '修改标题', part: 'contents', field: FIELDS.title }),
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

export function takeWay({ product, job, open, navigate }: Editor, way: WayOut): unknown {
  if ('part' in way) return open(way.part, way.field);
  if ('action' in way) return readRules(product);
  // The draft, like the tasks below, is selected before navigating, so that the page finds the
  // choice when it opens.
  if (way.page === 'builder') writeStored(SELECTED_DRAFT, job.builder_id ?? null);
  if (way.page === 'tasks') selectTasks(job.form, job.record_id);
  return navigate(way.page);
}

export function readRules(product: OpenProduct) {
  // The outcome goes to `PLAN_PLACE`, where the plan page shows it in its top bar.
  return product.act(
    'sop.preparation_category_rules',
    { force_refresh: true },
    { place: PLAN_PLACE, work: '正在读取平台的类目规则' },
  );
}

function isPriced({ code, price }: DraftSku): boolean {
  // `Number` makes NaN of a missing price and 0 of an empty text, and neither is above 0.
  return Boolean(code) && Number(price) > 0;
}
