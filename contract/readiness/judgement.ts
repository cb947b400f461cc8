import type { CheckIssue, CheckSection } from './index.ts';

/** How a section stands. */
export type Judgement = Pick<CheckSection, 'status' | 'issues' | 'hints'>;

/** Of a section that is blocked by whatever is missing in it. */
export function judgedBy(hints: CheckIssue[]): Judgement {
  const issues = hints.map(({ message }) => message);
  if (hints.some(({ kind }) => kind === '缺失')) return { status: 'blocked', issues, hints };
  return { status: hints.length > 0 ? 'warning' : 'ready', issues, hints };
}
