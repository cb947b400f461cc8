import { randomUUID } from 'node:crypto';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { REVISION_CONFLICT } from '../../contract/recognized-messages.ts';
import type { SkuPreviewRequest } from '../../contract/rounds/frozen-source.ts';
import {
  COLUMN_TOUCHED,
  type LinkPreparation,
  type SkuApplyRequest,
  type SkuRequestResult,
} from '../../contract/rounds/sku-texts.ts';
import { budget, DIMENSIONS, report, statesFact, values } from '../../contract/skus/sop-sku-limits.ts';
import type { SkuCopyCandidate, SkuCopyOrder, SkuDimension } from '../../contract/skus/texts.ts';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import type { Records } from '../database.ts';
import { wordsAround } from '../drafts/words-around-sku-texts.ts';
import type { Sidecar } from '../sidecar.ts';
import { hasPassed } from './image-retries.ts';
import { isOpen } from './link-summary.ts';
import { readCapture } from './prepared-product.ts';
import {
  begin,
  findRound,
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

/** The host needs a moment for texts. After this, it may have lost the request. */
const ANSWER_LIMIT_MS = 2 * 60_000;

/** Before sizes, quantities and models, such as "XL", "3条装" and "iPhone 15", words say nothing, or something else. */
const WITHOUT_WORDS = /^[\da-z.]|[号码寸]$|^[一二两三四五六七八九十单双半]|^均码|^默认/i;
/** What the whole product is made of, or like. What it does reads badly: "煮茶白色". */
const OF_WHOLE = /^(?:材[质料]|面料)$|特点|卖点|优点/;

/** Goes on with the words for a link's two texts, one after the other: both change the same revisions. */
export function advanceTexts(link: StoredLink, sidecar: Sidecar): StoredLink {
  const { status, asked } = link.sku;
  if (asked) return hasPassed(ANSWER_LIMIT_MS, asked.heard_at) ? sendWords(link, sidecar) : link;
  return link.begun.includes('sku') && isOpen(status) ? askForWords(link, sidecar) : link;
}

/** Looks for words once more: for the texts that have failed, else for all. */
export function retryTexts(link: StoredLink, records: Records): StoredLink {
  const { sku } = link;
  if (sku.asked) return link;
  const failed = sku.failures.map(({ dimension }) => dimension);
  const left = failed.length > 0 ? failed : dimensionsOf(readTexts(records, link).form);
  const status = { status: 'waiting', error: '' } as const;
  return { ...begin(link, ['sku']), sku: { ...sku, status, left, failures: [] } };
}

/** Which of the two SKU texts can get words: those that every SKU has. */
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
  const judging = readCapture(records, link) !== undefined;
  const candidate = wordsFor(link, texts, dimension, judging);
  if (!candidate) return askForWords(withoutAsked(link, { dimension }), sidecar);
  const receipt = { status: 'ready', request_id: `sku-shared.${randomUUID()}` } as const;
  const { candidate_receipts, sku_copy_candidates } = texts.preparation;
  const preparation: LinkPreparation = {
    ...texts.preparation,
    sku_copy_candidates: { ...sku_copy_candidates, [dimension]: [candidate] },
    candidate_receipts: { ...candidate_receipts, [dimension]: receipt },
  };
  saveTexts(records, link, { ...texts, preparation });
  const status = { status: 'generating', error: '' } as const;
  return sendWords({ ...link, sku: { ...sku, status, asked: newRequest(dimension, judging) } }, sidecar);
}

function newRequest(dimension: SkuDimension, judging: boolean): SkuAsked {
  const request_id = `sku-auto-${randomUUID().replaceAll('-', '')}`;
  return { request_id, token: randomUUID(), dimension, judging, heard_at: 0 };
}

/** Sends proposed words to the host, once more when it hasn't answered. It takes each proposal only once. */
export function sendWords(link: StoredLink, sidecar: Sidecar): StoredLink {
  const { records } = sidecar;
  const { asked } = link.sku;
  if (!asked) return link;
  const { plan_id, link_id } = link;
  const { request_id, token, dimension, judging } = asked;
  // Only when it is safely stored: otherwise the host finds no such proposal.
  setImmediate(() => {
    if (readLink(records, plan_id, link_id)?.sku.asked?.request_id !== request_id) return;
    const { preparation } = readTexts(records, link);
    const candidate = proposed(preparation, dimension);
    const source = judging && readCapture(records, link)?.sku;
    if (source) {
      const operations = [{ dimension, conditions: '', ...candidate }];
      const payload: SkuPreviewRequest = { request_id, source, operations };
      sidecar.emit({ type: 'multi_link.sku_preview_request', token, payload });
      return;
    }
    const payload: SkuApplyRequest = {
      mode: 'auto_apply',
      request_id,
      plan_id,
      link_id,
      dimension,
      auto_id: request_id.replace('sku-auto-', 'sku-auto.'),
      candidate_request_id: preparation.candidate_receipts?.[dimension]?.request_id ?? '',
      candidate,
      source_digest: findRound(records, link).source.source_digest,
    };
    sidecar.emit({ type: 'multi_link.sku_preview_request', token, payload });
  });
  return { ...link, sku: { ...link.sku, asked: { ...asked, heard_at: Date.now() } } };
}

function proposed({ sku_copy_candidates }: LinkPreparation, dimension: SkuDimension): SkuCopyCandidate {
  return sku_copy_candidates?.[dimension]?.[0] ?? { prefix: '', suffix: '' };
}

/** Each link gets other words. */
function wordsFor(
  { display_index }: StoredLink,
  { form, preparation }: StoredTexts,
  dimension: SkuDimension,
  judging: boolean,
): SkuCopyCandidate | undefined {
  // Nothing can be said of "补差价", and with a hidden character in a text, the host refuses every change.
  if (!report(form).can_apply) return undefined;
  if (values(form).some(row => WITHOUT_WORDS.test(row[dimension]))) return undefined;
  try {
    const facts = preparation.facts?.filter(({ field }) => OF_WHOLE.test(field));
    const request = { dimension, position: 'prefix', candidate_count: 20 } as const;
    const order = orderOf(request, form, { ...preparation, facts });
    // The second text only gets words that say something. A single character, such as "新", says too much.
    const words = wordsAround(order, dimension === 'value2').filter(
      ({ prefix }) => [...prefix].length > 1 && !(judging && statesFact(prefix)),
    );
    return words[(display_index - 1) % words.length];
  } catch {
    // The texts leave no room.
    return undefined;
  }
}

export function takeSkuResult(
  { token, request_id, result }: { token: string; request_id: string; result: SkuRequestResult },
  sidecar: Sidecar,
): void {
  const { records } = sidecar;
  const id = requiredText({ request_id }, 'request_id');
  const links = readRounds(records).flatMap(round => (round.working ? linksOf(records, round) : []));
  const link = links.find(({ sku }) => sku.asked?.request_id === id && sku.asked.token === token);
  // With the texts, the request has ended already.
  if (!link?.sku.asked) return;
  const { sku } = link;
  const error = result.state === 'failed' ? result.error : '规格文字没有改成';
  // The seller has changed the link meanwhile, or switched it off, or this process was started anew: it is tried again with
  // what there is then.
  if (!link.active || error === REVISION_CONFLICT || leavesDoubt(error)) {
    saveLink(records, { ...link, sku: { ...sku, asked: null } });
    return;
  }
  const { dimension, judging } = link.sku.asked;
  if (judging && result.state === 'completed') {
    const asked = newRequest(dimension, false);
    saveLink(records, sendWords({ ...link, sku: { ...sku, asked } }, sidecar));
    return;
  }
  const failures = error === COLUMN_TOUCHED ? sku.failures : [...sku.failures, { dimension, error }];
  saveLink(records, withoutAsked({ ...link, sku: { ...sku, failures } }, { dimension }));
}

export function withoutAsked(link: StoredLink, { dimension }: Pick<SkuAsked, 'dimension'>): StoredLink {
  const { sku } = link;
  return { ...link, sku: { ...sku, asked: null, left: sku.left.filter(other => other !== dimension) } };
}

function statusAfter(failures: StoredLink['sku']['failures']): StoredLink['sku']['status'] {
  const [failure] = failures;
  return failure ? { status: 'failed', error: failure.error } : { status: 'completed', error: '' };
}

/** Asks for words around one of the two texts. The other one is given as it is now, so that no word is said twice. */
export function orderOf(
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
