/*
 * Takes one text over into a listing: a chosen proposal, the seller's own words, or what was
 * recommended last. The steps differ in how they find the value and its source, then all go
 * through the same function. That function checks the text first, saves the draft next, and only
 * then notes the adoption, marks the change and persists. The skill decides which shape the value
 * has and whether the draft has a place for it.
 */
import type { Payload } from '../../../../contract/commands/index.ts';
import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import type {
  CopyCandidate,
  CopySkill,
  CopySkillEntry,
  CopyValues,
} from '../../../../contract/products/listing-texts.ts';
import { values } from '../../../../contract/skus/sop-sku-limits.ts';
import { currentPlan } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { copyValue } from '../../../plan/sop-product-plan/index.ts';
import { type Copy, noteAdopted, refuseForbiddenWords, usableCopy } from '../../adopted-texts.ts';
import { markChanged, saveForm } from '../../changes.ts';
import { viewProduct } from '../../product-view.ts';
import type { ProductDraft } from '../../record.ts';
import { putSkuTexts } from '../../skus/change-sku-texts.ts';
import { checkTitle } from '../../title-check.ts';
import type { Services, Step, Work } from '../../work.ts';
import { skillOf } from './text-request.ts';

/** The seller takes one of the proposed texts. A title can be changed on the way. The other proposals stay. */
export const adoptCandidate: Step<ProductView> = async (work, services) => {
  const { job, body } = work;
  const { copy_skills } = job.preparation;
  const skill = skillOf(body);
  if (body.value !== undefined && skill !== 'title') throw refuse('采用候选时只能修改标题，其他文案请先保存');
  const entry = copy_skills?.[skill];
  if (!entry?.candidate) throw refuse('还没有候选文案，请先生成');
  const chosen = choose(entry.candidate, body);
  // Only the value and the source of the candidate change. Its options stay, so the seller can
  // come back and take another by its index.
  const candidate = { ...entry.candidate, ...chosen };
  // This changes the record in memory, before the text is checked. When a check in adopt refuses
  // the text, persist isn't reached.
  job.preparation.copy_skills = { ...copy_skills, [skill]: { ...entry, candidate } satisfies CopySkillEntry };
  return adopt(work, services, { skill, ...chosen });
};

/** The seller has written the text. */
export const adoptOwnText: Step<ProductView> = (work, services) =>
  adopt(work, services, { skill: skillOf(work.body), value: work.body.value, source: 'manual' });

/** The seller goes back to what was proposed last. Without a proposal, the text that the listing has is adopted. */
export const adoptRecommended: Step<ProductView> = async (work, services) => {
  const { job, body } = work;
  const skill = skillOf(body);
  const { recommended } = job.preparation.copy_skills?.[skill] ?? {};
  // A recommendation wins as soon as there is one, even if its value is empty, which is then
  // refused. The present text counts only when there is none.
  const value = recommended ? recommended.value : presentCopy(work)[skill];
  if (!value || value.length === 0) throw refuse('没有可以恢复的文案，请先生成');
  return adopt(work, services, { skill, value, source: 'restore' });
};

function choose({ value, options = [value], source }: CopyCandidate, body: Payload) {
  const { option_index, value: typed } = body;
  // A missing or broken index means the first option. Of three options, index 2 passes, while 3
  // and -1 are refused. A candidate without a list of options offers its value as index 0.
  const index = Number.isInteger(option_index) ? Number(option_index) : 0;
  if (!(index in options)) throw refuse('候选索引无效');
  const option = options[index];
  if (typed !== undefined) {
    const title = copyValue(typed, 'title');
    // The typed title is compared as copyValue returns it. If it equals the option, the seller has
    // changed nothing, and the source is that of a choice, not manual.
    if (title !== option) return { value: title, source: 'manual' };
  }
  return { value: option, source: option_index === undefined ? source || 'candidate' : 'selected' };
}

function presentCopy({ job, draft }: Work): { [Skill in CopySkill]: CopyValues[Skill] | undefined } {
  const { title, description } = draft.form;
  const { selling_points, audiences, sku_copy } = currentPlan(job);
  // A plan without SKU texts falls back to the rows of the draft, each with an empty list of fact
  // ids.
  const skuTexts = values(draft.form).map(row => ({ ...row, fact_ids: [] }));
  return { title, description, selling_points, audiences, sku_copy: sku_copy ?? skuTexts };
}

/** Takes a text over: into the draft, the record, and the plan that is under review. */
async function adopt(
  work: Work,
  services: Services,
  { skill, value, source }: { skill: CopySkill; value: unknown; source: string },
): Promise<ProductView> {
  const { job, draft, persist } = work;
  const { preparation } = job;
  const copy: Copy = { skill, value: usableCopy(preparation, skill, value), source };
  refuseForbiddenWords(preparation, [copy], '文案命中明确广告法禁止项：');
  // The title check comes before the save, so a title that it refuses doesn't get into the draft.
  // Other texts have no title rule to note.
  const title_rule = skill === 'title' ? await checkTitle(services, draft, copy.value as string) : undefined;
  // From here on the saved draft counts. The one in work was read before this text went in.
  const saved = await saveInDraft(work, services, copy);
  noteAdopted(preparation, [copy], title_rule);
  markChanged(job, saved);
  await persist();
  return viewProduct(services, job, saved);
}

/** Selling points and audiences have no place in a draft. */
async function saveInDraft(work: Work, services: Services, { skill, value }: Copy): Promise<ProductDraft> {
  const { draft } = work;
  if (skill === 'sku_copy') return putSkuTexts(work, services, value as CopyValues['sku_copy']);
  if (skill !== 'title' && skill !== 'description') return draft;
  // Title and description have the same names in the form as their skills, so the skill serves as
  // the key.
  return saveForm(services, work, { ...draft.form, [skill]: value });
}
