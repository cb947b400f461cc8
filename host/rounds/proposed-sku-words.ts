/*
 * Handles one line from the sidecar about SKU words: a payload in the mode `auto_apply` changes
 * the texts of a link, and any other payload is only previewed from the source it carries. An
 * application reads the link, previews and applies, in that order, because each request takes its
 * revisions from the state that the one before returned. A failure on the way becomes a `failed`
 * result, so the sidecar is told about it under the same token and request id as about a success.
 */
import type { Payload } from '../../contract/commands/index.ts';
import type { SidecarEvent } from '../../contract/events.ts';
import { isRecord } from '../../contract/payload.ts';
import type { SkuPreviewRequest } from '../../contract/rounds/frozen-source.ts';
import {
  COLUMN_TOUCHED,
  type LinkState,
  type SkuApplyRequest,
  type SkuRequestResult,
} from '../../contract/rounds/sku-texts.ts';
import type { SkuCopyCandidate } from '../../contract/skus/texts.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { create, initialColumn } from '../../workbench/rounds/multi-link-sku-shared.ts';
import { preview } from '../../workbench/rounds/multi-link-task-sku-preview.ts';
import type { Log } from '../startup-log.ts';
import type { RecoveryFaults } from './multi-link-recovery-faults.ts';

/** The sidecar asks whether words fit the SKU texts of a product, or wants them in those of a link. */
export interface SkuLine extends SidecarEvent {
  token: string;
  payload: SkuApplyRequest | SkuPreviewRequest;
}

interface Surroundings {
  /** Sends `tasks.multi_link` directly to the sidecar. */
  send(payload: Payload): Promise<unknown>;
  /**
   * Asked for only on the way to an application. A preview never needs it.
   */
  faults(): RecoveryFaults;
  log: Log;
}

/**
 * The patterns are anchored at both ends, so a value with anything extra around it fails. An
 * `auto_id` has a dot where a `request_id` has a hyphen, so neither passes as the other.
 * `satisfies` keeps the exact keys for the lookup in `isComplete`.
 */
const FORMS = {
  auto_id: /^sku-auto\.[\da-f]{32}$/,
  request_id: /^sku-auto-[\da-f]{32}$/,
  plan_id: /^[\w-]{1,80}$/,
  link_id: /^[\w-]{1,80}$/,
  dimension: /^value[12]$/,
  candidate_request_id: /^sku-shared\.[\da-f-]{20,80}$/,
} satisfies Partial<Record<keyof SkuApplyRequest, RegExp>>;

const USUAL_CONDITIONS = '以商品实际情况为准';
/** The sidecar waits longer than this before it asks again. A tester sees whether the texts get the words only once. */
const FAULT_MS = 31_000;

/** Looks at proposed words, or puts them into a link without a person, and tells the sidecar how that has ended. */
export async function handleMultiLinkSkuPreview(
  line: SkuLine,
  { send, faults, log }: Surroundings,
): Promise<unknown> {
  const { token, payload } = line;
  const { request_id } = payload;
  const started = Date.now();
  // A step that never began leaves no key. An application refused by `requireProposal` logs
  // `read_ms` but neither `preview_ms` nor `apply_ms`.
  const times: Record<string, number> = {};
  // Gets work that is already running and passes its value or its error on. The time is noted in
  // both cases.
  const measured = async <T>(name: string, work: Promise<T>): Promise<T> => {
    const since = Date.now();
    return work.finally(() => {
      times[name] = Date.now() - since;
    });
  };

  // Being `async`, it turns an error thrown by `preview` into a rejection, which the `catch` below
  // can make into a result.
  async function answer(): Promise<SkuRequestResult> {
    if (payload.mode === 'auto_apply') return apply(payload);
    return { state: 'completed', preview: preview(payload.source, payload) };
  }

  async function apply(payload: SkuApplyRequest): Promise<SkuRequestResult> {
    const { plan_id, link_id, dimension, candidate, candidate_request_id } = payload;
    // A claimed fault only delays the application. After the wait, everything goes on as usual.
    if (faults().claim('sku-apply', { request_id, candidate_request_id }))
      await new Promise(resolve => setTimeout(resolve, FAULT_MS));
    if (!isComplete(payload)) throw refuse('SKU文案没有写成');
    const shared = { action: 'v2_sku_shared', plan_id, link_id };
    let state = (await measured('read_ms', send({ ...shared, operation: 'get' }))) as LinkState;
    requireProposal(state, payload);
    // `handle` sees whatever `state` holds when it asks: what was read for the preview, and the
    // preview's reply for the application.
    const handle = create({
      state: async () => state,
      send,
      line: { _sku_bridge_token: token, _sku_bridge_request_id: request_id },
    });
    const { prefix = '', suffix = '', conditions } = candidate;
    const rule = { dimension, prefix, suffix, conditions: conditions || USUAL_CONDITIONS };
    // The other text keeps its words, also in the editor that shows them later.
    const others = state.job.preparation.sku_copy?.rules.filter(other => other.dimension !== dimension) ?? [];
    // The list goes out whole. For `value2`, an existing rule of `value1` comes first and the new
    // one of `value2` last, while an older rule of `value2` is dropped.
    const preview = handle({
      ...shared,
      ...revisionsOf(state),
      operation: 'sku_copy_preview',
      rules: [...others, rule],
    });
    // Must be stored before the next request is built, which takes its revisions and the preview's
    // token from here.
    state = (await measured('preview_ms', preview)) as LinkState;
    const application = handle({
      ...shared,
      ...revisionsOf(state),
      operation: 'sku_copy_apply',
      token: state.preview?.token,
      confirmed_claims: [],
    });
    const { job } = (await measured('apply_ms', application)) as LinkState;
    return { state: 'completed', result: { dimension, state: 'applied', job } };
  }

  const result = await answer().catch(
    (error): SkuRequestResult => ({ state: 'failed', error: messageOf(error) || 'SKU规则预览失败' }),
  );
  // There is no `catch`: if the result can't be sent, the caller gets that error, and the times
  // are logged all the same.
  try {
    return await send({ action: 'v2_provider_result', token, request_id, result });
  } finally {
    const spent = { request_id, state: result.state, ...times, total_ms: Date.now() - started };
    log(`multi-link SKU texts ${JSON.stringify(spent)}`);
  }
}

function isComplete(payload: SkuApplyRequest): boolean {
  const isFormed = Object.entries(FORMS).every(([key, form]) => {
    const value = payload[key as keyof typeof FORMS];
    return typeof value === 'string' && form.test(value);
  });
  return isFormed && isRecord(payload.candidate);
}

/** Words are put only into a text that nobody has changed, and only those that the link's own record has. */
function requireProposal({ job, state }: LinkState, payload: SkuApplyRequest): void {
  const { link_id, dimension, candidate, candidate_request_id, source_digest } = payload;
  const link = state?.links.find(link => link.link_id === link_id);
  if (!link?.active || job?.source_digest !== source_digest) throw refuse('链接已停用或商品资料有改动');
  if (!initialColumn(job, dimension)) throw refuse(COLUMN_TOUCHED);
  const { candidate_receipts = {}, sku_copy_candidates = {} } = job.preparation;
  const receipt = candidate_receipts[dimension];
  // A missing prefix or suffix counts as empty, so `{ suffix: 'A' }` equals `{ prefix: '', suffix:
  // 'A' }`.
  const isSame = (other: SkuCopyCandidate) =>
    (other.prefix ?? '') === (candidate.prefix ?? '') && (other.suffix ?? '') === (candidate.suffix ?? '');
  // The receipt must name the very request that the words came from. One of another request
  // refuses them, even if the words are equal.
  const isKnown = receipt?.status === 'ready' && receipt.request_id === candidate_request_id;
  if (!isKnown || !sku_copy_candidates[dimension]?.some(isSame)) throw refuse('SKU候选回执与当前列不匹配');
}

function revisionsOf({ job: { revision, preparation_revision } }: LinkState) {
  return { revision, preparation_revision };
}
