import type { CategoryStatus, Settings, SettingsChange, TemplateStatus } from '../settings.ts';
import { both, type Nothing, page } from './declare.ts';

/** The connection to the Feishu tables, their template, and the platform's categories. */
export const settingsCommands = {
  'settings.get': both.toSidecar<Nothing, Settings>(),
  'settings.save': page.toSidecar<SettingsChange, unknown>(),
  'category.status': page.toSidecar<Nothing, CategoryStatus>(),
  'category.sync': page.toSidecar<Nothing, CategoryStatus>(),
  'template.check': page.toSidecar<Nothing, TemplateStatus>(),
  'template.upgrade': page.toSidecar<{ fingerprint: string }, TemplateStatus>(),
};
