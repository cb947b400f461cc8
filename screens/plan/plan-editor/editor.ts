import { useMemo } from 'react';
import type { Navigate } from '../../kit/navigate.ts';
import { settleTyping } from '../../kit/unsaved-texts.ts';
import { useCategoryRules } from '../category-rules.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../open-product/index.ts';
import { useProduct } from '../open-product/open-products.ts';
import { type ImageChannels, useImageChannels } from '../usable-channels.ts';
import { type PlanFacts, planFacts, shownPlan } from './shown-plan.ts';

/** The parts of the plan editor, in the order in which they are listed. */
export type EditorPart = 'contents' | 'images' | 'sku' | 'style' | 'check';

/** What the plan editor shows, and the id of the field there to which the seller was led. */
export interface Place {
  part: EditorPart;
  field?: string;
}

/** What the parts of the plan editor share, and the page that opens it. */
export interface Editor {
  product: OpenProduct;
  job: PlannedJob;
  state: ProductState;
  facts: PlanFacts;
  channels: ImageChannels;
  /** The seller can change the plan now. */
  editable: boolean;
  /** Undefined while the editor is closed. */
  place?: Place;
  /** Opens the editor, or another part of it. */
  open(part: EditorPart, field?: string): void;
  /** Closes the editor when another page is opened. */
  navigate: Navigate;
}

export interface Opened {
  product: OpenProduct;
  place?: Place;
  /** Without a place, it closes the editor. */
  go(place?: Place): void;
  navigate: Navigate;
}

/** Undefined until the product was read. */
export function useEditor({ product, place, go, navigate }: Opened): Editor | undefined {
  const state = useProduct(product);
  const { job, unsaved } = state;
  const channels = useImageChannels(job);
  useCategoryRules(product.id, job?.form);
  // The usual source of images follows the channels.
  const facts = useMemo(() => channels && job && planFacts({ job, unsaved }), [job, unsaved, channels]);
  if (!job || !facts) return undefined;
  return {
    product,
    job,
    state,
    facts,
    channels,
    place,
    editable: whyClosed(state) === '',
    open: (part, field) => go({ part, field }),
    async navigate(...to) {
      const isOpened = await navigate(...to);
      if (isOpened) go();
      return isOpened;
    },
  };
}

/** With what the seller may have typed just before a click. */
export function settled(editor: Editor): Editor {
  settleTyping();
  const state = editor.product.state();
  const { job = editor.job, unsaved } = state;
  return job ? { ...editor, state, job, facts: planFacts({ job, unsaved }) } : editor;
}

/** Why the plan can't be changed now. Empty when it can. */
export function whyClosed({ job, work, editable }: ProductState): string {
  if (work) return '正在处理，请稍候';
  if (!editable || !job) return '商品已开始上架，不能再修改';
  const { isAdopted, isUnderReview } = shownPlan(job);
  if (isAdopted) return '方案已采用，不能再修改';
  return isUnderReview ? '' : '请先生成商品方案';
}
