/** What a store showed at the end of a run. */
export const RUN_PUBLISHED = '已发布';
export const RUN_FAILED = '发布失败';
export const RUN_UNCONFIRMED = '待确认';

export interface RunRecord {
  id: string;
  store: string;
  product_code: string;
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

export interface RunFilter {
  store?: string;
  product_code?: string;
  status?: string;
  date_from?: string;
  date_to?: string;
  limit?: number;
  offset?: number;
}
