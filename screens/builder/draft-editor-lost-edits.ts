import type { Draft, DraftForm } from '../../contract/drafts.ts';
import { isRecord } from '../../contract/payload.ts';
import { readStored, writeStored } from '../kit/storage.ts';

/** Edits that the sidecar never got. They wait on this machine until their draft is opened again. */
export interface LostEdits {
  form: DraftForm;
  /** Milliseconds since the epoch. */
  at: number;
}

export function keepEdits({ id, form }: Draft): void {
  const edits: LostEdits = { form, at: Date.now() };
  writeStored(keyOf(id), JSON.stringify(edits));
}

export function forgetEdits(id: string): void {
  writeStored(keyOf(id), null);
}

/** What was kept for a draft, unless it got there after all. */
export function findLostEdits({ id, form, state }: Draft): LostEdits | null {
  const edits: LostEdits | null = JSON.parse(readStored(keyOf(id)) ?? 'null');
  if (!edits || state !== 'editing') return null;
  if (!sameForm(edits.form, form)) return edits;
  forgetEdits(id);
  return null;
}

/** Whether two forms say the same, in whatever order they say it. */
export function sameForm(one: DraftForm, other: DraftForm): boolean {
  return canonicalJsonText(one) === canonicalJsonText(other);
}

function canonicalJsonText(value: unknown): string {
  return JSON.stringify(value, (_, member) =>
    isRecord(member)
      ? Object.fromEntries(Object.entries(member).sort(([a], [b]) => (a < b ? -1 : 1)))
      : member,
  );
}

function keyOf(id: string): string {
  return `builder.unsaved:${id}`;
}
