import type { CategoryStatus, Settings, SettingsChange, TemplateStatus } from '../settings.ts';
import type { LoginReceipt, LoginRequest, StoreRecord } from '../stores.ts';
import { both, type Nothing, page } from './declare.ts';

/** The connection to the Feishu tables, what is read through it, and the stores that it lists. */
export const settingsCommands = {
  'settings.get': both<Nothing, Settings>('sidecar'),
  'settings.save': page<SettingsChange, unknown>('sidecar'),
  'category.status': page<Nothing, CategoryStatus>('sidecar'),
  'category.sync': page<Nothing, CategoryStatus>('sidecar'),
  'template.check': page<Nothing, TemplateStatus>('sidecar'),
  'template.upgrade': page<{ fingerprint: string }, TemplateStatus>('sidecar'),
  'stores.list': both<Nothing, StoreRecord[]>('sidecar'),
  'stores.sync': page<Nothing, StoreRecord[]>('sidecar'),
  'stores.login_hint': page<Nothing, { hint: string }>('sidecar'),
  'stores.login_open': page<{ record_id: string }, { note: string }>('sidecar'),
  'stores.login_verify': page<LoginRequest, LoginReceipt>('sidecar'),
  'stores.group.set': page<{ record_id: string; group_name: string }, unknown>('sidecar'),
};
