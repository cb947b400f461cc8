import { page } from './declare.ts';

/** Marketing plans, and the materials folders. */
export const marketingCommands = {
  'marketing.manage': page('sidecar'),
  'marketing.list': page('sidecar'),
  'marketing.get': page('sidecar'),
  'marketing.create': page('sidecar'),
  'marketing.save': page('sidecar'),
  'marketing.check': page('sidecar'),
  'marketing.catalog': page('sidecar'),
  'materials.list': page('sidecar'),
  'materials.import': page('sidecar'),
};
