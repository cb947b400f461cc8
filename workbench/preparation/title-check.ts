import { TITLE_LENGTH } from '../../contract/limits.ts';
import type { TitleVerdict } from '../../contract/listings/drafts.ts';
import { refuse } from '../../platform/refusal.ts';
import type { ProductDraft } from './record.ts';
import type { Services } from './work.ts';

/** Fails when stores wouldn't take a title. */
export async function checkTitle(
  services: Services,
  draft: ProductDraft,
  title: string,
): Promise<TitleVerdict> {
  const verdict = await judgeTitle(services, draft, title);
  if (!verdict.valid) throw refuse(`标题不符合平台规则：${verdict.reasons.join('；')}`);
  return verdict;
}

/** Whether stores take a title, and why not. */
export function judgeTitle(
  { invoke }: Services,
  { id, revision }: ProductDraft,
  title: string,
): Promise<TitleVerdict> {
  return invoke('builder.sop_title_validate', { id, revision, title });
}

/** A title as listings have it. Fails when it is too short or too long. */
export function finalTitle(value: unknown): string {
  const title = typeof value === 'string' ? value.trim() : '';
  const length = [...title].length;
  if (length !== TITLE_LENGTH) throw refuse(`标题要正好 ${TITLE_LENGTH} 个字，现在有 ${length} 个`);
  return title;
}
