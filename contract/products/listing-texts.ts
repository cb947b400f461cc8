import type { Audience, SellingPoint } from '../images/planned-image.ts';
import type { TitleVerdict } from '../listings/drafts.ts';
import type { FactConflictWarning } from '../skus/texts.ts';
import type { RuleHit } from './forbidden-words.ts';
import type { PlannedSkuText } from './plan.ts';
import type { BlockingItem } from './plan-readiness.ts';

/** The texts of a listing, in the order in which they are shown. */
export const COPY_SKILLS = ['title', 'selling_points', 'sku_copy', 'description', 'audiences'] as const;
export type CopySkill = (typeof COPY_SKILLS)[number];

/** What each of them consists of. */
export interface CopyValues {
  title: string;
  selling_points: SellingPoint[];
  sku_copy: PlannedSkuText[];
  description: string;
  audiences: Audience[];
}

/** The texts that were proposed for a listing, and those that the seller has adopted. */
export interface CopySkills {
  title?: CopySkillEntry<AdoptedText, string>;
  description?: CopySkillEntry<AdoptedText, string>;
  sku_copy?: CopySkillEntry<AdoptedCopy<'sku_copy'>, PlannedSkuText[]>;
  selling_points?: CopySkillEntry<AdoptedCopy<'selling_points'>, SellingPoint[]>;
  audiences?: CopySkillEntry<AdoptedCopy<'audiences'>, Audience[]>;
}

export interface CopySkillEntry<Row = unknown, Value = unknown> {
  adopted?: Row | null;
  candidate?: CopyCandidate<Value> | null;
  /** What a model has proposed last. The seller can go back to it. */
  recommended?: { value: Value };
  /** The text has to be written anew. */
  invalidated?: boolean;
}

/** A text that the seller can adopt. */
export interface CopyCandidate<Value = unknown> {
  id: string;
  skill: CopySkill;
  value: Value;
  /** The texts to choose from. The first one is `value` until the seller has chosen another. */
  options?: Value[];
  source: string;
  status: 'candidate';
  created_at: string;
  facts_digest?: string;
  /** Only of titles: how often each place in the list was written anew. */
  reruns?: Record<string, number>;
}

export interface AdoptedCopy<Skill extends CopySkill> {
  /** The same for every text of the skill, so that images that refer to it follow its changes. */
  id: string;
  skill: Skill;
  value: CopyValues[Skill];
  /** Who has written it. */
  source: string;
  status: 'adopted';
  created_at: string;
  /** Of the facts that the program itself has written the text from. When they change, the text is outdated. */
  facts_digest?: string;
}

export interface AdoptedText extends AdoptedCopy<'title' | 'description'> {
  /** Only of a title: whether stores take it. */
  title_rule?: TitleVerdict;
}

/** A text as it is taken over. */
export function adoptedCopy<Skill extends CopySkill>(
  skill: Skill,
  value: CopyValues[Skill],
  source: string,
): AdoptedCopy<Skill> {
  return {
    id: `copy-${skill}`,
    skill,
    value,
    source,
    status: 'adopted',
    created_at: new Date().toISOString(),
  };
}

/** Whether the seller has decided on a text. No proposal replaces it with another one. */
export function isSellersOwn(adopted?: { source: string } | null): boolean {
  return adopted?.source === 'manual' || adopted?.source === 'explicit';
}

/** Which texts of a listing are complete, and what is wrong with the others. */
export interface CopyInfo {
  version: 1;
  /** Audiences are only there when some were proposed. */
  skills: Partial<Record<CopySkill, CopySkillInfo>>;
  audiences: Audience[];
  audiences_status: string;
  completed: boolean;
  blocking_items: BlockingItem[];
  warnings: CopyWarning[];
  /** The words that nobody may use, in the adopted texts. */
  prohibited_term_hits: RuleHit[];
  rule_warnings: RuleHit[];
  fact_conflict_warnings: CopyConflict[];
}

export interface CopySkillInfo {
  status: 'completed' | 'needs_attention';
  completed: boolean;
  candidate: CopyCandidate | null;
  adopted: object | null;
  source: string;
  reason: string;
}

export type CopyWarning =
  | CopyConflict
  | (RuleHit & { code: 'copy_rule_warning'; section: 'copy'; reason: string })
  | { code: 'selling_points_below_recommendation'; reason: string };

/** An adopted SKU text says the opposite of its source. */
export interface CopyConflict extends FactConflictWarning {
  code: 'fact_conflict_warnings';
  section: 'copy';
  field: 'sku_copy';
  reason: string;
}
