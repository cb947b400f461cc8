/*
 * Maps the builder commands to the functions that answer them, and answers the basic ones here:
 * listing, reading, creating, saving and matching images to SKUs. Each handler gets the request
 * and the sidecar, from which it takes the records. Reading looks a draft up by id alone, whereas
 * saving also needs the revision that the caller worked on. The publication is looked up when
 * drafts are read and added to the answer.
 */
import { matchRows } from '../../contract/images/sku-images-by-name.ts';
import type { Draft, DraftForm, DraftSummary, SkuImageMatch } from '../../contract/listings/drafts.ts';
import { unusableField } from '../../contract/listings/usable-form.ts';
import { isRecord, refuseField, requiredText } from '../../contract/payload.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { publicationOfProduct, publications } from '../tasks/published-in-stores.ts';
import { fillAttributes } from './attribute-fill.ts';
import { categoryRuleCommands } from './category-rules.ts';
import { checkDraft } from './check-report.ts';
import { copyDraft, copyTask } from './copied-drafts.ts';
import { observeStore } from './demanded-certificates.ts';
import { commitCommands } from './draft-becomes-product.ts';
import { emptyForm } from './empty-form.ts';
import { linkCommands } from './fill-from-link.ts';
import { imageCommands } from './images.ts';
import { folderCommands } from './import-folder.ts';
import { proposeCategory } from './likeliest-categories.ts';
import { proposePlan } from './plan-proposals.ts';
import { addDraft, findDraft, findRevision, listedDrafts, removeDraft, reviseDraft } from './records.ts';
import { previewTidying } from './tidying.ts';
import { orderTitles, suggestTitles, validateTitle } from './titles.ts';
import { proposeVideo } from './video.ts';
import { suggestSkuCopy } from './words-around-sku-texts.ts';

/**
 * The spread groups come last, so a command in one of them would replace an entry above that has
 * the same name.
 */
export const draftsCommands = {
  'builder.list': listDrafts,
  'builder.get': getDraft,
  'builder.create': createDraft,
  'builder.delete': (request, { records }) => removeDraft(records, requiredText(request, 'id')),
  'builder.save': saveForm,
  'builder.check': checkDraft,
  'builder.copy_task': copyTask,
  'builder.titles': suggestTitles,
  'builder.sop_titles': orderTitles,
  'builder.sop_title_validate': validateTitle,
  'builder.sop_sku_copy': suggestSkuCopy,
  'builder.sop_plan': proposePlan,
  'builder.product_classification': proposeCategory,
  'builder.sop_attribute_fill': fillAttributes,
  'builder.sop_store_options': observeStore,
  'builder.ai_video': proposeVideo,
  'builder.organize': previewTidying,
  'builder.match_images': matchSkuImages,
  ...categoryRuleCommands,
  ...imageCommands,
  ...folderCommands,
  ...linkCommands,
  ...commitCommands,
} satisfies Answers;

/** Newest first. */
function listDrafts(_: object, { records }: Sidecar): DraftSummary[] {
  // Fetched once for the whole list, then looked up by product id for each draft.
  const known = publications(records);
  // The reversal relies on listedDrafts returning the oldest draft first. Images and the source
  // goods id are dropped, and product_id is used up for the lookup, so none of the three is part
  // of a summary.
  return listedDrafts(records)
    .map(({ product_id = '', source_goods_id: _, images: __, ...summary }) => ({
      ...summary,
      publication: known.get(product_id),
    }))
    .toReversed();
}

function getDraft(request: { id: string }, { records }: Sidecar): Draft {
  const draft = findDraft(records, requiredText(request, 'id'));
  // Only a draft in the state 'ready' gets a publication; in any other state it is returned as
  // stored.
  if (draft.state !== 'ready') return draft;
  return { ...draft, publication: publicationOfProduct(records, draft.steps?.product?.id ?? '') };
}

function createDraft({ copy_id }: { copy_id?: string }, sidecar: Sidecar): Draft | Promise<Draft> {
  const { records } = sidecar;
  // A copy starts from the stored draft with that id, while a new draft starts with an empty form
  // and no assets. Callers must await the result, since copying may return a promise.
  if (copy_id) return copyDraft(findDraft(records, copy_id), sidecar);
  return addDraft(records, records.nextId('b'), { form: emptyForm(), assets: [] });
}

function saveForm(request: { id: string; revision: number; form: DraftForm }, { records }: Sidecar): Draft {
  const { revision, form } = request;
  const draft = findRevision(records, requiredText(request, 'id'), revision);
  // The form comes from outside, so its type proves nothing at run time. Anything that isn't a
  // record is reported as the field 'form' before unusableField looks inside.
  const unusable = isRecord(form) ? unusableField(form) : 'form';
  if (unusable) refuseField(unusable);
  return reviseDraft(records, draft, { form });
}

/**
 * Saves nothing. The revision goes along with the rows to tell which state of the draft they were
 * worked out from.
 */
export function matchSkuImages(request: { id: string }, { records }: Sidecar): SkuImageMatch {
  const draft = findDraft(records, requiredText(request, 'id'));
  return { id: draft.id, revision: draft.revision, rows: matchRows(draft) };
}
