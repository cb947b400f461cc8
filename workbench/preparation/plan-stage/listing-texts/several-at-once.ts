/*
 * Takes texts from one request into the product's preparation, as one step that is stored once.
 * Values are made usable first, then forbidden words, SKU texts and the title are checked;
 * noteAdopted and markChanged alter the record after that, and persist stores it. A refusal from
 * one of these checks therefore comes before the texts are noted. The answer is the product view
 * with a list of what was updated and what was skipped.
 */
import { isRecord } from '../../../../contract/payload.ts';
import {
  COPY_SKILLS,
  type CopySkill,
  type CopyValues,
  isSellersOwn,
} from '../../../../contract/products/listing-texts.ts';
import { trimmed } from '../../../../contract/readiness/draft-parts.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { SYSTEM_SOURCE } from '../../../plan/sop-product-plan/index.ts';
import { type Copy, noteAdopted, refuseForbiddenWords, usableCopy } from '../../adopted-texts.ts';
import { markChanged } from '../../changes.ts';
import { viewProduct } from '../../product-view.ts';
import type { Preparation } from '../../record.ts';
import { checkTitle } from '../../title-check.ts';
import type { ActionStep, Services, Work } from '../../work.ts';
import { fitTexts } from '../sku-texts.ts';

/**
 * Takes several texts over at once, or none of them. "adopt" takes proposals, "save" what the seller has written. The draft
 * gets them when the plan is adopted.
 */
export const copyBulk: ActionStep<'plan_copy_bulk'> = async (work, services) => {
  const { job, draft, body, persist } = work;
  const { preparation } = job;
  const operation = trimmed(body.operation);
  if (operation !== 'adopt' && operation !== 'save') throw refuse('批量文案操作无效', 400);
  const { values, plan_revision } = body;
  if (!isRecord(values)) throw refuse('批量文案值必须为对象', 400);
  if (plan_revision !== undefined && plan_revision !== preparation.operation_plan?.revision)
    throw refuse('经营方案已变化，请重新读取');
  // The order comes from COPY_SKILLS, not from the request, and keys it doesn't list are ignored.
  // A key that is present counts even when its value is empty.
  const named = COPY_SKILLS.filter(skill => Object.hasOwn(values, skill));
  if (named.length === 0) throw refuse('没有提供可保存的正式文案', 400);

  // Adopting leaves the seller's own texts alone, while saving replaces them. If title and
  // description are adopted and the title is the seller's own, copies holds the description and
  // skipped names the title.
  const kept =
    operation === 'adopt'
      ? named.filter(skill => isSellersOwn(preparation.copy_skills?.[skill]?.adopted))
      : [];
  const copies = named
    .filter(skill => !kept.includes(skill))
    .map((skill): Copy => {
      if (skill === 'description' && typeof values[skill] !== 'string')
        throw refuse('商品描述最终文案必须为文字');
      const source = operation === 'save' ? 'manual' : proposedBy(preparation, skill);
      return { skill, value: usableCopy(preparation, skill, values[skill]), source };
    });
  const skipped = kept.map(skill => ({ skill, reason: '你已选定这段文案，没有替换' }));
  const bulk = { operation, updated: copies.map(({ skill }) => skill), skipped };
  // With every named text kept there is nothing to store, so the product is returned without a new
  // change mark.
  if (copies.length === 0) return { ...(await viewProduct(services, job, draft)), bulk };

  refuseForbiddenWords(preparation, copies, '批量文案命中明确禁止词：');
  const textOf = <Skill extends CopySkill>(wanted: Skill) =>
    copies.find(({ skill }) => skill === wanted)?.value as CopyValues[Skill] | undefined;
  const [title, skuTexts] = [textOf('title'), textOf('sku_copy')];
  if (skuTexts) checkSkuTexts(work, services, skuTexts);
  const title_rule = title === undefined ? undefined : await checkTitle(services, draft, title);
  noteAdopted(preparation, copies, title_rule);
  if (operation === 'adopt')
    for (const { skill } of copies) {
      // An adopted proposal is used up. Skipped texts keep their candidate, because the loop runs
      // over copies. proposedBy has to read the candidate's source before this.
      const entry = preparation.copy_skills?.[skill];
      if (entry) entry.candidate = null;
    }
  markChanged(job, draft);
  await persist();
  return { ...(await viewProduct(services, job, draft)), bulk };
};

function proposedBy({ copy_skills }: Preparation, skill: CopySkill): string {
  return copy_skills?.[skill]?.candidate?.source || SYSTEM_SOURCE;
}

/** Fails when the draft couldn't take the texts later. */
function checkSkuTexts(work: Work, services: Services, rows: CopyValues['sku_copy']): void {
  if (!fitTexts(work, services, rows).fit) throw refuse('有规格文字过长或含有不允许的内容，请修改后再保存');
}
