import {
  type LiveStatus,
  type ProductTaskRow,
  type TaskPhase,
  taskRowStatus,
} from '../../contract/task-phases.ts';

/** The filters of the list. Everything passes an empty filter. */
export interface RowFilters {
  query?: string;
  store?: string;
  phase?: TaskPhase | '';
}

/** Finished products are left out, unless the seller filters for them. */
export function filterTaskRows(
  products: readonly ProductTaskRow[],
  { query = '', store, phase }: RowFilters,
  liveStatus: LiveStatus,
): ProductTaskRow[] {
  const wanted = query.trim().toLocaleLowerCase();
  return products.filter(product => {
    const { 任务编号, 商品编码, 商品标题, product_name, product_code, items } = product;
    const texts = [任务编号, 商品编码, 商品标题, product_name, product_code];
    if (!texts.some(text => (text ?? '').toLocaleLowerCase().includes(wanted))) return false;
    if (store && !items.some(item => item.store_record_id === store)) return false;
    const own = taskRowStatus(product, liveStatus);
    return phase ? own === phase : own !== 'success';
  });
}
