import type { JobView } from '../../contract/jobs.ts';
import { create as createReferences } from '../../readers/product-reference.ts';
import { create } from '../../workbench/preparation/sop-product-entry.ts';
import type { ListingJobService, WorkbenchAnswers } from '../collaborators.ts';
import { modulesNotOpenYet } from '../not-open-yet.ts';
import type { Router } from '../router/index.ts';

/** What the seller looks at before a product is created, and its creation. */
export const productEntryCommands = {
  'sop.product_sources': (request, { entry }) => entry.source(request),
  'sop.product_template_preview': (file, { entry }) => entry.templatePreview(file),
  'sop.product_reference_preview': (request, { entry }) => entry.referencePreview(request),
  'sop.plan_start': (request, { entry }) => entry.start(request),
} satisfies Partial<WorkbenchAnswers>;

interface Surroundings {
  root: string;
  invoke: Router['invoke'];
  jobs: Pick<ListingJobService, 'route'>;
}

/** Keeps the previews, so that a product starts from exactly what the seller has seen. */
export function openProductEntry({ root, invoke, jobs }: Surroundings) {
  const references = createReferences(modulesNotOpenYet.productReader.read);
  const startPlan = (body: object) =>
    jobs.route('POST', '/api/v1/product-plans', { ...body }) as Promise<JobView>;
  return {
    ...create({ root, invoke, startPlan, references }),
    referencePreview: references.preview,
  };
}
