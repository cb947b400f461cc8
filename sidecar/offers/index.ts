/*
 * Joins the commands for records, recommendations, settings and templates in one table. Settings
 * are one entry for the whole sidecar, and the first settings are answered until there is one.
 */
import type { SourcingSettings } from '../../contract/sourcing/preview.ts';
import type { Kind } from '../database.ts';
import type { Answers } from '../sidecar.ts';
import { FIRST_SETTINGS } from './first-settings.ts';
import { recommendationCommands } from './recommended-categories.ts';
import { recordCommands } from './records.ts';
import { createTemplate } from './template.ts';

/** Offers of the wholesale market: the host reads them, and keeps here what the seller has decided. */
export const sourcingCommands = {
  ...recordCommands,
  ...recommendationCommands,
  'sourcing1688.settings_get': (_, { records }) => records.read(SETTINGS, ONLY) ?? FIRST_SETTINGS,
  'sourcing1688.settings_save': (settings, { records }) => {
    records.write(SETTINGS, ONLY, settings);
    return settings;
  },
  'sourcing1688.template_create': createTemplate,
} satisfies Answers;

/**
 * Both constants are read when a command runs, not when the table is built, so they can stand
 * below it.
 */
const SETTINGS: Kind<SourcingSettings> = { name: 'sourcing_settings' };
const ONLY = 'all';
