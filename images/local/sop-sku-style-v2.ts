import { refuse } from '../../platform/refusal.ts';
import type { Draw } from './drawn-image.ts';

export async function applySkuStyle(_: {
  draw: Draw;
  bytes: Buffer;
  style_bytes: Buffer;
  style_id: string;
  style_sha256: string;
}): Promise<{ bytes: Buffer; style_palette: object }> {
  throw refuse('to come');
}
