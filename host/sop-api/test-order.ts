/*
 * Gives a test a product whose orders a test producer can take and answer. A test fills in the
 * draft and the preparation, claims an order, then hands in its receipt. Claiming writes the order
 * straight into the job's preparation, already in the claimed state, while the receipt goes
 * through the service's route. What `openProduct` returns is passed on beside the new functions.
 */
import type { TestContext } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import type { DraftForm } from '../../contract/drafts.ts';
import type {
  PreparationRecord,
  ProductionInput,
  ProductionModule,
  ProductionRequest,
} from '../../contract/preparation.ts';
import { moduleInputDigest } from '../../workbench/preparation/digests.ts';
import { requestFolder } from '../../workbench/preparation/files.ts';
import { normalizedDraft, requireProduct } from '../../workbench/preparation/record.ts';
import { openProduct, type ProductView } from './test-product.ts';
import type { Between } from './test-service.ts';

const PRODUCER = 'test-producer';

/** A product for which a producer can claim orders and hand in receipts. */
export async function openOrders(t: TestContext, between?: Between) {
  const product = await openProduct(t, between);
  const { root, service, invoke, route, id, builder_id } = product;

  async function fill(form: DraftForm, preparation: PreparationRecord = {}): Promise<void> {
    const draft = await invoke('builder.get', { id: builder_id });
    await invoke('builder.save', { ...draft, form: { ...draft.form, ...form } });
    await store(preparation);
  }

  // Merges only the top level: a key in `changes` replaces the whole value stored under it. That
  // is why `claim` spreads the existing requests into its own.
  function store(changes: PreparationRecord) {
    return service.inTurn(id, save => save({ preparation: { ...service.get(id).preparation, ...changes } }));
  }

  /** Orders a module as the product is now, and claims the order. */
  async function claim(module: ProductionModule, input: ProductionInput = {}): Promise<ProductionRequest> {
    const job = service.get(id);
    requireProduct(job);
    const { requests, revision } = job.preparation;
    // Counts the requests of all modules, so with two orders present the next id ends in `-3`,
    // whichever module it is for.
    const order = `${module}-${Object.keys(requests).length + 1}`;
    const draft = normalizedDraft(await invoke('builder.get', { id: builder_id }));
    const request: ProductionRequest = {
      id: order,
      request_id: order,
      job_id: id,
      builder_id,
      module,
      state: 'claimed',
      input_revision: revision,
      input_digest: moduleInputDigest(job, draft, module),
      created_at: new Date().toISOString(),
      output_directory: requestFolder(root, id, order),
      producer: PRODUCER,
      input,
      requirements: {},
    };
    await store({ requests: { ...requests, [order]: request } });
    return request;
  }

  /** Hands in a receipt for an order. */
  function hand({ request_id, input_revision, input_digest, producer }: ProductionRequest, result: Payload) {
    const order = { job_id: id, builder_id, request_id, input_revision, input_digest, producer };
    // `result` comes last, so a test can override any field, even `receipt_id` or the input
    // digest.
    const receipt = { ...order, receipt_id: `receipt-${request_id}`, evidence: '人工核对', ...result };
    return route<ProductView>('POST', `preparation-jobs/${id}/receipt`, receipt);
  }

  return { ...product, fill, store, claim, hand };
}
