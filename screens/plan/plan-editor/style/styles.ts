import {
  DEFAULT_VISUAL,
  FORBIDDEN,
  type StoreStyleBinding,
  type StoreStyleProfile,
  type StoreStyleVisual,
} from '../../../../contract/images/store-styles.ts';
import { type DraftForm, targetStores } from '../../../../contract/listings/drafts.ts';
import { same } from '../../../kit/merge-changes.ts';

export const BACKGROUNDS: Record<StoreStyleVisual['background'], string> = {
  '#ffffff': '白色',
  '#f5f5f5': '浅灰',
};

const FORBIDDEN_NAMES: Record<string, string> = {
  new_product: '新增商品',
  extra_sku: '多余的SKU',
  gift: '赠品',
  unsupported_logo: '没有依据的标志',
  unsupported_text: '没有依据的文字',
};
export const FORBIDDEN_TEXT = FORBIDDEN.map(item => FORBIDDEN_NAMES[item]).join('、');

/** A store of the listing with its style. */
export interface StoreStyle {
  store: string;
  /** The newest revision. */
  saved?: StoreStyleProfile;
  /** What it says, or how images look without any. */
  known: StoreStyleVisual;
  /** As the seller has it on screen. */
  visual: StoreStyleVisual;
  /** The seller has changed it since. */
  isEdited: boolean;
}

/** The stores in the order in which their styles are kept with the images. */
export function planStoreIds(form: DraftForm): string[] {
  return [...new Set(targetStores(form).filter(Boolean))].sort();
}

export function storeStyles(
  stores: string[],
  profiles: StoreStyleProfile[],
  edited: Readonly<Record<string, StoreStyleVisual>> = {},
): StoreStyle[] {
  return stores.map(store => {
    const saved = latestOf(profiles, store);
    const known = saved?.visual ?? DEFAULT_VISUAL;
    const visual = edited[store] ?? known;
    return { store, saved, known, visual, isEdited: !same(visual, known) };
  });
}

/** One picture is made for all stores, so they must agree. */
export function stylesAgree(styles: StoreStyle[]): boolean {
  return new Set(styles.flatMap(({ saved }) => saved?.visual_digest ?? [])).size < 2;
}

/** How a plan follows the styles of its stores: not at all, as they are now, or as they were before. */
export type BindingState = 'none' | 'current' | 'outdated';

export function bindingState(styles: StoreStyle[], bound: StoreStyleBinding[]): BindingState {
  if (bound.length === 0) return 'none';
  const digests = new Set(bound.map(({ digest }) => digest));
  const isCurrent = styles.every(({ saved }) => saved && digests.has(saved.digest));
  return isCurrent && bound.length === styles.length ? 'current' : 'outdated';
}

/** Whether the host takes these measures. */
export function fitsRange({
  subject_ratio: { min, max },
  safe_margin_ratio: margin,
}: StoreStyleVisual): boolean {
  return min >= 0.25 && min <= 0.85 && min <= max && max <= 0.95 && margin >= 0.03 && margin <= 0.1;
}

export function styleText({ background, subject_ratio, safe_margin_ratio }: StoreStyleVisual): string {
  const { min, max } = subject_ratio;
  const size = `商品占 ${percent(min)}% ~ ${percent(max)}%`;
  return `${BACKGROUNDS[background]}背景 · ${size} · 留白 ${percent(safe_margin_ratio)}%`;
}

export function percent(share: number): number {
  return Math.round(share * 10_000) / 100;
}

function latestOf(profiles: StoreStyleProfile[], store: string): StoreStyleProfile | undefined {
  return profiles
    .filter(({ store_id }) => store_id === store)
    .reduce<StoreStyleProfile | undefined>(
      (latest, profile) => (latest && latest.revision > profile.revision ? latest : profile),
      undefined,
    );
}
