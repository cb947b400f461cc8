import type { Payload } from '../../../../contract/commands/index.ts';
import { COPY_SKILLS, type CopySkill } from '../../../../contract/products/listing-texts.ts';
import { trimmed } from '../../../../contract/readiness/draft-parts.ts';
import { NOT_UNDERSTOOD } from '../../../../contract/recognized-messages.ts';
import { refuse } from '../../../../platform/refusal.ts';

/** Texts to choose from, as they were proposed. */
export interface Proposal {
  options: unknown[];
  source: string;
  /** Only of titles: how often each place in the list was written anew. */
  reruns?: Record<string, number>;
}

/** The text that a request is about. */
export function skillOf({ skill }: Payload): CopySkill {
  const known = COPY_SKILLS.find(name => name === trimmed(skill));
  if (!known) throw refuse(NOT_UNDERSTOOD, 400);
  return known;
}

export function isRerun({ operation }: Payload): boolean {
  return trimmed(operation) === 'rerun';
}

/** What an answer that was paid for is noted under. */
export function purposeOf(skill: CopySkill): string {
  return `copy.${skill}`;
}
