import type { ReadinessIssue } from '../../contract/preparation.ts';
import type { ProductDraft, ProductJob } from './record.ts';

/** What has to be settled before the product's images, title and SKUs are made; with `strict`, before it is published. */
export function readinessIssues(_job: ProductJob, _draft: ProductDraft, _strict = false): ReadinessIssue[] {
  return [{ field: 'product', message: '商品准备功能尚未开放' }];
}
