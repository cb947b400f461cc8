import { isRecord } from '../../contract/payload.ts';
import type { Rule } from './script.ts';

export interface Answer {
  ok: boolean;
  result?: unknown;
  error?: string;
  code?: string;
}

/** What a rule of the test script does to a request. */
interface RuleEffect {
  /** Whether the command runs. `half` = only its first half; a command without one doesn't run at all. */
  runs: boolean | 'half';
  /** What is answered, given the command's own answer. Null = no answer. */
  answer(rule: Rule, own: Answer | null): Answer | null;
  /** Whether the answer is sent a second time. */
  twice?: true;
  /** Whether the process ends after that. */
  exits?: true;
}

const ERROR: RuleEffect = { runs: false, answer: errorAnswer };

/** By the rule's `do`. */
const EFFECTS: Record<string, RuleEffect> = {
  error: ERROR,
  half: { runs: 'half', answer: errorAnswer },
  late: { runs: true, answer: (_rule, own) => own },
  double: { runs: true, answer: (_rule, own) => own, twice: true },
  hang: { runs: false, answer: () => null },
  lose: { runs: true, answer: () => null },
  fail_after: { runs: true, answer: errorAnswer },
  merge: { runs: true, answer: mergedAnswer },
  exit: { runs: false, answer: () => null, exits: true },
  exit_after: { runs: true, answer: () => null, exits: true },
};

/** A misspelt `do` answers an error that names it. Without an answer, nobody would find the mistake. */
export function effectOf(rule: Rule): RuleEffect {
  return EFFECTS[rule.do] ?? ERROR;
}

function errorAnswer(rule: Rule): Answer {
  return { ok: false, error: rule.message ?? `测试开关：${rule.do}`, code: rule.code };
}

function mergedAnswer({ result }: Rule, own: Answer | null): Answer | null {
  return own?.ok ? { ok: true, result: merge(own.result, result) } : own;
}

/** Puts the change into the value, key by key. Null removes a key. */
function merge(value: unknown, change: unknown): unknown {
  if (!isRecord(change)) return change;
  const merged = isRecord(value) ? { ...value } : {};
  for (const [key, part] of Object.entries(change)) {
    if (part === null) delete merged[key];
    else merged[key] = merge(merged[key], part);
  }
  return merged;
}
