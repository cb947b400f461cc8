import type { TitleVerdict } from './drafts.ts';
import type { Audience, SellingPoint } from './image-suite.ts';
import type { SkuValues } from './sku-copy.ts';

/** The texts that were proposed for a listing, and those that the seller has adopted. */
export interface CopySkills {
  title?: { adopted: AdoptedText | null; candidate: unknown };
  description?: { adopted: AdoptedText | null; candidate: unknown };
  sku_copy?: { adopted: AdoptedSkuCopy | null; candidate: unknown };
  selling_points?: { adopted: Adopted<'selling_points', SellingPoint[]> | null; candidate: unknown };
  audiences?: { adopted: Adopted<'audiences', Audience[]> | null; candidate: unknown };
  [skill: string]: unknown;
}

interface Adopted<Skill extends string, Value> {
  id: string;
  skill: Skill;
  value: Value;
  /** Who has written it. */
  source: string;
  status: 'adopted';
  created_at: string;
}

export interface AdoptedText extends Adopted<'title' | 'description', string> {
  /** Only of a title: whether stores take it. */
  title_rule?: TitleVerdict;
}

export interface AdoptedSkuCopy extends Adopted<'sku_copy', AdoptedSkuText[]> {
  /** The next three are set when the seller has changed the texts for display only. */
  manual_display?: boolean;
  /** Of the draft's own texts. */
  raw_digest?: string;
  /** Of the texts that are shown. */
  display_digest?: string;
}

export interface AdoptedSkuText extends SkuValues {
  /** The facts that support the texts. */
  fact_ids: string[];
}
