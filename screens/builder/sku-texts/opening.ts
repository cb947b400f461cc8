/*
 * Works out what the editor starts with, from defaults, the rules that were applied, and the state
 * that was saved. Saved state counts only if the page gives `onDraftChange`. Whatever is known,
 * the result has one rule draft for each dimension, so that other code can look a rule up by its
 * dimension.
 */
import { DIMENSIONS } from '../../../contract/skus/sop-sku-limits.ts';
import type {
  ProposedWords,
  SkuCopyEditorState,
  SkuCopyRule,
  SkuCopyRuleDraft,
  SkuDimension,
} from '../../../contract/skus/texts.ts';
import type { Surroundings } from './editing.ts';
import type { SkuCopyJob } from './product.ts';
import { ALL, SAVED, TICKED } from './words.ts';

/** Kinds of words that a model can look for. */
export const APPROACHES = ['简洁直白', '突出卖点', '促销', '功能效果', '适用场景'] as const;
/**
 * This is '突出卖点'. It is taken by place, so a new order of the list changes the default.
 */
const USUAL_APPROACH = APPROACHES[1];

/** What the editor shows when it opens: what was entered before, or else the words that the SKUs have. */
export function openingState(page: Surroundings): SkuCopyEditorState {
  // Later entries win in the object below: plain defaults, then applied rules, then saved state.
  // Without saved state, the spreads add nothing. An empty saved list of candidates gives way to
  // the proposals of the job.
  const { job, selected, defaultPosition, onDraftChange } = page;
  const saved = onDraftChange && job.preparation.sku_copy_editor_state;
  return {
    position: defaultPosition,
    approach: USUAL_APPROACH,
    requirement: '',
    searchText: '',
    replacementText: '',
    replacementScope: 'all',
    ...appliedRules(page),
    ...saved,
    ...(saved?.rules && { rules: bothRules(saved.rules, selected) }),
    candidates: saved?.candidates?.length ? saved.candidates : proposalsOf(job),
    selected: [...selected],
  };
}

/** The words that the SKUs have now. */
export function appliedRules({
  job: { preparation },
  selected,
  defaultDimensions,
  onDraftChange,
}: Surroundings): Pick<SkuCopyEditorState, 'rules' | 'enabled'> {
  const applied = preparation.sku_copy?.rules ?? [];
  // An empty saved list is truthy and stays empty, so a seller who enabled nothing finds nothing
  // enabled. The defaults step in only for undefined or false, which is the result when no rule
  // was applied.
  const used = onDraftChange
    ? preparation.sku_copy_editor_state?.enabled
    : applied.length > 0 && applied.map(({ dimension }) => dimension);
  return { rules: bothRules(applied, selected), enabled: used || [...defaultDimensions] };
}

function bothRules(
  known: readonly (SkuCopyRule | SkuCopyRuleDraft)[],
  selected: readonly string[],
): SkuCopyRuleDraft[] {
  // A rule for the ticked SKUs is tied to the ticks of now. If nothing is ticked, it becomes a
  // rule for all SKUs.
  const ticked = selected.length > 0 ? TICKED : ALL;
  return DIMENSIONS.map(dimension => {
    const rule = known.find(rule => rule.dimension === dimension);
    if (!rule) return { dimension, prefix: '', suffix: '', conditions: '', sku_id: ticked };
    return rule.sku_id === TICKED ? { ...rule, sku_id: ticked } : editableRule(rule);
  });
}

/** A rule that was sent, as the seller can change it. */
export function editableRule(rule: SkuCopyRule): SkuCopyRuleDraft {
  // A rule with `sku_ids` ['a', 'b'] gets SAVED and keeps its list, one with `sku_id` 'a' keeps
  // that id, and one with neither gets ALL.
  return { ...rule, sku_id: rule.sku_ids?.length ? SAVED : (rule.sku_id ?? ALL) };
}

/**
 * Flattens the lists by dimension into one: two entries under value1 and one under value2 give
 * three, each with its dimension.
 */
export function proposalsOf({ preparation }: SkuCopyJob): ProposedWords[] {
  const proposed = Object.entries(preparation.sku_copy_candidates ?? {});
  return proposed.flatMap(([dimension, words]) =>
    words.map(one => ({ ...one, dimension: dimension as SkuDimension })),
  );
}
