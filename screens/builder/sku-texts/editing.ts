import type { ResultOf } from '../../../contract/commands/index.ts';
import { originalValues } from '../../../contract/skus/original-texts.ts';
import { DIMENSIONS } from '../../../contract/skus/sop-sku-limits.ts';
import type {
  ProposedWords,
  SkuCopyCandidate,
  SkuCopyDraftChange,
  SkuCopyEdit,
  SkuCopyEditorState,
  SkuCopyOrder,
  SkuCopyPreview,
  SkuCopyRule,
  SkuCopyRuleDraft,
  SkuDimension,
  WordsPosition,
} from '../../../contract/skus/texts.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { type Followed, followedState } from '../../kit/followed-state.ts';
import { same } from '../../kit/merge-changes.ts';
import { settleTyping } from '../../kit/unsaved-texts.ts';
import { appliedRules, editableRule, openingState, proposalsOf } from './opening.ts';
import type { RunSkuCopy, SkuCopyJob } from './product.ts';
import {
  ALL,
  atPosition,
  POSITION_NAMES,
  sentRule,
  TICKED,
  type WordedProduct,
  wordedSkus,
} from './words.ts';

/** What the page around the editor gives to it. */
export interface Surroundings extends Pick<WordedProduct, 'form' | 'selected'> {
  job: SkuCopyJob;
  action: RunSkuCopy;
  /** Gets every change, and keeps it. What it has kept comes back in the job. */
  onDraftChange?(change: SkuCopyDraftChange): void;
  defaultDimensions: readonly SkuDimension[];
  defaultPosition: WordsPosition;
  /** How many proposals there are for each of the two texts. */
  candidateCount: number;
  /** New texts wait until the seller adopts them beside the editor. */
  explicitAdoption: boolean;
}

export type Work = 'preview' | 'apply' | 'generate' | 'replace' | 'import';

export interface EditingState extends SkuCopyEditorState {
  /** The request that runs, and since when, in milliseconds since the epoch. */
  running: { work: Work; label: string; since: number } | null;
  /** The new texts, until the seller has decided. */
  preview: SkuCopyPreview | null;
  /** How the last request has ended. */
  outcome: (Outcome & { work: Work }) | null;
}

interface Outcome {
  kind: 'success' | 'info' | 'warning' | 'error';
  text: string;
  /** What the seller has to check. */
  notes?: string[];
}

/** What the seller has entered in the editor of the SKU texts, and what is done with it. Nothing here throws. */
export interface SkuCopyEditing extends Followed<EditingState> {
  /** Takes over what the page has now. */
  follow(now: Surroundings): void;
  /** Changes what the seller has entered. */
  edit(change: SkuCopyEdit, entered: Partial<SkuCopyEditorState>): void;
  editRule(dimension: SkuDimension, change: SkuCopyEdit, rule: Partial<SkuCopyRuleDraft>): void;
  /** A proposal is known by its place in the list: it may have been edited since it was drawn. */
  editProposal(place: number, words: { prefix: string } | { suffix: string }): void;
  previewRules(): Promise<void>;
  previewProposal(place: number): Promise<void>;
  previewOriginals(): Promise<void>;
  closePreview(): void;
  /** Puts the texts of the preview into the product. */
  apply(): Promise<void>;
  /** Asks a model for words. */
  generate(): Promise<void>;
  /** Waits no longer for the model. Its words appear when they come after all. */
  leaveGeneration(): void;
  replace(): Promise<void>;
  importClaims(): Promise<void>;
}

/** How a request has ended: with new texts to decide on, or with something to tell. */
interface Ended {
  preview?: SkuCopyPreview;
  outcome?: Outcome;
}

const NOTHING_PROPOSED: Outcome = { kind: 'warning', text: '没有生成合适的文案，请换个要求再试。' };
const EXPIRED: Outcome = {
  kind: 'warning',
  text: '生成结果已过期，请按当前规格和要求重新生成。',
};

export function createSkuCopyEditing(opening: Surroundings): SkuCopyEditing {
  let page = opening;
  const { state, subscribe, change } = followedState<EditingState>({
    ...openingState(opening),
    running: null,
    preview: null,
    outcome: null,
  });

  function edit(edited: SkuCopyEdit, entered: Partial<SkuCopyEditorState>): void {
    change(entered);
    const { running, preview, outcome, ...editor_state } = state();
    page.onDraftChange?.({ ...edited, editor_state });
  }

  /** Does one thing at a time, and shows how it has ended. */
  async function run(work: Work, label: string, task: () => Promise<Ended>): Promise<void> {
    if (state().running) return;
    settleTyping();
    const own = { work, label, since: Date.now() };
    change({ running: own, outcome: null });
    const { outcome, preview = null } = await task().catch((failure): Ended => {
      const text = userErrorText(failure);
      return { outcome: { kind: leavesDoubt(text) ? 'warning' : 'error', text } };
    });
    // When the seller waits no longer, they may have begun something else.
    const isNewest = state().running === own;
    change({
      ...(outcome && { outcome: { work, ...outcome } }),
      ...(isNewest && { running: null, preview }),
    });
  }

  function preview(content: () => { rules: SkuCopyRule[] } | { restore: true }): Promise<void> {
    return run('preview', '正在准备预览', async () => {
      const preview = await page.action('sop.preparation_sku_copy_preview', content());
      return preview ? { preview } : {};
    });
  }

  /** The words for one of the two texts, and what else the model has to know. */
  function orderFor(rule: SkuCopyRuleDraft): SkuCopyOrder['request'] {
    const { position, approach, requirement } = state();
    const product = { ...page, originals: originalValues(page.job.preparation, page.form) };
    const skus = wordedSkus(rule, product).map(({ value1, value2 }) =>
      [value1, value2].filter(Boolean).join(' / '),
    );
    const empty = { prefix: 'suffix必须为空字符串。', suffix: 'prefix必须为空字符串。', both: '' }[position];
    return {
      dimension: rule.dimension,
      approach,
      candidate_count: page.candidateCount,
      position,
      requirement: [
        requirement,
        `只生成${POSITION_NAMES[position]}，不改原规格。${empty}`,
        `适用的SKU：${skus.join('；')}`,
      ].join('\n'),
    };
  }

  /** Adds what a model has proposed for one of the two texts, in place of what it has proposed before. */
  function takeProposals(dimension: SkuDimension, proposed: SkuCopyCandidate[]): void {
    const { candidates, position } = state();
    const usable = proposed
      .slice(0, page.candidateCount)
      .map(words => atPosition({ ...words, dimension }, position))
      .filter(({ prefix, suffix }) => prefix || suffix);
    edit(
      { kind: 'generated', candidate_count: page.candidateCount },
      { candidates: [...candidates.filter(other => other.dimension !== dimension), ...usable] },
    );
  }

  function proposalAt(place: number): ProposedWords {
    return state().candidates[place] as ProposedWords;
  }

  function ruleOf(dimension: SkuDimension): SkuCopyRuleDraft {
    return state().rules.find(rule => rule.dimension === dimension) as SkuCopyRuleDraft;
  }

  function enabledRules(): SkuCopyRuleDraft[] {
    return state().rules.filter(({ dimension }) => state().enabled.includes(dimension));
  }

  /** Shows the words that these texts have now. What the seller has entered for the other text stays. */
  function takeApplied(dimensions: SkuDimension[]): void {
    const { rules, enabled } = appliedRules(page);
    const taken = rules.filter(({ dimension }) => dimensions.includes(dimension));
    change({
      rules: state().rules.map(rule => taken.find(({ dimension }) => dimension === rule.dimension) ?? rule),
      enabled: DIMENSIONS.filter(one => state().enabled.includes(one) || enabled.includes(one)),
    });
  }

  return {
    state,
    subscribe,

    follow(now) {
      const before = page;
      page = now;
      if (!same(now.selected, before.selected)) {
        const scope = now.selected.length > 0 ? TICKED : ALL;
        const followed = (rule: SkuCopyRuleDraft): SkuCopyRuleDraft =>
          rule.sku_id === ALL || rule.sku_id === TICKED ? { ...rule, sku_id: scope } : rule;
        change({ selected: [...now.selected], rules: state().rules.map(followed) });
      }
      const applied = DIMENSIONS.filter(
        dimension => !same(appliedRule(now, dimension), appliedRule(before, dimension)),
      );
      if (applied.length > 0) takeApplied(applied);
      const [receipts, earlier] = [now, before].map(({ job }) => job.preparation.candidate_receipts);
      const candidates = proposalsOf(now.job);
      if (candidates.length > 0 && !same(receipts, earlier)) change({ candidates });
    },

    edit,
    editRule(dimension, edited, rule) {
      const rules = state().rules.map(other =>
        other.dimension === dimension ? { ...other, ...rule } : other,
      );
      edit(edited, { rules });
    },
    editProposal(place, words) {
      const { dimension } = proposalAt(place);
      const candidates = state().candidates.with(place, { ...proposalAt(place), ...words });
      edit({ kind: 'candidate_edit', dimension, ...words }, { candidates });
    },

    previewRules: () => preview(() => ({ rules: enabledRules().map(rule => sentRule(rule, page)) })),
    previewProposal: place =>
      preview(() => {
        const { dimension, prefix, suffix, conditions = '' } = proposalAt(place);
        const words = atPosition({ prefix, suffix }, state().position);
        // The other text keeps the words that it has, whatever the seller has typed for it. Their SKUs may be gone.
        const others = DIMENSIONS.filter(other => other !== dimension)
          .flatMap(other => appliedRule(page, other) ?? [])
          .map(editableRule)
          .filter(rule => wordedSkus(rule, { ...page, originals: {} }).length > 0);
        const rules: SkuCopyRuleDraft[] = [...others, { ...ruleOf(dimension), ...words, conditions }];
        return { rules: rules.map(rule => sentRule(rule, page)) };
      }),
    previewOriginals: () => preview(() => ({ restore: true })),
    closePreview() {
      if (!state().running) change({ preview: null });
    },

    async apply() {
      const { preview } = state();
      if (!preview) return;
      await run('apply', '正在修改规格文字', async () => {
        const { token, claims } = preview;
        const confirmed_claims = claims.filter(({ confirmed }) => !confirmed).map(({ key }) => key);
        const applied = await page.action('sop.preparation_sku_copy_apply', { token, confirmed_claims });
        if (applied === null)
          return { outcome: { kind: 'warning', text: '没有收到结果，请核对规格文字后再试。' } };
        // What waits to be adopted is shown by the page, and so is the reason when there is no answer.
        return page.explicitAdoption || !applied
          ? {}
          : { outcome: { kind: 'success', text: '规格文字已修改。' } };
      });
    },

    generate: () =>
      run('generate', '正在生成文案', async () => {
        edit({ kind: 'generate' }, {});
        let expired = false;
        for (const rule of enabledRules()) {
          const { dimension } = rule;
          const request = orderFor(rule);
          const reply = await page.action('sop.preparation_sku_copy_candidates', { request });
          if (reply === undefined) return {};
          if (reply) takeProposals(dimension, reply.candidates);
          expired ||= !reply || !same(request, orderFor(ruleOf(dimension)));
        }
        if (expired) return { outcome: EXPIRED };
        return state().candidates.length > 0 ? {} : { outcome: NOTHING_PROPOSED };
      }),
    leaveGeneration: () => change({ running: null }),

    replace: () =>
      run('replace', page.explicitAdoption ? '正在预览替换，请稍候…' : '正在替换', async () => {
        const {
          searchText: search,
          replacementText: replacement,
          replacementScope: scope,
          selected,
        } = state();
        if (!search) return {};
        const sku_ids = scope === 'selected' ? selected : [];
        const content = { search, replacement, scope, sku_ids };
        const replaced = await page.action('sop.preparation_sku_copy_replace', content);
        if (replaced === null) return { outcome: { kind: 'warning', text: '未返回替换结果，请重试。' } };
        return replaced ? { outcome: replacementOutcome(search, replaced, page) } : {};
      }),

    importClaims: () =>
      run('import', '正在导入', async () => {
        await page.action('sop.preparation_sku_claims_import', {});
        return {};
      }),
  };
}

/** The words that one of the two texts has now. */
function appliedRule({ job }: Surroundings, dimension: SkuDimension): SkuCopyRule | undefined {
  return job.preparation.sku_copy?.rules.find(rule => rule.dimension === dimension);
}

function replacementOutcome(
  search: string,
  {
    hit_sku_count: hits,
    replacement_count: places,
    fact_conflict_warnings = [],
  }: Partial<ResultOf<'sop.preparation_sku_copy_replace'>>,
  { explicitAdoption }: Surroundings,
): Outcome {
  if (hits === 0) return { kind: 'info', text: `没有找到“${search}”，规格文字没有变化。` };
  const notes = [...new Set(fact_conflict_warnings.map(({ message }) => message))];
  // When only the answer was lost, nobody has counted.
  if (hits === undefined) return { kind: 'success', text: '规格文字已修改。', notes };
  const [done, next] = explicitAdoption ? ['预览已修改', '采用后才会生效。'] : ['已修改', ''];
  return { kind: 'success', text: `${done} ${hits} 个SKU，共 ${places} 处。${next}`, notes };
}
