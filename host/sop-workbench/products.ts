/*
 * Turns commands on products into POST requests to the routes of the listing jobs. `act` derives
 * the route from the command's name, so a new action needs only its entry in `ACTIONS`, and `post`
 * sends the request. Attaching files calls `jobs.attach` directly, and the benchmark preview goes
 * to its own reader. Creation and photo recognition use paths without an id, as no product exists
 * yet at that point.
 */
import type { JobView } from '../../contract/jobs.ts';
import type { ShownProduct } from '../../contract/preparation.ts';
import type { Workbench, WorkbenchAnswers } from '../collaborators.ts';
import { readBenchmark } from './benchmark.ts';
import { jobId } from './index.ts';

/** The listing jobs answer with the result of the command. */
type Answer = (request: { id: string }, workbench: Workbench) => Promise<never>;

/**
 * The root of all paths built here. Creation posts to it directly, and the others append to it.
 */
const PRODUCTS = '/api/v1/preparation-jobs';

/** Each of these commands is an action on a product. Its name is the last part of the command. */
const ACTIONS = [
  'sop.preparation_save',
  'sop.preparation_oneclick_intake_recognize',
  'sop.preparation_oneclick_intake_confirm',
  'sop.preparation_oneclick_status',
  'sop.preparation_oneclick_prepare',
  'sop.preparation_oneclick_confirm_copy',
  'sop.preparation_oneclick_run',
  'sop.preparation_oneclick_pause',
  'sop.preparation_oneclick_cancel',
  'sop.preparation_oneclick_select',
  'sop.preparation_oneclick_redo',
  'sop.preparation_oneclick_local_edit',
  'sop.preparation_oneclick_select_version',
  'sop.preparation_oneclick_accept',
  'sop.preparation_request',
  'sop.preparation_confirm',
  'sop.preparation_review',
  'sop.preparation_titles',
  'sop.preparation_title_select',
  'sop.preparation_sku_produce',
  'sop.preparation_sku_confirm',
  'sop.preparation_category_rules',
  'sop.preparation_attribute_ai_fill',
  'sop.preparation_attributes_save',
  'sop.preparation_product_classification_recommend',
  'sop.preparation_product_classification_adopt',
  'sop.preparation_benchmark_save',
  'sop.preparation_image_workbench',
  'sop.preparation_style_profiles',
  'sop.preparation_style_profile_save',
  'sop.preparation_verify_store',
  'sop.preparation_source',
  'sop.preparation_refresh_source',
  'sop.preparation_source_images_reclassify',
  'sop.preparation_matrix',
  'sop.preparation_apply_matrix',
  'sop.preparation_sku_limits',
  'sop.preparation_sku_copy_preview',
  'sop.preparation_sku_copy_apply',
  'sop.preparation_sku_copy_replace',
  'sop.preparation_sku_copy_candidates',
  'sop.preparation_sku_claims_import',
  'sop.preparation_plan_copy_set',
  'sop.preparation_plan_generate',
  'sop.preparation_plan_title_set',
  'sop.preparation_plan_spec_names_set',
  'sop.preparation_plan_sku_refresh',
  'sop.preparation_plan_policy_save',
  'sop.preparation_plan_copy_skill',
  'sop.preparation_plan_copy_status',
  'sop.preparation_plan_copy_bulk',
  'sop.preparation_plan_readiness_check',
  'sop.preparation_plan_strategy',
  'sop.preparation_plan_adopt',
  'sop.preparation_plan_continue',
  'sop.preparation_listing_prepare',
  'sop.preparation_listing_save',
  'sop.preparation_image_prepare',
] as const satisfies (keyof WorkbenchAnswers)[];

/** The commands on products that are being prepared. */
export const productCommands = {
  'sop.preparation_create': (product, { jobs }) => post(jobs, PRODUCTS, product),
  'sop.preparation_intake_recognize': (photos, { jobs }) =>
    post(jobs, `${PRODUCTS}/intake_recognize`, photos),
  'sop.preparation_attach': attach,
  'sop.benchmark_preview': readBenchmark,
  ...(Object.fromEntries(ACTIONS.map(type => [type, act(type)])) as Record<(typeof ACTIONS)[number], Answer>),
} satisfies Partial<WorkbenchAnswers>;

/** The host has added the `files` that the seller has chosen. */
function attach(
  { id, files = [], ...request }: ShownProduct & { files?: string[] },
  { jobs }: Workbench,
): Promise<JobView> {
  // A missing `files` arrives as an empty list, so `jobs.attach` always gets an array. The other
  // fields of the request travel separately from the id and the files.
  return jobs.attach(jobId(id), request, files);
}

/**
 * The action is worked out once, when the table is built, and the id at each call. For example,
 * `sop.preparation_oneclick_run` gives `oneclick_run`, and a product with the id X is then reached
 * at `/api/v1/preparation-jobs/X/oneclick_run`. Renaming a command therefore also changes the
 * route it calls.
 */
function act(type: string): Answer {
  const action = type.replace('sop.preparation_', '');
  // The id is part of the path only. It is taken out of the body that is sent.
  return ({ id, ...request }, { jobs }) => post(jobs, `${PRODUCTS}/${jobId(id)}/${action}`, request);
}

/**
 * `Promise<never>` fits the answer type of every command, so the compiler doesn't compare a
 * route's result with what its command promises. A change on either side has to be checked by
 * hand.
 */
function post(jobs: Workbench['jobs'], path: string, payload: object): Promise<never> {
  // The route gets a shallow copy, so fields it sets at the top level don't appear in the caller's
  // payload.
  return jobs.route('POST', path, { ...payload }) as Promise<never>;
}
