import type { Draft } from './drafts.ts';

/** A draft for tests: empty but for what they are about. */
export function testDraft(content: Partial<Omit<Draft, 'phase'>> = {}): Draft {
  const phase = content.state ?? 'editing';
  return { id: 'd1', code: 'D1', revision: 1, state: phase, phase, form: {}, assets: [], ...content };
}
