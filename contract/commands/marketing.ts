import { page } from './declare.ts';

/** Marketing plans, and the materials folders. */
export const marketingCommands = {
  'marketing.manage': page.toSidecar(),
  'marketing.list': page.toSidecar(),
  'marketing.get': page.toSidecar(),
  'marketing.create': page.toSidecar(),
  'marketing.save': page.toSidecar(),
  'marketing.check': page.toSidecar(),
  'marketing.catalog': page.toSidecar(),
  'materials.list': page.toSidecar(),
  'materials.import': page.toSidecar(),
};
