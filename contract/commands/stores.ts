import type { LoginReceipt, LoginRequest, StoreRecord } from '../stores.ts';
import { both, type Nothing, page } from './declare.ts';

/** The seller's stores, their logins and their groups. */
export const storesCommands = {
  'stores.list': both.toSidecar<Nothing, StoreRecord[]>(),
  /** Whether the stores are only examples, to which nothing is published. Another sidecar may not know this command. */
  'stores.samples': both.toSidecar<Nothing, { samples: boolean }>(),
  'stores.sync': page.toSidecar<Nothing, StoreRecord[]>(),
  'stores.login_hint': page.toSidecar<Nothing, { hint: string }>(),
  'stores.login_verify': page.toSidecar<LoginRequest, LoginReceipt>(),
  'stores.group.set': page.toSidecar<{ record_id: string; group_name: string }, unknown>(),

  // No page sends the following yet.
  'stores.login_open': page.toSidecar<{ record_id: string }, { note: string }>(),
};
