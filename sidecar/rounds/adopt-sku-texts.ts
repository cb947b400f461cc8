/*
 * Keeps the SKU texts of a link under one revision number and answers with the state of the link.
 * Apart from a plain read, work on the texts must carry the current revision; then it stores the
 * host's result, marks what a person has edited, settles texts that wait, or proposes words
 * without storing them. Texts from outside the link's pending request keep the earlier ones in
 * `adopted` until they are adopted or discarded. The preview of a local program's words is stored
 * beside them and leaves the revision alone.
 */
import type { OfLink, RoundAnswer, RoundContent, SharedSkuCommit } from '../../contract/rounds/actions.ts';
import type { SkuRulesPreview } from '../../contract/rounds/frozen-source.ts';
import {
  COLUMN_TOUCHED,
  type LinkPreparation,
  type LinkState,
  type ReplacedLinkState,
  type SharedSkuWork,
  type ShownRevisions,
} from '../../contract/rounds/sku-texts.ts';
import { DIMENSIONS, report } from '../../contract/skus/sop-sku-limits.ts';
import type { SkuCopyCandidates, SkuCopyOrder } from '../../contract/skus/texts.ts';
import { messageOf } from '../../platform/failure.ts';
import type { Records } from '../database.ts';
import { wordsAround } from '../drafts/words-around-sku-texts.ts';
import { modelAnswer } from '../model-answers.ts';
import { refuse, revisionConflict } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { readCapture } from './prepared-product.ts';
import {
  findLink,
  findRound,
  readTexts,
  type StoredLink,
  type StoredTexts,
  saveLink,
  saveTexts,
} from './records.ts';
import { stateOf } from './shown-round.ts';
import { orderOf, withoutAsked } from './sku-words.ts';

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
  const { revision, preparation_revision } = content as ShownRevisions;
  // One counter is shown under both names, so both must equal it. After a save from 3 to 4, a
  // sender that still shows 3 is refused.
  if (revision !== texts.revision || preparation_revision !== texts.revision) throw revisionConflict();
  switch (content.operation) {
    case 'shared_commit':
      return commit(content, link, texts, sidecar);
    case 'sku_copy_candidates':
      return propose(content.request, texts, sidecar);
    case 'draft_changed': {
      const { change, editor_state } = content;
      // `Object` lets a missing change pass. A dimension that isn't in the list marks nothing, but
      // the editor state is still stored.
      const dimension = DIMENSIONS.find(dimension => dimension === Object(change).dimension);
      const touched = dimension && { [dimension]: true };
      const preparation: LinkPreparation = {
        ...texts.preparation,
        sku_copy_editor_state: editor_state,
        draft_change: { ...texts.preparation.draft_change, ...touched },
      };
      // The revision stays, so the editor can send its next change with the same number. A commit
      // therefore can't notice the edit by the revision and has to look at `draft_change`.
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

/**
 * Reads the texts and the round anew, so callers may pass the link as it was before their saves:
 * only its ids are used.
 */
function linkState({ plan_id, link_id }: StoredLink, { records }: Sidecar): LinkState {
  const round = findRound(records, { plan_id });
  const { form, preparation, revision } = readTexts(records, { plan_id, link_id });
  return {
    job: {
      id: `${plan_id}:${link_id}`,
      revision,
      preparation_revision: revision,
      form,
      preparation: { ...preparation, revision },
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
  // Token and request id must both fit the request that the link still waits for. A commit without
  // a token passes and is treated as a person's.
  if (token !== undefined && !isOwn) throw refuse('规格文案请求已结束', 'outdated');
  // What a person has begun meanwhile, the host can't know.
  const { draft_change, sku_copy_editor_state } = texts.preparation;
  // An answer to the link's own request must not overwrite texts that wait for adoption, nor the
  // dimension it was asked for once that is marked as edited.
  const isTouched = texts.adopted || (asked && draft_change?.[asked.dimension]);
  if (isOwn && isTouched) throw refuse(COLUMN_TOUCHED, 'touched');
  if (form && !report(form).can_apply) throw refuse('最终规格超出用户暂定30字', 'too_long');
  const preparation = { ...result.preparation, draft_change, sku_copy_editor_state };
  // Without a form only the preparation changes. The revision stays, so what the sender shows
  // remains valid.
  if (!form) saveTexts(records, link, { ...texts, preparation });
  else {
    const { revision, adopted, ...before } = texts;
    // Keeps the last adopted texts, not merely the previous ones. With A at revision 3, a person's
    // B makes 4 and C makes 5, both with A in `adopted`; a discard then brings A back as revision
    // 6.
    const last = isOwn ? null : (adopted ?? before);
    saveTexts(records, link, { form, preparation, revision: revision + 1, adopted: last });
    saveLink(records, isOwn ? withoutAsked(link, asked) : withStaged(link, true));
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
  // With nothing waiting, a repeated adopt or discard changes nothing and doesn't raise the
  // revision.
  if (!adopted) return;
  const { form, preparation } = operation === 'discard' ? adopted : current;
  saveTexts(records, link, {
    form,
    adopted: null,
    // The editor begins afresh, with the words that the texts have now.
    preparation: { ...preparation, sku_copy_editor_state: undefined },
    revision: texts.revision + 1,
  });
  const isSettled = operation === 'save_and_adopt';
  const { sku } = withStaged(link, false);
  const settled = { ...sku, status: { status: 'completed', error: '' } as const, failures: [], left: [] };
  // While a request is still pending, adopting only clears `staged`: the status can't be completed
  // before that request ends.
  saveLink(records, { ...link, sku: isSettled && !sku.asked ? settled : sku });
}

function withStaged(link: StoredLink, staged: boolean): StoredLink {
  return { ...link, sku: { ...link.sku, staged } };
}

/** Words for the seller to choose from. */
async function propose(
  request: SkuCopyOrder['request'],
  { form, preparation }: StoredTexts,
  sidecar: Sidecar,
): Promise<SkuCopyCandidates> {
  // A failure in here rejects the promise, since the function is async; nothing has been stored by
  // then.
  const order = checked(() => orderOf(request, form, preparation));
  const candidates = wordsAround(order);
  return modelAnswer({ candidates, length_budget: order.context.length_budget }, sidecar);
}

/** What the host has made of a local program's own words. It changes no text. */
export function keepPreview(content: RoundContent<'v2_sku'>, records: Records): void {
  const { _trusted_electron_sku_preview: rules_preview } = content;
  const link = findLink(records, content);
  if (!rules_preview) throw refuse('只有用准备好的商品生成的链接可以这样预览', 'not_prepared');
  // Spreads the stored texts to keep their revision, so an editor that is open doesn't become
  // outdated.
  saveTexts(records, link, { ...readTexts(records, link), rules_preview });
}

/** Undefined when the product's facts or texts have changed since. */
export function readPreview(content: OfLink, records: Records): SkuRulesPreview | undefined {
  const { rules_preview } = readTexts(records, findLink(records, content));
  const source = readCapture(records, content)?.sku.snapshot_digest;
  // The digest kept with the preview is compared with that of the present capture. Without a
  // preview the result is undefined either way.
  return rules_preview?.provenance.source_digest === source ? rules_preview : undefined;
}

/** The rules for the length of texts say in their errors what the seller has to do. */
function checked<Result>(measure: () => Result): Result {
  try {
    return measure();
  } catch (error) {
    // Whatever is thrown becomes a refusal with the same message, so `measure` should do nothing
    // but apply those rules.
    throw refuse(messageOf(error), 'invalid_texts');
  }
}
