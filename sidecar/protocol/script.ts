import { readFileSync, statSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import type { Payload } from '../../contract/commands/index.ts';

/** What a test may change about the sidecar, in `runtime/sidecar-script.json`. */
export interface Script {
  /** Milliseconds between two steps of whatever goes on by itself; 0 = one step each time its state is read. */
  step_ms: number;
  /** A fixed time for everything that is dated. */
  now?: string;
  rules: Rule[];
  emit: Emission[];
}

export interface Rule {
  type: string;
  action?: string;
  operation?: string;
  /** Keys of the payload and the values that they must have. */
  match?: Payload;
  /** The first of the matching requests that the rule is used for. */
  nth?: number;
  /** How often the rule is used; 0 = always. */
  times?: number;
  do: string;
  message?: string;
  code?: string;
  delay_ms?: number;
  result?: unknown;
}

/** A line that nobody asked for; a text is written as it stands. */
export interface Emission {
  id: string;
  after_ms: number;
  line: unknown;
}

export interface ScriptFile {
  /** Reads the file again if it has changed. */
  refresh(): void;
  current(): Script;
  /** The first rule that fits a request. Every matching request counts, whichever rule is used for it. */
  ruleFor(type: string, payload: Payload): Rule | undefined;
}

const PLAIN: Script = { step_ms: 400, rules: [], emit: [] };

export function scriptFile(file: string, send: (line: string) => void): ScriptFile {
  let seen = '';
  let script = PLAIN;
  let counts = new Map<Rule, { matched: number; used: number }>();
  const emitted = new Set<string>();

  function replace(next: Script): void {
    script = next;
    counts = new Map(next.rules.map(rule => [rule, { matched: 0, used: 0 }]));
    for (const { id, after_ms, line } of next.emit) {
      if (emitted.has(id)) continue;
      emitted.add(id);
      setTimeout(() => send(typeof line === 'string' ? line : JSON.stringify(line)), after_ms);
    }
  }

  return {
    refresh() {
      const written = statSync(file, { bigint: true, throwIfNoEntry: false });
      // Two versions may follow each other within one tick of the file system's clock, so the text counts too.
      const text = written ? readFileSync(file, 'utf8') : '';
      const version = `${written?.mtimeNs} ${text}`;
      if (version === seen) return;
      seen = version;
      try {
        replace(text ? { ...PLAIN, ...JSON.parse(text) } : PLAIN);
      } catch {
        console.error(`${file} is not complete JSON; the switches stay as they were.`);
      }
    },
    current: () => script,
    ruleFor(type, payload) {
      let chosen: Rule | undefined;
      for (const [rule, count] of counts) {
        if (!matches(rule, type, payload)) continue;
        count.matched += 1;
        const { nth = 1, times = 1 } = rule;
        if (chosen || count.matched < nth || (times > 0 && count.used >= times)) continue;
        count.used += 1;
        chosen = rule;
      }
      return chosen;
    },
  };
}

function matches(rule: Rule, type: string, payload: Payload): boolean {
  return (
    rule.type === type &&
    (rule.action === undefined || rule.action === payload.action) &&
    (rule.operation === undefined || rule.operation === payload.operation) &&
    Object.entries(rule.match ?? {}).every(([key, value]) => isDeepStrictEqual(payload[key], value))
  );
}
