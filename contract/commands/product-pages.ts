import { host, page } from './declare.ts';

/** A marketplace's product page, read for a listing draft. */
export const productPagesCommands = {
  'builder.link_read': page.toHost(),
  'builder.link_apply': page.toSidecar(),
  'builder.link_logout': page.toHost(),
  'builder.link_preview': host.toSidecar(),
};
