/** The connection to the seller's Feishu tables. The secret is written, never read back. */
export interface Settings {
  feishu_app_id: string;
  feishu_base_url: string;
  feishu_name: string;
  /** Whether a secret is stored. Missing when the sidecar doesn't say. */
  has_secret?: boolean;
}

export interface SettingsChange {
  feishu_app_id: string;
  feishu_base_url: string;
  /** Empty keeps the stored one. */
  feishu_app_secret: string;
}

export interface CategoryStatus {
  phase: string;
  message: string;
  running: boolean;
  data?: { version: string; count: number; names: string[] };
}

export interface TemplateItem {
  table: string;
  field: string;
  explanation: string;
}

export interface TemplateRun {
  status: string;
  result: '成功' | '失败';
  applied: { table: string; field: string; status: string }[];
  error: string;
  backup_path: string;
}

/** How far the connected Feishu tables match what this version of the program expects. */
export interface TemplateStatus {
  /** Names the state of the tables that this record describes; an upgrade is refused once it has changed. */
  fingerprint: string;
  compatible: boolean;
  current: boolean;
  /** Empty when no tables were read. Then the note says why. */
  version: string;
  blocking?: TemplateItem[];
  actions?: TemplateItem[];
  note?: string;
  backup_path?: string;
  last_run?: TemplateRun;
}
