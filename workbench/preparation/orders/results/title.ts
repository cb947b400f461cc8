import type { DraftForm } from '../../../../contract/listings/drafts.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { finalTitle } from '../../title-check.ts';
import type { Work } from '../../work.ts';

/** The draft's form with the title of a receipt. */
export function withTitle({ draft, body }: Work): DraftForm {
  const title = finalTitle(body.title);
  if (body.facts_confirmed !== true) throw refuse('标题只能使用已确认的商品事实，请核对后再提交');
  return { ...draft.form, title };
}
