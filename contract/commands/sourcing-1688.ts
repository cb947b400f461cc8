import { both, page } from './declare.ts';

/** Offers of the wholesale market 1688: they are read, shown in a preview, and queued for product plans. */
export const sourcing1688Commands = {
  'sourcing1688.open': page.toHost(),
  'sourcing1688.status': page.toHost(),
  'sourcing1688.logout': page.toHost(),
  'sourcing1688.read_current': page.toHost(),
  'sourcing1688.batch_start': page.toHost(),
  'sourcing1688.batch_stop': page.toHost(),
  'sourcing1688.batch_resume': page.toHost(),
  'sourcing1688.preview': page.toHost(),
  'sourcing1688.preview_update': page.toHost(),
  'sourcing1688.generate': page.toHost(),
  'sourcing1688.skip': page.toHost(),
  'sourcing1688.settings_get': both.toBoth(),
  'sourcing1688.settings_save': both.toBoth(),
  'sourcing1688.records_list': both.toBoth(),
  'sourcing1688.record_get': both.toBoth(),
  'sourcing1688.record_save': both.toBoth(),
  'sourcing1688.record_delete': page.toBoth(),
  'sourcing1688.category_preference_save': both.toBoth(),
  'sourcing1688.template_create': both.toBoth(),
};
