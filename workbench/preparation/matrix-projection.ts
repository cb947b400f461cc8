import type { PricingRule, SkuMatrix } from '../../contract/sku-matrix.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Services, Work } from './work.ts';

/** The SKUs of a source table as they are now priced. Fails when the table's file has changed. */
export async function matrixProjection(
  _work: Pick<Work, 'job' | 'draft'>,
  _services: Services,
  _matrix: Pick<SkuMatrix, 'source_attachment_id' | 'spu_codes' | 'mapping'>,
  _pricing?: PricingRule,
): Promise<SkuMatrix> {
  throw refuse('商品准备功能尚未开放', 503);
}
