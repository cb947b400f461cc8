import type { JobState } from '../../../contract/products/listing-jobs.ts';
import type { ProductState } from '../open-product/index.ts';
import { isBeingCreated } from '../open-product/state.ts';

const CLOSED: Partial<Record<JobState, string>> = {
  executing: '商品正在上架，资料不能修改',
  finished: '商品记录已经创建，资料不能再改。要改动后再上架，请在“商品填写”里选中它，再复制为新商品',
  bind_ready:
    '商品已用来生成多个链接，资料不能再修改。要改动后再上架，请在“商品填写”里选中它，再复制为新商品',
  needs_reconcile: '上架结果待核对，核对后才能修改资料',
  bind_pending: '结果未知：商品记录可能已经创建。请先到“商品填写”核对，再修改资料',
};
const BUSY = '商品正在处理，暂时不能修改资料';

/** Why a product can't be changed any more. Empty when it can be, or when only a model works on it. */
export function closedReason({ job, editable, work }: ProductState): string {
  if (!job || editable || work) return '';
  if (isBeingCreated(job)) return '正在创建商品记录，暂时不能修改资料';
  return CLOSED[job.record_id && job.state !== 'bind_ready' ? 'finished' : job.state] ?? BUSY;
}
