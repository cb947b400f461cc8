import type { CheckIssue, CheckSection } from './index.ts';

/** The state of a section, and why. */
export type Judgement = Pick<CheckSection, 'status' | 'issues' | 'hints'>;

/** Blocks a section when something is missing in it. */
export function judgedBy(hints: CheckIssue[]): Judgement {
  const issues = hints.map(({ message }) => message);
  if (hints.some(({ kind }) => kind === '缺失')) return { status: 'blocked', issues, hints };
  return { status: hints.length > 0 ? 'warning' : 'ready', issues, hints };
}
