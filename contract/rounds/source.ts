import type { DraftSku } from '../listings/drafts.ts';
import type { SnapshotOffer } from './published-round.ts';

/** The product that a round is made from, as the seller sees it before. */
export interface RoundSource {
  /** What it lacks, such as "主图". While there is anything, it gets no round. */
  blockers: string[];
  /** Of all that follows. The product may have changed since. */
  source_digest: string;
  /** Its selling points have to be adopted before. */
  confirmation_required: boolean;
  store_record_ids: string[];
  title: string;
  product_code: string;
  description: string;
  /** At most five. */
  selling_points: string[];
  /** Why there are none, or none yet. */
  extraction: { status: 'completed' | 'running' | 'failed'; error: string; can_reextract: boolean };
  /** The paths of its main images, below the project root. */
  images: string[];
  skus: SourceSku[];
}

interface SourceSku extends Pick<DraftSku, 'id' | 'code' | 'value1' | 'value2' | 'price' | 'stock'> {
  /** For what it will be sold in the chosen stores. Only where the sidecar knows it. */
  offers?: SnapshotOffer[];
}
