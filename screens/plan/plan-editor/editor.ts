import type { ImageProfile } from '../../kit/image-profiles.ts';
import type { Navigate } from '../../kit/navigate.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../open-product/index.ts';
import type { PlanFacts } from './plan-facts.ts';

/** The parts of the plan editor, in the order in which they are listed. */
export type EditorPart = 'contents' | 'images' | 'sku' | 'style' | 'publishing' | 'check';

/** What each part of the plan editor gets. */
export interface Editor {
  product: OpenProduct;
  job: PlannedJob;
  state: ProductState;
  facts: PlanFacts;
  /** The image channels that can be chosen. Undefined until they were read. */
  channels?: ImageProfile[];
  /** The seller can change the plan now. */
  editable: boolean;
  part: EditorPart;
  /** Opens a part, and leads to one of its fields. */
  open(part: EditorPart, field?: string): void;
  /** Closes the editor when another page is opened. */
  navigate: Navigate;
}
