import { isRecord } from '../../contract/payload.ts';
import type { Rule } from './script.ts';

export interface Answer {
  ok: boolean;
  result?: unknown;
  error?: string;
  code?: string;
}

interface Word {
  /** Whether the command does its work. Only some can stop half-way; the others then do nothing. */
  effect: boolean | 'half';
  /** What is answered, given the command's own answer; null = nothing. */
  answer(rule: Rule, own: Answer | null): Answer | null;
  /** Whether the process ends then. */
  ends?: true;
}

const ERROR: Word = { effect: false, answer: failure };

/** What a rule of the script does to a request, by its `do`. */
const WORDS: Record<string, Word> = {
  error: ERROR,
  half: { effect: 'half', answer: failure },
  late: { effect: true, answer: (_rule, own) => own },
  hang: { effect: false, answer: () => null },
  lose: { effect: true, answer: () => null },
  fail_after: { effect: true, answer: failure },
  merge: { effect: true, answer: merged },
  exit: { effect: false, answer: () => null, ends: true },
  exit_after: { effect: true, answer: () => null, ends: true },
};

/** A mistyped word fails too: nobody would find out why a request stays without an answer. */
export function wordOf(rule: Rule): Word {
  return WORDS[rule.do] ?? ERROR;
}

function failure(rule: Rule): Answer {
  return { ok: false, error: rule.message ?? `测试开关：${rule.do}`, code: rule.code };
}

function merged({ result }: Rule, own: Answer | null): Answer | null {
  return own?.ok ? { ok: true, result: laidOver(own.result, result) } : own;
}

/** Lays one value over another, key by key; null removes a key. */
function laidOver(below: unknown, above: unknown): unknown {
  if (!isRecord(above)) return above;
  const result = isRecord(below) ? { ...below } : {};
  for (const [key, value] of Object.entries(above)) {
    if (value === null) delete result[key];
    else result[key] = laidOver(result[key], value);
  }
  return result;
}
