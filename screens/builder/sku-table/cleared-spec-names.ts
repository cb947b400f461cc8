import type { DraftForm } from '../../../contract/drafts.ts';
import { parseStored, readStored, writeStored } from '../../kit/storage.ts';

export type SpecName = keyof Pick<DraftForm, 'spec1' | 'spec2'>;

const CLEARED = 'builder.cleared_spec_names';
const MOST_KEPT = 200;

/** Whether the seller has taken this name away from the draft. Then no other one takes its place by itself. */
export function isNameCleared(draft: string, spec: SpecName): boolean {
  return cleared().includes(`${draft} ${spec}`);
}

export function keepNameCleared(draft: string, spec: SpecName, isCleared: boolean): void {
  const entry = `${draft} ${spec}`;
  const others = cleared().filter(other => other !== entry);
  writeStored(CLEARED, JSON.stringify(isCleared ? [...others, entry].slice(-MOST_KEPT) : others));
}

function cleared(): unknown[] {
  const stored = parseStored(readStored(CLEARED));
  return Array.isArray(stored) ? stored : [];
}
