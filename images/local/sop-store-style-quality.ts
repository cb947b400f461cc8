import type { StoreStyleVisual, StyleQualityReport } from '../../contract/store-styles.ts';
import { refuse } from '../../platform/refusal.ts';
import type { DrawnAnalysis } from './drawn-image.ts';

export async function inspect(_: {
  bytes: Buffer;
  analysis: DrawnAnalysis;
  method: string;
  visual: StoreStyleVisual;
  profile_digest: string;
}): Promise<StyleQualityReport> {
  throw refuse('to come');
}

export async function verify(_report: unknown, _context: object): Promise<void> {
  throw refuse('to come');
}
