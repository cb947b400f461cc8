import type { RecordState } from '../../contract/sourcing/records.ts';

/** An offer that was just read has no record yet. */
export type Origin = RecordState | 'new';

/**
 * All ways in which the record of an offer can change: from which states, and to which one. Whoever wants to take another way
 * is refused. Steps of a run are also refused when the record belongs to another run.
 */
export const STEPS = {
  // The seller decides.
  queue: { from: ['new', 'failed', 'skipped', 'needs_review'], to: 'queued' },
  correct: { from: ['queued', 'failed', 'skipped', 'needs_review'], to: 'same' },
  skip: { from: ['new', 'queued', 'failed', 'skipped', 'needs_review'], to: 'skipped' },
  // The offer's page couldn't be read.
  miss: { from: ['new'], to: 'failed' },

  // A run goes on. It can be cut off between any two of these.
  begin: { from: ['queued', 'preparing'], to: 'preparing' },
  prepare: { from: ['preparing'], to: 'preparing' },
  /** The seller keeps the plan that there is of the same offer. */
  reuse: { from: ['preparing'], to: 'skipped' },
  /** From here on, the model may be paid. */
  ask: { from: ['preparing', 'queued'], to: 'generating' },
  /** The model is busy, so it was not paid. */
  wait: { from: ['generating'], to: 'queued' },

  // A run has ended, or was found ended after a restart.
  finish: {
    from: ['queued', 'preparing', 'generating', 'failed', 'skipped', 'needs_review'],
    to: 'generated',
  },
  fail: { from: ['queued', 'preparing', 'generating'], to: 'failed' },
  /** Nobody knows whether there is a plan, or whether it was paid. Only the seller goes on from here. */
  doubt: { from: ['queued', 'preparing', 'generating'], to: 'needs_review' },
} as const satisfies Record<string, { from: readonly Origin[]; to: RecordState | 'same' }>;

export type StepName = keyof typeof STEPS;
