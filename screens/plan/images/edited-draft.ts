import type { ImageDraft } from '../../../contract/image-plans.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../open-product/index.ts';

/** Where the page shows how a change of the planned images has ended. */
export const SUITE_PLACE = 'images.suite';

/** What the seller can change in planned images. A save sends all of it. */
export type DraftEdits = Partial<
  Pick<
    ImageDraft,
    | 'images'
    | 'deleted_images'
    | 'material_selection'
    | 'style_references'
    | 'style_primary_edits'
    | 'reference_mode'
  >
>;

/** The images that the seller works on, with what isn't saved yet. Those that were handed over can't be changed. */
export function editedDraft({ job, unsaved }: Pick<ProductState, 'job' | 'unsaved'>): ImageDraft | undefined {
  const draft = job?.preparation.operation_plan?.image_draft;
  return draft && { ...draft, ...unsaved.image_draft };
}

/** Changes planned images on the page. They are saved with the next step, or when the seller wants it. */
export function editDraft(product: OpenProduct, edits: DraftEdits): void {
  product.keepInput({ image_draft: { ...product.state().unsaved.image_draft, ...edits } });
}

/** What a step on the planned images sends along, so that it is made with what the seller sees. */
export function draftContent(state: Pick<ProductState, 'job' | 'unsaved'>): {
  patch?: ImageDraft;
  draft_revision?: number;
} {
  const draft = editedDraft(state);
  return draft ? { patch: draft, draft_revision: draft.revision } : {};
}

/** Saves what the seller has changed in the planned images. Returns whether that has worked. */
export async function saveDraft(product: OpenProduct): Promise<boolean> {
  const state = product.state();
  if (!state.unsaved.image_draft) return true;
  const content = { operation: 'save', ...draftContent(state) } as const;
  const options = { place: SUITE_PLACE, saves: ['image_draft' as const] };
  return (await product.act('sop.preparation_image_workbench', content, options)) !== undefined;
}

export function isHandedOver({ preparation }: PlannedJob): boolean {
  return preparation.operation_plan?.image_draft?.state === 'promoted';
}
