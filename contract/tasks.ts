export interface ThumbnailRequest {
  record_id: string;
  task_key: string;
  publish_date: string;
  plan_id?: string;
}

export interface ThumbnailReply {
  state: 'ready' | 'failed';
  /** Where the image lies on this machine; only in the ready state. */
  path?: string;
}
