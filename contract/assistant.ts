/** The seller tells the assistant what to do. Whatever it would write waits for a yes. */

export interface AssistantStatus {
  /** Records are being deleted. A list without sessions then doesn't mean that a new one is needed. */
  busy: boolean;
  /**
   * The assistant answers an instruction, or writes. True from the moment an instruction arrives until its answer is part of the
   * history. Otherwise the seller reads that the assistant has stopped.
   */
  running: boolean;
  /** The session of the running work. */
  session_id: string;
  /** The session that the seller has opened last. */
  current_session_id: string;
}

export interface AssistantSession {
  id: string;
  /** Empty for a new one. */
  title: string;
}

export interface AssistantMessage {
  id: string;
  role: 'user' | 'assistant';
  /** Plain text, without markup. */
  content: string;
  attachments?: MessageAttachment[];
}

export interface MessageAttachment {
  name: string;
  kind: 'image' | 'text';
  /** Where a picture lies below the project root. Lists are read every few seconds, so they never contain its bytes. */
  src: string;
}

export interface Instruction {
  session_id: string;
  content: string;
  /** `data` is Base64. */
  attachments: { name: string; data: string }[];
}

/** What the assistant remembers. */
export type RecordKind =
  'plan' | 'product' | 'current_product' | 'session' | 'message' | 'attachment' | 'job' | 'run';

export interface RecordDeletion {
  action: 'delete';
  kind: RecordKind;
  id: string;
  session_id?: string;
  /** The place of an attachment in its message, from 0. */
  index?: number;
  /** Running work may be stopped. */
  stop?: boolean;
}

export interface RecordsClearing {
  action: 'clear';
  confirmed: boolean;
  stop?: boolean;
}

export type RecordsRequest =
  | { action: 'list' }
  /** The products that had a plan before the assistant remembered any. */
  | { action: 'sync'; epoch: string; items: RememberedProduct[] }
  /** Remembers a product, so that the assistant can name it. */
  | { action: 'reference'; id: string; name: string; epoch?: string }
  /** Ends the model's work on a plan. The id is that of the product's draft. */
  | { action: 'stop'; id: string }
  | RecordDeletion
  | RecordsClearing;

export interface RememberedProduct {
  id: string;
  name: string;
}

export interface RecordsReply {
  items?: RememberedProduct[];
  /** Changes whenever the records were cleared. */
  epoch?: string;
  /** True until the first sync. */
  sync_required?: boolean;
  /** Only in the answer to "stop": whether there was work to end. */
  stopped?: boolean;
  /** Nothing was deleted: the assistant still works on it. `message` says on what. */
  running?: boolean;
  message?: string;
  /** It is still being deleted. Whoever wants to know the end asks the same again. */
  pending?: boolean;
  done?: boolean;
  /** It can't be deleted now. */
  not_done?: boolean;
}

export type JobStatus = '待写入' | '写入中' | '已完成' | '待核验' | '失败' | '已取消' | '已替代';

/** Values that the assistant wants to write. It writes nothing before the seller has seen them and said yes. */
export interface AssistantJob {
  id: string;
  session_id: string;
  /** The seller finds it by this name. */
  title: string;
  status: JobStatus;
  revision: number;
  /** Of what would be written. It proves that this is what the seller has seen. */
  digest: string;
  operations: JobOperation[];
  context: JobContext;
  /** The present store is being tried again. */
  retry_started: boolean;
  recovery_result: string;
  error: string;
  /** When it has ended; empty before. */
  finished_at: string;
}

export interface JobOperation {
  action: string;
  payload: { table: string; fields?: Record<string, unknown>; content?: unknown };
  /** Null when something new is written. */
  before: Record<string, unknown> | null;
  reason: string;
  dimension_notices?: string[];
  /** “已完成” counts as written. Other words are only shown. */
  state: string;
  error: string;
  result: string;
}

/** What else the seller should know of a job. All but its summary is absent where there is nothing to say. */
export interface JobContext {
  summary: string;
  summary_detail: string;
  /** From the top level down. */
  category?: string[];
  /** It broke off, so nobody knows whether the last value was written. */
  recovery?: boolean;
  submit_clicked?: boolean;
  failure_reason?: string;
  /** It goes from store to store, and the present one can be tried again. */
  store_scope?: boolean;
  store?: string;
  retry_allowed?: boolean;
  /** Nothing of it can be written. */
  local_only?: boolean;
  missing_fields?: string[];
  notes?: string[];
  attributes?: JobAttribute[];
}

export interface JobAttribute {
  name: string;
  required: boolean;
  before: string;
  value: string;
  options: string[];
  state: string;
}

/** What the assistant does, or has done last, in a session. */
export interface AssistantRun {
  id: string;
  status: '进行中' | '待核验' | '已完成' | '失败';
  label: string;
  /** One entry for each operation that was carried out. */
  calls?: Record<string, unknown>;
  error: string;
}

export interface SessionWork {
  /** Newest first. */
  jobs: AssistantJob[];
  run: AssistantRun | null;
}

/** A job as the seller has seen it. One that has changed since is refused. */
export interface ShownJob {
  session_id: string;
  id: string;
  revision: number;
  digest: string;
}

/** The name of a session without an instruction. */
export const NEW_SESSION = '新会话';
