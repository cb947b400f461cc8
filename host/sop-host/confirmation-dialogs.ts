/*
 * Turns a confirmation request into a question box with two buttons and tells whether the seller
 * agreed. The `mode` decides between two builders, one for listings and records, the other for
 * actions on pending tasks. Both put the way back first, so that agreeing is index 1 in either
 * box.
 */
import type { DraftForm, DraftSku } from '../../contract/drafts.ts';
import type { Desktop, Question } from '../../platform/desktop/index.ts';
import type { Confirm, ListingConfirmation, PendingActionConfirmation } from '../sop-api/confirmation.ts';

const BACK = '返回检查';

const LISTING_TEXTS = {
  execute: {
    purpose: '确认后将在该店铺上架此商品。',
    agree: '资料及低价已核对，执行上架',
  },
  prepare_bind: {
    purpose: '确认后只创建商品记录，供绑定商品身份，不会上架。',
    agree: '资料已核对，创建记录',
  },
};

/**
 * An `action` without an entry here is shown by its raw name.
 */
const PENDING_ACTIONS: Record<string, string> = {
  v2_pending_start: '开始发布',
  v2_pending_retry: '重新发布',
  v2_pending_update: '更改发布安排',
};

/** Asks the seller in boxes of the host's own, which no page can answer. */
export function confirmationDialogs(desktop: Pick<Desktop, 'ask'>): Confirm {
  return async request => {
    const question = request.mode === 'pending-action' ? pendingQuestion(request) : listingQuestion(request);
    // Only the second button agrees. Any other answer counts as a refusal.
    return (await desktop.ask(question)) === 1;
  };
}

function listingQuestion(request: ListingConfirmation): Question {
  const { mode, title, store_name, store_ids, form, assets, warnings } = request;
  const { purpose, agree } = LISTING_TEXTS[mode];
  // Levels that aren't set drop out, so no arrow is left without a name beside it.
  const categories = [form.category1, form.category2, form.category3].filter(Boolean);
  return {
    title: '核对商品资料',
    message: `${store_name} · ${title}\n${purpose}`,
    detail: [
      `店铺编号：${store_ids.join(', ')}`,
      `发布日期：${form.publish_date || '未填写'}`,
      `类目：${categories.join(' → ') || '未选择'}`,
      ...(form.skus ?? []).map(sku => skuLine(sku, form, store_ids)),
      '',
      `素材${assets.length}张；请先在现有商品资料预览中核对图片。`,
      ...warnings,
      '确认仅对以上资料有效；资料有变动时须重新确认。',
    ].join('\n'),
    buttons: [BACK, agree],
  };
}

/** With the price and the stock that the store really gets. */
function skuLine(sku: DraftSku, { store_overrides }: DraftForm, [store = '']: string[]): string {
  // The later spread wins, field by field: a SKU with price 21 and stock 50 and an override of `{
  // price: 18.5 }` is shown with 18.5 and 50. Only the first store id is looked up.
  const { price, stock } = { ...sku, ...store_overrides?.[store]?.[sku.id] };
  const values = [sku.value1, sku.value2].filter(Boolean).join(' / ');
  // `??` keeps a price or stock of 0 as a number; only null and undefined read as not filled in.
  return `${values}：¥${price ?? '未填写'} · 库存${stock ?? '未填写'}`;
}

function pendingQuestion(request: PendingActionConfirmation): Question {
  const { action, task_id, mode_value, scheduled_at } = request;
  // With any other mode value, `scheduled_at` is ignored and the box says that the start is
  // immediate.
  const scheduled = mode_value === '定时';
  return {
    title: '待发布任务授权',
    message: `${PENDING_ACTIONS[action] ?? action} · ${task_id}`,
    detail: [
      `发布时间：${scheduled ? `定时：${scheduled_at || '未设置'}` : '立即开始（需最终授权）'}`,
      `店铺：${request.store_ids.join(', ') || '无'}`,
      `参与链接：${request.participating_link_ids.join(', ') || '无'}`,
      `资料摘要：${request.snapshot_digest}`,
      `版本：${request.revision}`,
      '确认后仅授权本次范围；未知结果必须人工核对，不会自动重发。',
    ].join('\n'),
    buttons: [BACK, '授权本次操作'],
  };
}
