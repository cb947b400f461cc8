import type { CategoryStatus, Settings, SettingsChange, TemplateStatus } from '../settings.ts';
import type { LoginReceipt, LoginRequest, StoreRecord } from '../stores.ts';
import { both, type Nothing, page } from './declare.ts';

/** The connection to the Feishu tables, what is read through it, and the stores that it lists. */
export const settingsCommands = {
  'settings.get': both.toSidecar<Nothing, Settings>(),
  'settings.save': page.toSidecar<SettingsChange, unknown>(),
  'category.status': page.toSidecar<Nothing, CategoryStatus>(),
  'category.sync': page.toSidecar<Nothing, CategoryStatus>(),
  'template.check': page.toSidecar<Nothing, TemplateStatus>(),
  'template.upgrade': page.toSidecar<{ fingerprint: string }, TemplateStatus>(),
  'stores.list': both.toSidecar<Nothing, StoreRecord[]>(),
  'stores.sync': page.toSidecar<Nothing, StoreRecord[]>(),
  'stores.login_hint': page.toSidecar<Nothing, { hint: string }>(),
  'stores.login_open': page.toSidecar<{ record_id: string }, { note: string }>(),
  'stores.login_verify': page.toSidecar<LoginRequest, LoginReceipt>(),
  'stores.group.set': page.toSidecar<{ record_id: string; group_name: string }, unknown>(),
};
