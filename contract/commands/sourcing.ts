import { both, page } from './declare.ts';

/** Wholesale offers: reading them, previewing them, and queueing them for plans. */
export const sourcingCommands = {
  'sourcing1688.open': page('host'),
  'sourcing1688.status': page('host'),
  'sourcing1688.logout': page('host'),
  'sourcing1688.read_current': page('host'),
  'sourcing1688.batch_start': page('host'),
  'sourcing1688.batch_stop': page('host'),
  'sourcing1688.batch_resume': page('host'),
  'sourcing1688.preview': page('host'),
  'sourcing1688.preview_update': page('host'),
  'sourcing1688.generate': page('host'),
  'sourcing1688.skip': page('host'),
  'sourcing1688.settings_get': both('host'),
  'sourcing1688.settings_save': both('host'),
  'sourcing1688.records_list': both('host'),
  'sourcing1688.record_get': both('host'),
  'sourcing1688.record_save': both('host'),
  'sourcing1688.record_delete': page('host'),
  'sourcing1688.category_preference_save': both('host'),
  'sourcing1688.template_create': both('host'),
};
