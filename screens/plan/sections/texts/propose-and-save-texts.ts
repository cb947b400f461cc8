import type { CopySkill, CopyValues } from '../../../../contract/products/listing-texts.ts';
import { same } from '../../../kit/merge-changes.ts';
import { SAVE_LIMIT } from '../../../kit/time-limit.ts';
import type { ActionContent, ActionOptions, OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { type ListingText, listingText, TEXT_NAMES } from './listing-text.ts';

/** Where an action on several texts shows how it ended. */
export const COPY_PLACE = 'copy';

/** Where an action on one text shows how it ended. */
export function placeOf(skill: CopySkill): string {
  return `${COPY_PLACE}.${skill}`;
}

/** A model always writes this many titles at once. */
const TITLES = 3;

/** Texts that don't come are only missing: the listing keeps its own, and those that come late are shown all the same. */
const PROPOSAL_LIMIT = {
  limitMs: 600_000,
  unanswered: '没有等到新的文案，现有文案都保留着。可以再生成一次。',
};

type SkillAction = ActionContent<'sop.preparation_plan_copy_skill'>;

/** Gets texts to choose from. What the listing says stays until the seller adopts one. */
export function propose(product: OpenProduct, { skill, proposals }: ListingText) {
  const isRepeat = proposals.options.length >= (skill === 'title' ? TITLES : 1);
  const content = isRepeat
    ? ({ operation: 'rerun', option_index: proposals.next } as const)
    : ({ operation: 'generate' } as const);
  // The program puts a description together from the facts. All other texts are written by a model.
  const work = skill === 'description' ? undefined : `正在写${TEXT_NAMES[skill]}`;
  return send(product, { skill, ...content }, { work, limit: PROPOSAL_LIMIT });
}

/** A text that was being typed for the same place gives way to the chosen one. */
export function adoptProposal(product: OpenProduct, skill: CopySkill, option_index: number) {
  return send(product, { skill, operation: 'adopt', option_index }, { saves: [skill], limit: SAVE_LIMIT });
}

export function saveText(product: OpenProduct, skill: CopySkill, value: CopyValues[CopySkill]) {
  const isStored = (job: PlannedJob) => isText(job, skill, value);
  return send(
    product,
    { skill, operation: 'manual', value },
    { saves: [skill], isStored, limit: SAVE_LIMIT },
  );
}

/** Goes back to the text that was proposed last. */
export function restoreProposed(product: OpenProduct, skill: CopySkill) {
  return send(product, { skill, operation: 'restore' }, { saves: [skill], limit: SAVE_LIMIT });
}

/** Adopts or saves several texts at once, or none of them. */
export function settleTexts(product: OpenProduct, operation: 'adopt' | 'save', values: Partial<CopyValues>) {
  const saves = Object.keys(values) as CopySkill[];
  const isStored = (job: PlannedJob) => saves.every(skill => isText(job, skill, values[skill] ?? ''));
  return product.act(
    'sop.preparation_plan_copy_bulk',
    { operation, values },
    { place: COPY_PLACE, saves, isStored, limit: SAVE_LIMIT },
  );
}

/** Whether the listing says this. The host keeps a text without the blanks around it, and more about each point. */
function isText(job: PlannedJob, skill: CopySkill, value: CopyValues[CopySkill]): boolean {
  const { value: stored } = listingText(skill, job);
  if (typeof value === 'string') return value.trim() === stored;
  const entries = value.map((entry, index) => ({ ...(stored[index] as object), ...entry }));
  return same(entries, stored);
}

function send(product: OpenProduct, content: SkillAction, options: Omit<ActionOptions, 'place'>) {
  // What stood in the way of several texts may be settled with this one.
  product.tell(COPY_PLACE, null);
  return product.act('sop.preparation_plan_copy_skill', content, {
    ...options,
    place: placeOf(content.skill),
  });
}
