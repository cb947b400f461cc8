import type { AssetCategory, Draft, DraftForm, DraftSummary } from '../../contract/listings/drafts.ts';
import { usableForm } from '../../contract/listings/usable-form.ts';
import { DRAFT_GONE, DRAFT_LOCKED } from '../../contract/recognized-messages.ts';
import { DRAFT_MARK } from '../../contract/skus/codes.ts';
import type { Kind, Records } from '../database.ts';
import { refuse, revisionConflict } from '../refusal.ts';

/** What lists show of a draft, and what it is found by. */
interface ListedDraft extends DraftSummary {
  code: string;
  product_id: string | undefined;
  source_goods_id: string | undefined;
  /** How many there are. */
  images: Partial<Record<AssetCategory, number>>;
}

const DRAFTS: Kind<Draft, ListedDraft> = {
  name: 'drafts',
  listed(draft) {
    const { id, code, state, steps, form, source_goods_id, assets } = usable(draft);
    const { title, publish_date } = form;
    const product_id = steps?.product?.id;
    const images: ListedDraft['images'] = {};
    for (const { category } of assets) images[category] = (images[category] ?? 0) + 1;
    return { id, title: title || code, state, code, product_id, source_goods_id, publish_date, images };
  },
};

/** The forms of listings that were handed over before the seller deleted them. */
const DELETED_FORMS: Kind<DraftForm> = { name: 'deleted_forms' };

/** Oldest first. */
export function listedDrafts(records: Records): readonly ListedDraft[] {
  return records.readAll(DRAFTS);
}

export function readDraft(records: Records, id: string): Draft | undefined {
  const draft = records.read(DRAFTS, id);
  return draft && usable(draft);
}

export function findDraft(records: Records, id: string): Draft {
  const draft = readDraft(records, id);
  if (!draft) throw refuse(DRAFT_GONE, 'not_found');
  return draft;
}

/** The listing that a product was made from. Undefined when the seller has deleted it. */
export function readProductDraft(records: Records, product_id: string): Draft | undefined {
  const listed = listedDrafts(records).find(draft => draft.product_id === product_id);
  return listed && readDraft(records, listed.id);
}

/** Earlier versions stored forms without checking their fields. */
function usable(draft: Draft): Draft {
  return { ...draft, form: usableForm(draft.form) };
}

/** Refuses a draft that can't be changed any more. */
export function findEditable(records: Records, id: string): Draft {
  const draft = findDraft(records, id);
  if (draft.state !== 'editing') throw refuse(DRAFT_LOCKED, 'locked');
  return draft;
}

/** Also refuses when the draft has changed since the revision that the sender knows. */
export function findRevision(records: Records, id: string, revision: number): Draft {
  const draft = findEditable(records, id);
  if (revision !== draft.revision) throw revisionConflict();
  return draft;
}

/** What a draft begins with. A copy also knows which product its content came from. */
type FirstContent = Pick<
  Draft,
  'form' | 'assets' | 'source_goods_id' | 'source_category' | 'source_attributes'
>;

export function addDraft(records: Records, id: string, content: FirstContent): Draft {
  return saveDraft(records, {
    id,
    code: DRAFT_MARK + records.nextId('SP-'),
    revision: 1,
    state: 'editing',
    phase: 'editing',
    last_check: null,
    steps: {},
    task_record: null,
    source_goods_id: '',
    source_category: null,
    source_attributes: [],
    dimension_notices: [],
    copy_notices: [],
    copy_title_pending: false,
    folder_batches: [],
    ...content,
  });
}

export function saveDraft(records: Records, draft: Draft): Draft {
  records.write(DRAFTS, draft.id, draft);
  return draft;
}

/** Saves changed content as the draft's next revision. */
export function reviseDraft(
  records: Records,
  draft: Draft,
  content: Partial<Pick<Draft, 'form' | 'assets' | 'folder_batches'>>,
): Draft {
  return saveDraft(records, { ...draft, ...content, revision: draft.revision + 1 });
}

/** The stores may have its product. So its SKUs and their prices stay known. */
export function removeDraft(records: Records, id: string): void {
  const { state, form } = findDraft(records, id);
  records.change(() => {
    if (state !== 'editing') records.write(DELETED_FORMS, id, form);
    records.remove(DRAFTS, id);
  });
}

/** What was handed over of a listing, also when the seller has deleted it since. */
export function readListedForm(records: Records, id: string): DraftForm | undefined {
  return readDraft(records, id)?.form ?? records.read(DELETED_FORMS, id);
}
