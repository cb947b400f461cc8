import type { Payload } from '../../contract/commands/index.ts';
import { isRecord, isTooDeep, PayloadError } from '../../contract/payload.ts';
import { DISK_FULL, NOT_UNDERSTOOD } from '../../contract/recognized-messages.ts';
import { isDiskFull } from '../../platform/failure.ts';
import { Refusal } from '../../platform/refusal.ts';
import { COMMANDS, FIRST_HALVES } from '../commands.ts';
import { refuse, unknownCommand } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import type { RequestLog } from './request-log.ts';
import { type Answer, effectOf } from './rule-effects.ts';
import type { Rule, ScriptFile } from './script.ts';

export interface Request {
  request_id: unknown;
  type: string;
  payload: Payload;
}

interface Dependencies {
  sidecar: Sidecar;
  script: ScriptFile;
  log: RequestLog;
  send(line: string): void;
  end(exitCode: number): void;
}

type Command = (payload: never, sidecar: Sidecar) => unknown;

/** Looking up a command is much faster in a map than in an object of this size. */
const commands = new Map<string, Command>(Object.entries(COMMANDS));
const firstHalves = new Map<string, Command>(Object.entries(FIRST_HALVES));

const SCRIPTED_EXIT_CODE = 3;

/** Answers the lines that the host writes, as the rules of the test script allow. */
export function requestHandler({ sidecar, script, log, send, end }: Dependencies) {
  const running = new Set<Request>();

  function receive(line: string): void {
    const request = readRequest(line);
    if (!request) return;
    const rule = script.ruleFor(request.type, request.payload);
    const runs = rule ? effectOf(rule).runs : true;
    const own = runs ? run(request, runs === 'half' ? firstHalves : commands, sidecar) : null;
    if (own instanceof Promise) {
      running.add(request);
      void own.then(answer => {
        running.delete(request);
        reply(request, rule, answer);
      });
    } else reply(request, rule, own);
  }

  function reply(request: Request, rule: Rule | undefined, own: Answer | null): void {
    const answer = rule ? effectOf(rule).answer(rule, own) : own;
    log.add(request, answer?.ok ?? null, rule?.do);
    if (rule && effectOf(rule).exits) end(SCRIPTED_EXIT_CODE);
    // The log is written with each answer. Here there is none, or it comes much later.
    if (!answer || rule?.delay_ms) log.flush();
    if (!answer) return;
    const once = lineOf(request, answer);
    const line = rule && effectOf(rule).twice ? `${once}\n${once}` : once;
    if (rule?.delay_ms) setTimeout(send, rule.delay_ms, line);
    else send(line);
  }

  /** Logs the requests that get no answer because the process ends. */
  function logUnanswered(): void {
    for (const request of running) log.add(request, null);
  }

  return { receive, logUnanswered };
}

/** An answer that can't be written as JSON fails only its own request. */
function lineOf({ request_id }: Request, { ok, result, error, code }: Answer): string {
  try {
    return JSON.stringify({ request_id, ok, result, error, code });
  } catch (failure) {
    return JSON.stringify({ request_id, ...failedAnswer(failure) });
  }
}

/** Without a request id, no answer is possible. Then only the length is reported: the line may hold a secret. */
function readRequest(line: string): Request | undefined {
  try {
    const { request_id, type, payload } = JSON.parse(line) ?? {};
    // The log could not write a payload with too many levels. The text in its place is refused, as it is no object.
    const accepted = isTooDeep(payload) ? 'nested too deep' : payload;
    if (request_id !== undefined) return { request_id, type: String(type), payload: accepted ?? {} };
    console.error(`A line of ${line.length} characters has no request_id.`);
  } catch {
    console.error(`A line of ${line.length} characters is not JSON.`);
  }
}

function run(
  { type, payload }: Request,
  known: Map<string, Command>,
  sidecar: Sidecar,
): Answer | Promise<Answer> {
  try {
    const command = known.get(type);
    if (!command) throw unknownCommand(type);
    if (!isRecord(payload)) throw refuse(NOT_UNDERSTOOD, 'invalid_payload');
    // All that a command writes before it returns is one transaction. What it writes later needs its own.
    const result: unknown = sidecar.records.change(() => command(payload as never, sidecar));
    return result instanceof Promise ? result.then(successAnswer, failedAnswer) : successAnswer(result);
  } catch (error) {
    return failedAnswer(error);
  }
}

function successAnswer(result: unknown): Answer {
  return { ok: true, result: result ?? null };
}

function failedAnswer(error: unknown): Answer {
  if (error instanceof Refusal) return { ok: false, error: error.message, code: error.code };
  if (error instanceof PayloadError) return { ok: false, error: error.message, code: 'invalid_payload' };
  if (isDiskFull(error)) return { ok: false, error: DISK_FULL, code: 'disk_full' };
  console.error(error);
  return { ok: false, error: '操作没有完成，请重试', code: 'internal' };
}
