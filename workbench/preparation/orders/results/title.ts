import { TITLE_LENGTH } from '../../../../contract/limits.ts';
import type { DraftForm } from '../../../../contract/listings/drafts.ts';
import { refuse } from '../../../../platform/refusal.ts';
import type { Work } from '../../work.ts';

/** The draft's form with the title of a receipt. */
export function withTitle({ draft, body }: Work): DraftForm {
  const title = finalTitle(body.title);
  if (body.facts_confirmed !== true) throw refuse('标题只能使用已确认的商品事实，请核对后再提交');
  return { ...draft.form, title };
}

/** A title as listings have it. Fails when it is too short or too long. */
export function finalTitle(value: unknown): string {
  const title = typeof value === 'string' ? value.trim() : '';
  const length = [...title].length;
  if (length !== TITLE_LENGTH) throw refuse(`标题要正好 ${TITLE_LENGTH} 个字，现在有 ${length} 个`);
  return title;
}
