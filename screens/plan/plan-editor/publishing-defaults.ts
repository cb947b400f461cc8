import type { ExecutionPolicy } from '../../../contract/products/plan.ts';

/** As long as the seller decides nothing else, they go on with the adopted plan in the listing builder. */
export const DEFAULT_POLICY: ExecutionPolicy = {
  image_types: ['main', 'detail', 'sku'],
  auto_task_generation: false,
  publish_mode: 'manual_review',
  retry_policy: { max_attempts: 2 },
  inventory_policy: { mode: 'frozen' },
  exception_policy: { mode: 'pause_for_review' },
};
