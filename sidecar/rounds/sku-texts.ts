import { randomUUID } from 'node:crypto';
import type { Payload } from '../../contract/commands/index.ts';
import type { DraftForm } from '../../contract/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { REVISION_CONFLICT } from '../../contract/phrases.ts';
import type { OfLink, RoundAnswer, SharedSkuCommit } from '../../contract/rounds/actions.ts';
import {
  COLUMN_TOUCHED,
  type LinkPreparation,
  type LinkState,
  type ReplacedLinkState,
  type SharedSkuWork,
  type SkuApplyRequest,
  type SkuRequestResult,
} from '../../contract/rounds/sku-texts.ts';
import type {
  SkuCopyCandidate,
  SkuCopyCandidates,
  SkuCopyOrder,
  SkuDimension,
} from '../../contract/sku-copy.ts';
import { budget, DIMENSIONS, report, values } from '../../contract/sop-sku-limits.ts';
import { messageOf } from '../../platform/failure.ts';
import type { Records } from '../database.ts';
import { wordsAround } from '../drafts/sku-copy.ts';
import { modelAnswer } from '../model-answers.ts';
import { refuse, revisionConflict } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { hasPassed } from './image-requests.ts';
import {
  findLink,
  findRound,
  isOpen,
  linksOf,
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
/** The host needs a moment for texts. After this, it may have lost the request. */
const ANSWER_LIMIT_MS = 2 * 60_000;

/** Sizes and quantities, such as "XL", "3条装" and "大号". Words before them say nothing, or something else. */
const MEASURE = /^[\d.]|^[SMLX]+码?$|[号码寸]$|^[一二两三四五六七八九十单双半]|^均码|^默认/i;
/** Words that speak of these themselves. */
const OF_SIZE_OR_PACK = /[大小中长短高低宽窄厚薄多单双两三四五六七八九十\d]|[装套包盒袋箱件只条个组]$/;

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
      const dimension = DIMENSIONS.find(dimension => dimension === Object(change).dimension);
      const touched = dimension && { [dimension]: true };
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
  const { _trusted_shared_result: result } = content;
  const { kind, form, stats } = result;
  const { _sku_bridge_token: token, _sku_bridge_request_id: request_id } = content;
  const { asked } = link.sku;
  const isOwn = asked !== null && asked.token === token && asked.request_id === request_id;
  if (token !== undefined && !isOwn) throw refuse('规格文案请求已结束', 'outdated');
  // What a person has begun meanwhile, the host can't know.
  const { draft_change, sku_copy_editor_state } = texts.preparation;
  const isTouched = texts.adopted || (asked && draft_change?.[asked.dimension]);
  if (isOwn && isTouched) throw refuse(COLUMN_TOUCHED, 'touched');
  if (form && !report(form).can_apply) throw refuse('最终规格超出用户暂定30字', 'too_long');
  const preparation = { ...result.preparation, draft_change, sku_copy_editor_state };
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
  const order = checked(() => orderOf(request, form, preparation));
  const candidates = wordsAround(order);
  return modelAnswer({ candidates, length_budget: order.context.length_budget }, sidecar);
}

/** Its rules say in their errors what the seller has to do. */
function checked<Result>(measure: () => Result): Result {
  try {
    return measure();
  } catch (error) {
    throw refuse(messageOf(error), 'invalid_texts');
  }
}

/** The other text is the present one: a word that stands there already isn't said twice. */
function orderOf(
  request: SkuCopyOrder['request'],
  form: StoredTexts['form'],
  { name = '', facts = [], direction = '', sku_copy }: LinkPreparation,
): Pick<SkuCopyOrder, 'context' | 'request'> {
  const { dimension } = request;
  const sku_originals = values(form).map(row => {
    const original = sku_copy?.originals[row.id];
    return original ? { ...row, [dimension]: original[dimension] } : row;
  });
  const length_budget = budget(form, sku_originals, request.dimension);
  return { request, context: { name, facts, direction, sku_originals, length_budget } };
}

/** Goes on with the words for a link's texts. Both change the same revisions, so one text comes after the other. */
export function advanceTexts(link: StoredLink, sidecar: Sidecar): StoredLink {
  const { status, asked } = link.sku;
  if (asked) return hasPassed(ANSWER_LIMIT_MS, asked.heard_at) ? sendWords(link, sidecar) : link;
  return link.begun.includes('sku') && isOpen(status) ? askForWords(link, sidecar) : link;
}

/** Looks for words once more: for the texts that have failed, else for all. */
export function retryTexts(link: StoredLink, records: Records): StoredLink {
  const { sku, begun } = link;
  if (sku.asked) return link;
  const failed = sku.failures.map(({ dimension }) => dimension);
  const left = failed.length > 0 ? failed : dimensionsOf(readTexts(records, link).form);
  const status = { status: 'waiting', error: '' } as const;
  const all = [...new Set([...begun, 'sku' as const])];
  return { ...link, begun: all, sku: { status, left, failures: [], asked: null } };
}

/** The texts of the SKUs that can get words: the second one only when every SKU has it. */
export function dimensionsOf(form: DraftForm): SkuDimension[] {
  const rows = values(form);
  return DIMENSIONS.filter(dimension => rows.length > 0 && rows.every(row => row[dimension]));
}

/** Finds words for the next text, and asks the host to put them in. Without any, the text stays as it is. */
function askForWords(link: StoredLink, sidecar: Sidecar): StoredLink {
  const { records } = sidecar;
  const { sku } = link;
  const [dimension] = sku.left;
  if (!dimension) return { ...link, sku: { ...sku, status: statusAfter(sku.failures) } };
  const texts = readTexts(records, link);
  const candidate = wordsFor(link, texts, dimension);
  if (!candidate) return askForWords(withoutAsked(link, { dimension }), sidecar);
  const id = randomUUID().replaceAll('-', '');
  const receipt = { status: 'ready', request_id: `${AUTO.candidate}${randomUUID()}` } as const;
  const { candidate_receipts, sku_copy_candidates } = texts.preparation;
  const preparation: LinkPreparation = {
    ...texts.preparation,
    sku_copy_candidates: { ...sku_copy_candidates, [dimension]: [candidate] },
    candidate_receipts: { ...candidate_receipts, [dimension]: receipt },
  };
  saveTexts(records, link, { ...texts, preparation });
  const request = { request_id: AUTO.request + id, auto_id: AUTO.apply + id, token: randomUUID() };
  const asked: SkuAsked = { ...request, dimension, heard_at: 0 };
  const status = { status: 'generating', error: '' } as const;
  return sendWords({ ...link, sku: { ...sku, status, asked } }, sidecar);
}

/** Also once more, when the host hasn't answered. It takes each proposal only once. */
export function sendWords(link: StoredLink, sidecar: Sidecar): StoredLink {
  const { records } = sidecar;
  const { asked } = link.sku;
  if (!asked) return link;
  const { plan_id, link_id } = link;
  const { request_id, auto_id, token, dimension } = asked;
  // Only when it is safely stored: otherwise the host finds no such proposal.
  setImmediate(() => {
    if (readLink(records, plan_id, link_id)?.sku.asked?.request_id !== request_id) return;
    const { preparation } = readTexts(records, link);
    const payload: SkuApplyRequest = {
      mode: 'auto_apply',
      ...{ request_id, auto_id, plan_id, link_id, dimension },
      candidate_request_id: preparation.candidate_receipts?.[dimension]?.request_id ?? '',
      candidate: preparation.sku_copy_candidates?.[dimension]?.[0] ?? { prefix: '', suffix: '' },
      source_digest: findRound(records, link).source.source_digest,
    };
    sidecar.emit({ type: 'multi_link.sku_preview_request', token, payload });
  });
  return { ...link, sku: { ...link.sku, asked: { ...asked, heard_at: Date.now() } } };
}

/** Each link gets other words. */
function wordsFor(
  { display_index }: StoredLink,
  { form, preparation }: StoredTexts,
  dimension: SkuDimension,
): SkuCopyCandidate | undefined {
  const texts = values(form).map(row => row[dimension]);
  const isSecond = dimension === 'value2';
  if (isSecond && texts.some(text => MEASURE.test(text))) return undefined;
  try {
    const order = orderOf({ dimension, position: 'prefix', candidate_count: 20 }, form, preparation);
    const words = wordsAround(order, isSecond).filter(({ prefix }) => isClear(prefix, texts));
    return words[(display_index - 1) % words.length];
  } catch {
    // The texts leave no room.
    return undefined;
  }
}

/** Whether a text says the same as before with this word in front: "双" makes two of "3条装", and "316" another size of "500ml". */
function isClear(word: string, texts: string[]): boolean {
  const isJoined = /[\da-z.]$/i.test(word) && texts.some(text => /^[\da-z.]/i.test(text));
  return [...word].length > 1 && !isJoined && !OF_SIZE_OR_PACK.test(word);
}

export function takeSkuResult(
  { token, request_id, result }: { token: string; request_id: string; result: SkuRequestResult },
  { records }: Sidecar,
): void {
  const id = requiredText({ request_id }, 'request_id');
  const links = readRounds(records).flatMap(round => (round.working ? linksOf(records, round) : []));
  const link = links.find(({ sku }) => sku.asked?.request_id === id && sku.asked.token === token);
  // With the texts, the request has ended already.
  if (!link?.sku.asked) return;
  const { sku } = link;
  const error = result.state === 'failed' ? result.error : '规格文字没有改成';
  // The seller has changed the link meanwhile, or switched it off: it is tried again with what there is then.
  if (!link.active || error === REVISION_CONFLICT) {
    saveLink(records, { ...link, sku: { ...sku, asked: null } });
    return;
  }
  const { dimension } = link.sku.asked;
  const failures = error === COLUMN_TOUCHED ? sku.failures : [...sku.failures, { dimension, error }];
  saveLink(records, withoutAsked({ ...link, sku: { ...sku, failures } }, { dimension }));
}

function withoutAsked(link: StoredLink, { dimension }: Pick<SkuAsked, 'dimension'>): StoredLink {
  const { sku } = link;
  return { ...link, sku: { ...sku, asked: null, left: sku.left.filter(other => other !== dimension) } };
}

function statusAfter(failures: StoredLink['sku']['failures']): StoredLink['sku']['status'] {
  const [failure] = failures;
  return failure ? { status: 'failed', error: failure.error } : { status: 'completed', error: '' };
}
