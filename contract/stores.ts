export interface PlatformIdentity {
  platform_id: string;
  platform_name: string;
}

/** A store of the seller's store table. Its Chinese keys stand at the top level, below `fields`, or in both. */
export interface StoreRecord {
  record_id: string;
  name?: string;
  fields?: Record<string, unknown>;
  local_group?: string;
  login_status?: string;
  /** Unix seconds. */
  last_checked?: number;
  platform_identity?: PlatformIdentity | null;
  binding_note?: string;
  [key: string]: unknown;
}

const LOGIN_STATES = [
  'queued',
  'checking',
  'waiting',
  'verified',
  'identity_unbound',
  'failed',
  'mismatch',
  'cancelled',
] as const;
export type LoginState = (typeof LOGIN_STATES)[number];

export type LoginRequest = { record_id: string; attempt_id: string } & (
  | { action: 'start' | 'check' | 'cancel' }
  | ({ action: 'bind'; confirmed: true } & PlatformIdentity)
);

export interface LoginReceipt {
  record_id: string;
  attempt_id: string;
  status: LoginState;
  login_status: string;
  note: string;
  actual_id: string;
  actual_name: string;
  expected_id: string;
  /** Unix seconds. */
  checked_at: number;
}

const ENABLED_VALUES = ['是', '启用', 'true', 'True', '1'];

/** The one way to read a store's Chinese keys: below `fields` first, then at the top level. */
export function storeField(store: StoreRecord, key: string): unknown {
  return store.fields?.[key] ?? store[key];
}

export function storeEnabled(store: StoreRecord): boolean {
  return ENABLED_VALUES.includes(String(storeField(store, '是否启用') ?? '').trim());
}

/** Store codes are short on screen: STORE12 is ST12. */
export function normalizeStoreCode(code: unknown): string {
  return String(code ?? '').replace(/\bSTORE(\d+)\b/gi, 'ST$1');
}

/** A store's short code. */
export function storeCode(store: StoreRecord): string {
  return normalizeStoreCode(storeField(store, '店铺编号') || store.code);
}

/** What a store is called on the marketplace, else by its seller. */
export function storeName(store: StoreRecord): string {
  return String(storeField(store, '店铺后台名称') || store.name || '');
}

/** For lists in a sentence: the code, else the name. */
export function shortStoreName(store: StoreRecord): string {
  return storeCode(store) || storeName(store);
}

/** A store's code and name, as far as it has them. */
export function storeLabel(store: StoreRecord | null | undefined): string {
  return store ? [storeCode(store), storeName(store)].filter(Boolean).join(' · ') : '';
}
