/*
 * Turns HTTP requests about one image plan into commands, without running them. The path gives the
 * plan's id and an action, method and action together pick a builder from a table, and the builder
 * checks the body before it returns a command. The id in a payload comes from the path, so a body
 * can't point the request at another plan.
 */
import type { CommandType, Payload } from '../../contract/commands/index.ts';
import { isRecord } from '../../contract/payload.ts';
import { refuse } from '../../platform/refusal.ts';

interface ImageCommand {
  type: CommandType;
  payload: Payload;
}

/**
 * An unknown suffix fails the whole match, so `/p_1/other` yields undefined and not a 405.
 */
const PATH =
  /^\/api\/v1\/image-plans\/([A-Za-z0-9_-]{1,100})(?:\/(local-replacement|accept|reference-check))?$/;

const REQUESTS: Record<string, (plan_id: string, body: Payload) => ImageCommand> = {
  'GET status': status,
  'GET reference-check': referenceCheck,
  'POST local-replacement': localReplacement,
  'POST accept': acceptance,
};

/** The command for a request to an image plan. Undefined for all other paths. */
export function imagePlanCommand(method: string, path: string, body: Payload): ImageCommand | undefined {
  // Without a suffix the second group is undefined, so a GET of plan `p_1` looks up 'GET status'.
  const [, plan_id, action = 'status'] = PATH.exec(path) ?? [];
  if (!plan_id) return undefined;
  const command = REQUESTS[`${method} ${action}`];
  if (!command) throw refuse('图片接口方法不支持', 405);
  return command(plan_id, body);
}

function status(plan_id: string, body: Payload): ImageCommand {
  refuseBody(body);
  return { type: 'sop.image_status', payload: { plan_id } };
}

function referenceCheck(plan_id: string, body: Payload): ImageCommand {
  refuseBody(body);
  return { type: 'sop.image_reference_check', payload: { plan_id } };
}

function localReplacement(plan_id: string, body: Payload): ImageCommand {
  const { approval_digest, local_replacement } = body;
  const known = hasOnly(plan_id, body, ['approval_digest', 'local_replacement']);
  if (!known || typeof approval_digest !== 'string' || !isRecord(local_replacement))
    throw refuse('本地替换请求参数无效', 400);
  return { type: 'sop.image_run', payload: { plan_id, approval_digest, local_replacement } };
}

function acceptance(plan_id: string, body: Payload): ImageCommand {
  if (!hasOnly(plan_id, body, ['visual_confirmed', 'evidence', 'ai_label_evidence']))
    throw refuse('图片验收请求参数无效', 400);
  const { visual_confirmed, evidence, ai_label_evidence } = body;
  return { type: 'sop.image_accept', payload: { plan_id, visual_confirmed, evidence, ai_label_evidence } };
}

function refuseBody(body: Payload): void {
  if (Object.keys(body).length > 0) throw refuse('状态查询不接受请求体', 400);
}

/** Whether a body has only the given keys. It may also name the plan, but only the one in the path. */
function hasOnly(plan_id: string, body: Payload, keys: string[]): boolean {
  // A missing plan_id defaults to the one in the path and so passes. For path `p_1`, a body naming
  // `p_2` fails, and one naming `p_1` passes without needing the key in `keys`.
  const { plan_id: named = plan_id, ...others } = body;
  return named === plan_id && Object.keys(others).every(key => keys.includes(key));
}
