import { isFilled } from '../../../../contract/payload.ts';
import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import { viewProduct } from '../../product-view.ts';
import { requireProduct } from '../../record.ts';
import type { Services } from '../../work.ts';
import { startFromMaterials } from './from-materials.ts';
import { startFromTable } from './from-table.ts';
import { readImageStart } from './image-plan.ts';

export { extractLabeledMaterialFacts } from './labeled-facts.ts';

/** All that a start is told. Local programs can send any of it but the places of photos. */
export type StartRequest = {
  [Field in
    | 'id'
    | 'external_request_id'
    | 'name'
    | 'content'
    | 'materials'
    | 'directions'
    | 'confirmed_facts'
    | 'template_file'
    | 'source_path'
    | 'spu_codes'
    | 'mapping'
    | 'pricing_source'
    | 'reference'
    | 'reference_strategy'
    | 'reference_names'
    | 'reference_images'
    | 'reference_paths'
    | 'intake_receipt'
    | 'confirmed_params'
    | 'image_plan_start'
    | 'image_system_version'
    | 'origin_product_id'
    | 'origin_plan_id']?: unknown;
};

/**
 * Creates a product with all that the seller has handed in, and begins its images. A start that was cut off goes on when
 * the same request comes again. Once it is complete, the request only reads the product.
 */
export async function startPlan(services: Services, body: StartRequest): Promise<ProductView> {
  if (isFilled(body.id)) {
    const job = services.jobs.get(body.id);
    requireProduct(job);
    return viewProduct(services, job);
  }
  const images = readImageStart(services, body);
  const isTable = body.source_path !== undefined || !body.external_request_id;
  return isTable ? startFromTable(services, body, images) : startFromMaterials(services, body, images);
}
