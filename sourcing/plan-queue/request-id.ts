import type { QueuedPreview } from '../../contract/sourcing/records.ts';

export const ENTRY = 'product-entry-';

/** Names the request that creates a plan. However often it is sent, there is one product. */
export function externalId(key: string): string {
  return `${ENTRY}sourcing-${key}`;
}

/** As the workbench takes it from whoever enters a product. */
export function requestId({ external_request_id }: QueuedPreview): string {
  return external_request_id.slice(ENTRY.length);
}
