import type { DraftForm } from '../../../contract/listings/drafts.ts';
import type { ProductData } from '../../../contract/products/preparation.ts';
import { changedParts, same, withParts } from '../../kit/merge-changes.ts';
import type { PlannedJob } from './state.ts';

/** What the seller can edit: the form of the draft, and what the product's record says. */
export interface Content extends Omit<ProductData, 'removed_skus'> {
  form: DraftForm;
}

/** The editable fields of a product's record. */
const FIELDS = [
  'name',
  'source',
  'direction',
  'direction_fields',
  'workflow',
  'facts',
  'options',
  'pricing',
  'qualification',
] as const satisfies (keyof Content)[];

export function contentOf({ form, preparation }: Pick<PlannedJob, 'form' | 'preparation'>): Content {
  const data = FIELDS.filter(field => preparation[field] !== undefined).map(field => [
    field,
    preparation[field],
  ]);
  return { form, ...Object.fromEntries(data) };
}

/** The fields that differ, as a save sends them. Null when there are none. */
export function changesOf(edited: Content, stored: Content): { data: ProductData; form?: DraftForm } | null {
  const data = FIELDS.filter(field => !same(edited[field], stored[field]));
  const form = same(edited.form, stored.form) ? undefined : edited.form;
  if (data.length === 0 && !form) return null;
  return { data: Object.fromEntries(data.map(field => [field, edited[field]])), ...(form && { form }) };
}

/** Whether nobody has changed what the seller decides on. */
export function saysTheSame(one: PlannedJob, other: PlannedJob): boolean {
  const [decided, known] = [one, other].map(job => {
    const { attachments, copy_skills, operation_plan: plan } = job.preparation;
    return {
      content: contentOf(job),
      attachments,
      copy_skills,
      revision: plan?.revision,
      state: plan?.state,
    };
  });
  return same(decided, known);
}

/** Newer content with the edits that were made to the earlier one. Null when it has them all. */
export function withEdits(newer: Content, edited: Content | null, earlier: Content): Content | null {
  if (!edited) return null;
  const next = withParts(
    newer as never,
    changedParts(edited as never, earlier as never),
  ) as unknown as Content;
  return changesOf(next, newer) ? next : null;
}
