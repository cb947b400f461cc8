import { readFileSync, statSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import type { Payload } from '../../contract/commands/index.ts';

/** The switches of the sidecar for tests, in `runtime/sidecar-script.json`. */
export interface Script {
  /** Milliseconds between two steps of work that goes on by itself. 0 = one step each time its state is read. */
  step_ms: number;
  /** Milliseconds that an answer of a model takes. */
  model_ms: number;
  /** A fixed time in place of the real clock. */
  now?: string;
  /** How the marketplace takes marketing plans. Without it, nothing registers them. */
  marketing_executor?: 'done' | 'failed' | 'unclear';
  rules: Rule[];
  emit: EmittedLine[];
}

export interface Rule {
  type: string;
  action?: string;
  operation?: string;
  /** Keys of the payload, with the values that they must have. One with dots, such as `context.name`, reaches inside. */
  match?: Payload;
  /** The rule is used from this matching request on; 1 = the first. */
  nth?: number;
  /** How many times the rule is used; 0 = always. */
  times?: number;
  do: string;
  message?: string;
  code?: string;
  delay_ms?: number;
  result?: unknown;
}

/** A line that is sent without a request. A text is sent unchanged, anything else as JSON. */
export interface EmittedLine {
  id: string;
  after_ms: number;
  line: unknown;
}

export interface ScriptFile {
  /** Reads the file again when it has changed. */
  refresh(): void;
  current(): Script;
  /** The first rule to use for the request. Every rule counts each request that matches it, used or not. */
  ruleFor(type: string, payload: Payload): Rule | undefined;
}

const DEFAULTS: Script = { step_ms: 400, model_ms: 0, rules: [], emit: [] };

export function scriptFile(file: string, send: (line: string) => void): ScriptFile {
  let lastVersion = '';
  let script = DEFAULTS;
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
      try {
        const written = statSync(file, { bigint: true, throwIfNoEntry: false });
        // Two quick changes may have the same file time, so the text is compared, too.
        const text = written ? readFileSync(file, 'utf8') : '';
        const version = `${written?.mtimeNs} ${text}`;
        if (version === lastVersion) return;
        lastVersion = version;
        replace(text ? { ...DEFAULTS, ...JSON.parse(text) } : DEFAULTS);
      } catch {
        console.error(`${file} is blocked or not complete JSON; the switches stay as they were.`);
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
    Object.entries(rule.match ?? {}).every(([key, value]) => isDeepStrictEqual(valueAt(payload, key), value))
  );
}

function valueAt(payload: Payload, key: string): unknown {
  return key.split('.').reduce<unknown>((value, part) => Object(value)[part], payload);
}
