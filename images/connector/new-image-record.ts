import type { FailureReason } from '../../contract/images/making.ts';
import type { PromptBundle } from '../../contract/images/model-prompts.ts';
import type { WithParts } from '../../contract/images/painted-parts.ts';
import type { ImageInProduction, ImageSlot, PlanningSource } from '../../contract/images/planned-image.ts';
import { writtenDigest } from '../../platform/digest.ts';
import type { ConnectorSlot } from './plan-fields.ts';

/** The images of an order, and who makes them. */
export interface PlannedImages {
  /** They were designed together. */
  v2: boolean;
  slots: ConnectorSlot[];
  /** The photos that they are made from. */
  photos: PlanningSource[];
  /** What was chosen. The same choice leads to the same plan. */
  draft: unknown;
  model: string;
  model_name: string;
  provider: string;
}

/** How an image is made. */
interface Making {
  order: number;
  method: string;
  /** Why it can't be made yet. */
  issue?: Pick<FailureReason, 'code' | 'reason'>;
  prompt_bundle?: PromptBundle;
  parts?: WithParts<ConnectorSlot>;
  /** All that decides how the picture looks. Equal ones are the same picture, and revisions don't count. */
  content: { references: PlanningSource[]; [part: string]: unknown };
}

/** An image as its order has it, before anything was made. */
export function newSlot(
  image: ImageSlot & Pick<ImageInProduction, 'scene_card' | 'detail_background' | 'change_contract'>,
  { order, method, issue, prompt_bundle, parts, content }: Making,
): ConnectorSlot {
  const { prompt_bundle: _compact, state: _state, production: _production, ...slot } = image;
  const references = content.references.map(({ asset_id, sha256, role }) => [asset_id, sha256, role]);
  return {
    ...slot,
    plan_image_id: image.id,
    order,
    state: issue ? 'needs_review' : 'queued',
    failure_reasons: issue ? [{ code: issue.code, reason: issue.reason }] : [],
    production: { method },
    ...(prompt_bundle && { prompt_bundle }),
    ...parts,
    content_digest: writtenDigest({ ...content, references }),
  };
}
