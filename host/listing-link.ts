/*
 * Reads a product page through the host's reader, then has the sidecar turn the goods into a
 * preview for the draft.
 */
import type { PayloadOf } from '../contract/commands/index.ts';
import type { BuilderLinkPreview } from '../contract/listings/link-preview.ts';
import { requiredText } from '../contract/payload.ts';
import { refuse } from '../platform/refusal.ts';
import { waitAtMost } from '../platform/wait.ts';
import type { Host } from './collaborators.ts';

/** The page allows many minutes, which only the reading may take. */
const PREVIEW_LIMIT_MS = 60_000;

export async function readLink(
  payload: PayloadOf<'builder.link_read'>,
  { productReader, invoke }: Host,
): Promise<BuilderLinkPreview> {
  // Checked first, so a missing id fails before the page is read.
  const id = requiredText(payload, 'id');
  const goods = await productReader.read(String(payload.url ?? ''));
  const answer = invoke('builder.link_preview', { id, revision: payload.revision, goods });
  // The time starts after the reading. Running out of it ends only the wait, not the command.
  const preview = await waitAtMost(PREVIEW_LIMIT_MS, answer);
  if (!preview) throw refuse('软件没有回应，请再读取一次');
  return preview;
}
