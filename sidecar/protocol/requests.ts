import type { Payload } from '../../contract/commands/index.ts';
import { isRecord, isTooDeep, PayloadError } from '../../contract/payload.ts';
import { DISK_FULL } from '../../contract/phrases.ts';
import { isDiskFull } from '../../platform/failure.ts';
import { COMMANDS, FIRST_HALVES } from '../commands.ts';
import { Refusal, unknownCommand } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import type { RequestLog } from './request-log.ts';
import type { Rule, ScriptFile } from './script.ts';
import { type Answer, wordOf } from './words.ts';

export interface Request {
  request_id: unknown;
  type: string;
  payload: Payload;
}

interface Surroundings {
  sidecar: Sidecar;
  script: ScriptFile;
  log: RequestLog;
  send(line: string): void;
  end(exitCode: number): void;
}

type Command = (payload: never, sidecar: Sidecar) => unknown;

/** Looked up far quicker than in an object of this size. */
const commands = new Map<string, Command>(Object.entries(COMMANDS));
const firstHalves = new Map<string, Command>(Object.entries(FIRST_HALVES));

const SCRIPTED_EXIT_CODE = 3;

/** Serves the lines that the host writes, and lets the script's rules have their say. */
export function requestDesk({ sidecar, script, log, send, end }: Surroundings) {
  const underWay = new Set<Request>();

  function receive(line: string): void {
    const request = readRequest(line);
    if (!request) return;
    const rule = script.ruleFor(request.type, request.payload);
    const effect = rule ? wordOf(rule).effect : true;
    const own = effect ? carryOut(request, effect === 'half' ? firstHalves : commands, sidecar) : null;
    if (own instanceof Promise) {
      underWay.add(request);
      void own.then(answer => {
        underWay.delete(request);
        settle(request, rule, answer);
      });
    } else settle(request, rule, own);
  }

  function settle(request: Request, rule: Rule | undefined, own: Answer | null): void {
    const answer = rule ? wordOf(rule).answer(rule, own) : own;
    log.add(request, answer?.ok ?? null, rule?.do);
    if (rule && wordOf(rule).ends) end(SCRIPTED_EXIT_CODE);
    if (!answer) {
      // No answer will take the log's lines along.
      log.flush();
      return;
    }
    const line = lineOf(request, answer);
    if (rule?.delay_ms) setTimeout(send, rule.delay_ms, line);
    else send(line);
  }

  /** Notes the requests that the end of the process leaves without an answer. */
  function abandon(): void {
    for (const request of underWay) log.add(request, null);
  }

  return { receive, abandon };
}

/** An answer that no line can hold fails its own request alone. */
function lineOf({ request_id }: Request, { ok, result, error, code }: Answer): string {
  try {
    return JSON.stringify({ request_id, ok, result, error, code });
  } catch (failure) {
    return JSON.stringify({ request_id, ...refused(failure) });
  }
}

/** A line that nobody could be answered for is only reported, without its content: it may hold a secret. */
function readRequest(line: string): Request | undefined {
  try {
    const { request_id, type, payload } = JSON.parse(line) ?? {};
    // What is nested without end goes no further: the log would have to walk it, too.
    const served = isTooDeep(payload) ? 'nested too deep' : payload;
    if (request_id !== undefined) return { request_id, type: String(type), payload: served ?? {} };
    console.error(`A line of ${line.length} characters has no request_id.`);
  } catch {
    console.error(`A line of ${line.length} characters is not JSON.`);
  }
}

function carryOut(
  { type, payload }: Request,
  served: Map<string, Command>,
  sidecar: Sidecar,
): Answer | Promise<Answer> {
  try {
    const command = served.get(type);
    if (!command) throw unknownCommand(type);
    if (!isRecord(payload)) throw new PayloadError('请求格式有误，请刷新后重试');
    // Whatever a command writes at once is one transaction; one that writes later makes changes of its own.
    const result: unknown = sidecar.records.change(() => command(payload as never, sidecar));
    return result instanceof Promise ? result.then(answered, refused) : answered(result);
  } catch (error) {
    return refused(error);
  }
}

function answered(result: unknown): Answer {
  return { ok: true, result: result ?? null };
}

function refused(error: unknown): Answer {
  if (error instanceof PayloadError) return { ok: false, error: error.message, code: 'invalid_payload' };
  if (error instanceof Refusal) return { ok: false, error: error.message, code: error.code };
  if (isDiskFull(error)) return { ok: false, error: DISK_FULL, code: 'disk_full' };
  console.error(error);
  return { ok: false, error: '助手服务处理失败，请重试', code: 'internal' };
}
