import type { Draft } from './drafts.ts';

/** A draft for tests. It is empty except for the given content. */
export function testDraft(content: Partial<Omit<Draft, 'phase'>> = {}): Draft {
  const phase = content.state ?? 'editing';
  return { id: 'd1', code: 'D1', revision: 1, state: phase, phase, form: {}, assets: [], ...content };
}
