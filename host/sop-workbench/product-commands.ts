/*
 * Answers the preparation commands by handing each payload to the listing jobs of the workbench.
 * Every entry of `PRODUCT_ACTIONS` becomes a command whose answer is built by `act`, while
 * creation, photo recognition, attaching files and the benchmark preview have entries of their
 * own. Those entries stand after the spread, so one of them would win over an action with the same
 * command name.
 */
import type { PayloadOf } from '../../contract/commands/index.ts';
import {
  type AnswerTo,
  type ContentOf,
  PRODUCT_ACTIONS,
  type ProductAction,
  type ProductCommand,
} from '../../contract/commands/on-products.ts';
import type { ProductWithFiles } from '../../contract/products/listing-jobs.ts';
import type { ShownProduct } from '../../contract/products/preparation.ts';
import type { Workbench, WorkbenchAnswers } from '../collaborators.ts';
import { readBenchmark } from './benchmark-product.ts';
import { jobId } from './index.ts';

/**
 * The action fixes both sides: its command decides the payload, and `AnswerTo` decides the result.
 */
type Answer<A extends ProductAction> = (
  payload: PayloadOf<ProductCommand<A>>,
  workbench: Workbench,
) => Promise<AnswerTo<A>>;
type ActionAnswers = { [A in ProductAction as ProductCommand<A>]: Answer<A> };

/** The commands on products that are being prepared. */
export const productCommands = {
  ...(Object.fromEntries(
    PRODUCT_ACTIONS.map(name => [`sop.preparation_${name}`, act(name)]),
  ) as ActionAnswers),
  'sop.preparation_create': (product, { jobs }) => jobs.createProduct(product),
  'sop.preparation_intake_recognize': (photos, { jobs }) => jobs.recognizePhotos(photos),
  'sop.preparation_attach': attach,
  'sop.benchmark_preview': readBenchmark,
} satisfies Partial<WorkbenchAnswers>;

/** The host has added the `files` that the seller has chosen. */
function attach(
  { id, files = [], ...request }: ShownProduct & { files?: string[] },
  { jobs }: Workbench,
): Promise<ProductWithFiles> {
  return jobs.attach(jobId(id), request, files);
}

function act<A extends ProductAction>(name: A): Answer<A> {
  // The `id` is split off and goes through `jobId`. Only the remaining fields reach `jobs.act` as
  // the content.
  return async ({ id, ...content }, { jobs }) => jobs.act(name, jobId(id), content as ContentOf<A>);
}
