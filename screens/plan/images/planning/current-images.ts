import { invokeInBackground } from '../../../kit/command.ts';
import { READ_LIMIT } from '../../../kit/time-limit.ts';
import { useAnswer } from '../../../kit/use-answer.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';

/** Has the planned images follow the product after somebody has changed it. They do so when they are read. */
export function useCurrentImages(product: OpenProduct, { id, revision, preparation }: PlannedJob): void {
  const draft = preparation.operation_plan?.image_draft;
  const isOutdated = draft?.images.some(({ needs_refresh }) => needs_refresh) ?? false;
  const shown = { id, revision, preparation_revision: preparation.revision };
  const follow = async () => {
    const request = { ...shown, operation: 'get' } as const;
    await invokeInBackground('sop.preparation_image_workbench', request, READ_LIMIT);
    await product.read();
  };
  // Those that can't follow stay as they are, and so does the product.
  useAnswer(isOutdated ? JSON.stringify(shown) : null, follow, id);
}
