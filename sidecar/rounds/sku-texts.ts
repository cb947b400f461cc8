import { randomUUID } from 'node:crypto';
import type { Payload } from '../../contract/commands/index.ts';
import { isRecord, requiredText } from '../../contract/payload.ts';
import type { OfLink, RoundAnswer, SharedSkuCommit } from '../../contract/rounds/actions.ts';
import type {
  LinkPreparation,
  LinkState,
  ReplacedLinkState,
  SharedSkuWork,
  SkuApplyRequest,
  SkuRequestResult,
} from '../../contract/rounds/sku-texts.ts';
import type {
  SkuCopyCandidate,
  SkuCopyCandidates,
  SkuCopyOrder,
  SkuDimension,
} from '../../contract/sku-copy.ts';
import { budget, report, values } from '../../contract/sop-sku-limits.ts';
import { wordsAround } from '../drafts/sku-copy.ts';
import { modelAnswer } from '../model-answers.ts';
import { refuse, revisionConflict } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import {
  findLink,
  findRound,
  readLink,
  readRounds,
  readTexts,
  type SkuAsked,
  type StoredLink,
  type StoredTexts,
  saveLink,
  saveTexts,
} from './records.ts';
import { stateOf } from './state.ts';

/** Ids of the host's own checks, in their form. */
const AUTO = { request: 'sku-auto-', apply: 'sku-auto.', candidate: 'sku-shared.' };

/** What the host and the seller do with the SKU texts of a link. */
export function workOnTexts(
  content: OfLink & (SharedSkuWork | SharedSkuCommit),
  sidecar: Sidecar,
): RoundAnswer<'v2_sku_shared'> | Promise<SkuCopyCandidates> {
  const { records } = sidecar;
  const link = findLink(records, content);
  const texts = readTexts(records, link);
  const { operation = 'get' } = content;
  if (operation === 'get') return linkState(link, sidecar);
  const { revision, preparation_revision } = content as Payload;
  if (revision !== texts.revision || preparation_revision !== texts.preparation_revision)
    throw revisionConflict();
  switch (content.operation) {
    case 'shared_commit':
      return commit(content as OfLink & SharedSkuCommit, link, texts, sidecar);
    case 'sku_copy_candidates':
      return propose((content as { request: SkuCopyOrder['request'] }).request, texts, sidecar);
    case 'draft_changed': {
      const { change, editor_state } = content as Extract<SharedSkuWork, { operation: 'draft_changed' }>;
      const touched =
        isRecord(change) && 'dimension' in change ? { [change.dimension as SkuDimension]: true } : {};
      const preparation: LinkPreparation = {
        ...texts.preparation,
        sku_copy_editor_state: editor_state,
        draft_change: { ...texts.preparation.draft_change, ...touched },
      };
      saveTexts(records, link, { ...texts, preparation });
      break;
    }
    case 'save_and_adopt':
    case 'discard':
      decide(content.operation, link, texts, sidecar);
      break;
    default:
      throw refuse('不支持的规格文案操作', 'invalid_payload');
  }
  return linkState(link, sidecar);
}

function linkState({ plan_id, link_id }: StoredLink, { records }: Sidecar): LinkState {
  const round = findRound(records, { plan_id });
  const { form, preparation, revision, preparation_revision } = readTexts(records, { plan_id, link_id });
  const id = `${plan_id}:${link_id}`;
  return {
    job: {
      ...{ id, builder_id: id, revision, preparation_revision, form },
      preparation: { ...preparation, revision: preparation_revision },
      source_digest: round.source.source_digest,
    },
    state: stateOf(round, records),
  };
}

/** Stores what the host has worked out. New texts of a person wait until they are adopted. */
function commit(
  content: OfLink & SharedSkuCommit,
  link: StoredLink,
  texts: StoredTexts,
  sidecar: Sidecar,
): LinkState | ReplacedLinkState {
  const { records } = sidecar;
  const { kind, form, preparation, stats } = content._trusted_shared_result;
  const { _sku_bridge_token: token, _sku_bridge_request_id: request_id } = content;
  const { asked } = link.sku;
  const isOwn = asked !== null && asked.token === token && asked.request_id === request_id;
  if (token !== undefined && !isOwn) throw refuse('规格文案请求已结束', 'outdated');
  if (form && !report(form).can_apply) throw refuse('最终规格超出用户暂定30字', 'too_long');
  if (!form) saveTexts(records, link, { ...texts, preparation });
  else {
    const { adopted, ...before } = texts;
    const { form: last, preparation: lastPreparation } = adopted ?? before;
    saveTexts(records, link, {
      form,
      preparation,
      revision: texts.revision + 1,
      preparation_revision: texts.preparation_revision + 1,
      adopted: isOwn ? null : { form: last, preparation: lastPreparation },
    });
    saveLink(records, isOwn ? withoutAsked(link, asked) : link);
  }
  const state = linkState(link, sidecar);
  const preview = kind === 'preview' ? preparation.sku_copy_preview : undefined;
  return { ...state, ...(preview && { preview }), ...stats };
}

function decide(
  operation: 'save_and_adopt' | 'discard',
  link: StoredLink,
  texts: StoredTexts,
  { records }: Sidecar,
): void {
  const { adopted, ...current } = texts;
  if (!adopted) return;
  const { form, preparation } = operation === 'discard' ? adopted : current;
  saveTexts(records, link, {
    ...{ form, preparation, adopted: null },
    revision: texts.revision + 1,
    preparation_revision: texts.preparation_revision + 1,
  });
  const isSettled = operation === 'save_and_adopt';
  const { sku } = link;
  const settled = { ...sku, status: { status: 'completed', error: '' } as const, failures: [], left: [] };
  saveLink(records, isSettled && !sku.asked ? { ...link, sku: settled } : link);
}

/** Words for the seller to choose from. */
async function propose(
  request: SkuCopyOrder['request'],
  { form, preparation }: StoredTexts,
  sidecar: Sidecar,
): Promise<SkuCopyCandidates> {
  const order = orderOf(request, form, preparation);
  const candidates = wordsAround(order);
  return modelAnswer({ candidates, length_budget: order.context.length_budget }, sidecar);
}

function orderOf(
  request: SkuCopyOrder['request'],
  form: StoredTexts['form'],
  { name = '', facts = [], direction = '', sku_copy }: LinkPreparation,
): Pick<SkuCopyOrder, 'context' | 'request'> {
  const sku_originals = values(form).map(row => sku_copy?.originals[row.id] ?? row);
  const length_budget = budget(form, sku_originals, request.dimension);
  return { request, context: { name, facts, direction, sku_originals, length_budget } };
}

/** Finds words for the next text of a link, and asks the host to put them in. Without any, the text stays as it is. */
export function askForWords(link: StoredLink, sidecar: Sidecar): StoredLink {
  const { records } = sidecar;
  const [dimension] = link.sku.left;
  if (!dimension) return { ...link, sku: { ...link.sku, status: statusAfter(link.sku.failures) } };
  const texts = readTexts(records, link);
  const candidate = wordsFor(link, texts, dimension);
  if (!candidate) return askForWords(withoutAsked(link, { dimension }), sidecar);
  const id = randomUUID().replaceAll('-', '');
  const request_id = `${AUTO.candidate}${randomUUID()}`;
  const preparation: LinkPreparation = {
    ...texts.preparation,
    sku_copy_candidates: { ...texts.preparation.sku_copy_candidates, [dimension]: [candidate] },
    candidate_receipts: {
      ...texts.preparation.candidate_receipts,
      [dimension]: { status: 'ready', request_id },
    },
  };
  saveTexts(records, link, { ...texts, preparation });
  const asked: SkuAsked = {
    request_id: AUTO.request + id,
    auto_id: AUTO.apply + id,
    token: randomUUID(),
    dimension,
    heard_at: 0,
  };
  return sendWords(
    { ...link, sku: { ...link.sku, status: { status: 'generating', error: '' }, asked } },
    sidecar,
  );
}

/** Also once more, when the host hasn't answered. It takes each proposal only once. */
export function sendWords(link: StoredLink, sidecar: Sidecar): StoredLink {
  const { asked } = link.sku;
  if (!asked) return link;
  const { plan_id, link_id } = link;
  const { preparation } = readTexts(sidecar.records, link);
  const { request_id, auto_id, token, dimension } = asked;
  const payload: SkuApplyRequest = {
    mode: 'auto_apply',
    ...{ request_id, auto_id, plan_id, link_id, dimension },
    candidate_request_id: preparation.candidate_receipts?.[dimension]?.request_id ?? '',
    candidate: preparation.sku_copy_candidates?.[dimension]?.[0] ?? { prefix: '', suffix: '' },
    source_digest: findRound(sidecar.records, link).source.source_digest,
  };
  sidecar.emit({ type: 'multi_link.sku_preview_request', token, payload });
  return { ...link, sku: { ...link.sku, asked: { ...asked, heard_at: Date.now() } } };
}

/** Each link gets other words. The second text, mostly a size, gets only words that the product's facts have. */
function wordsFor(
  { display_index }: StoredLink,
  { form, preparation }: StoredTexts,
  dimension: SkuDimension,
): SkuCopyCandidate | undefined {
  try {
    const order = orderOf({ dimension, position: 'prefix', candidate_count: 20 }, form, preparation);
    const words = wordsAround(order, dimension === 'value2');
    return words[(display_index - 1) % words.length];
  } catch {
    // The texts leave no room.
    return undefined;
  }
}

export function takeSkuResult(
  { token, request_id, result }: { token: string; request_id: string; result: SkuRequestResult },
  sidecar: Sidecar,
): null {
  const { records } = sidecar;
  const id = requiredText({ request_id }, 'request_id');
  const link = readRounds(records)
    .filter(({ working }) => working)
    .flatMap(({ plan_id, link_ids }) =>
      link_ids.flatMap(link_id => readLink(records, plan_id, link_id) ?? []),
    )
    .find(({ sku }) => sku.asked?.request_id === id && sku.asked.token === token);
  // With the texts, the request has ended already.
  if (!link?.sku.asked) return null;
  const { sku } = link;
  const error = result.state === 'failed' ? result.error : '规格文字没有改成';
  const failures = [...sku.failures, { dimension: link.sku.asked.dimension, error }];
  saveLink(records, withoutAsked({ ...link, sku: { ...sku, failures } }, link.sku.asked));
  return null;
}

function withoutAsked(link: StoredLink, { dimension }: Pick<SkuAsked, 'dimension'>): StoredLink {
  const { sku } = link;
  return { ...link, sku: { ...sku, asked: null, left: sku.left.filter(other => other !== dimension) } };
}

function statusAfter(failures: StoredLink['sku']['failures']): StoredLink['sku']['status'] {
  const [failure] = failures;
  return failure ? { status: 'failed', error: failure.error } : { status: 'completed', error: '' };
}
