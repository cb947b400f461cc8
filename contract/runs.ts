/** What a store showed at the end of a run. */
export const RUN_PUBLISHED = '已发布';
export const RUN_FAILED = '发布失败';
export const RUN_UNCONFIRMED = '待确认';
export const RUN_CANCELLED = '已取消';
/** The status of a run that hasn't ended yet. */
export const RUN_UNDERWAY = '运行中';

/** The stage of a run whose product was published. */
export const RUN_COMPLETE = '完成';

export interface RunRecord {
  id: string;
  store: string;
  product_code: string;
  /** Only where the sidecar knows it. */
  product_title?: string;
  stage: string;
  status: string;
  draft_id: string;
  product_id: string;
  save_clicked: boolean;
  submit_clicked: boolean;
  created_at: string;
  updated_at: string;
  error: string;
}

/** Everything that a record says, in the order in which a seller reads it. */
export const RUN_RECORD_DETAIL_FIELDS: readonly [field: keyof RunRecord, label: string][] = [
  ['id', '记录ID'],
  ['store', '店铺'],
  ['product_code', '商品编码'],
  ['stage', '阶段'],
  ['status', '状态'],
  ['draft_id', '草稿ID'],
  ['product_id', '商品ID'],
  ['save_clicked', '保存标记'],
  ['submit_clicked', '提交标记'],
  ['created_at', '开始时间'],
  ['updated_at', '更新时间'],
  ['error', '错误信息'],
];

export interface RunFilter {
  store?: string;
  product_code?: string;
  status?: string;
  date_from?: string;
  date_to?: string;
  limit?: number;
  offset?: number;
}
