import { page } from './declare.ts';

/** Marketing plans and their tasks. */
export const marketingCommands = {
  'marketing.manage': page.toSidecar(),
  'marketing.list': page.toSidecar(),
  'marketing.get': page.toSidecar(),
  'marketing.create': page.toSidecar(),
  'marketing.save': page.toSidecar(),
  'marketing.check': page.toSidecar(),
  'marketing.catalog': page.toSidecar(),
};
