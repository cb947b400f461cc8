import type { NamedImagePlan } from '../../contract/images/saved-plans.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import type { ProductionInput, ProductionRequest } from '../../contract/products/orders.ts';
import type { ProductPlanRecord } from '../../contract/products/plan.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import { textDigest } from '../../platform/digest.ts';
import { frozen } from '../../platform/frozen.ts';
import { unpack } from '../../platform/packed.ts';
import { createRecent } from '../../platform/recent.ts';
import { refuse } from '../../platform/refusal.ts';
import { hasParts, readParts, waitForParts, writeParts } from './part-files.ts';
import { DAMAGED } from './record.ts';
import type { SaveJob, Surroundings } from './work.ts';

/**
 * A plan with many images is several megabytes, and the draft, the plan, its saved versions and the orders of the images
 * repeat each other. So these parts are stored packed, in one file: a change of anything else doesn't write them again,
 * and they are only read when somebody works on the product.
 */
interface Parts {
  /** Large fields of the preparation that seldom change. Products that were stored earlier have them in it. */
  fields?: Pick<PreparationRecord, 'attachments' | 'matrix' | 'matrix_preview' | 'receipts'>;
  plan: Pick<
    ProductPlanRecord,
    'image_draft' | 'proposed' | 'adopted' | 'filled_draft' | 'image_draft_archive' | 'operation_archive'
  >;
  /** Of the orders, by their ids. */
  inputs: Record<string, ProductionInput>;
  /** Of the versions of the image plan, by their ids. Products that were stored earlier have them in the preparation. */
  versions?: Record<string, VersionContent>;
}

type VersionContent = Partial<
  Pick<NamedImagePlan, 'config' | 'source_refs' | 'prompt_digest' | 'readonly_snapshot' | 'production_link'>
>;

type StoredParts = NonNullable<ListingJob['packed_parts']>;
type Jobs = Surroundings['jobs'];

/** Products with less are stored as they are, in characters. */
const SMALL = 100_000;
/** Of so many products, the parts stay unpacked in memory. */
const PRODUCTS_IN_USE = 5;

/** The stored jobs, as the work on products sees them: with all parts. `whole` does the same for a job that was read. */
export function withWholeProducts(root: string, jobs: Jobs): Jobs & { whole(job: ListingJob): ListingJob } {
  const unpacked = createRecent<{ digest: string; parts: Parts }>(PRODUCTS_IN_USE);

  function whole(job: ListingJob): ListingJob {
    const { packed_parts, ...rest } = job;
    if (!packed_parts || !rest.preparation) return job;
    return frozen<ListingJob>({
      ...rest,
      preparation: join(rest.preparation, partsOf(job.id, packed_parts)),
    });
  }

  function partsOf(id: string, stored: StoredParts): Parts {
    const known = unpacked.get(id);
    if (known?.digest === stored.digest) return known.parts;
    const parts = frozen(readStored(root, stored));
    unpacked.set(id, { digest: stored.digest, parts });
    return parts;
  }

  /** What a change stores may be paid for, so it waits for a blocked file. Those who only read the product can ask again. */
  async function partsAtHand(id: string): Promise<void> {
    const stored = jobs.find(id)?.packed_parts;
    if (!stored || stored.content || unpacked.get(id)?.digest === stored.digest) return;
    await waitForParts(root, stored.digest);
  }

  async function packed(id: string, changes: Partial<ListingJob>): Promise<Partial<ListingJob>> {
    if (!changes.preparation) return changes;
    const { preparation, parts } = split(changes.preparation);
    const json = JSON.stringify(parts);
    if (json.length < SMALL) return { ...changes, packed_parts: undefined };
    const digest = textDigest(json);
    const stored = jobs.find(id)?.packed_parts;
    // Somebody may have removed the file, while the parts are still in memory.
    if (stored?.digest === digest && !stored.content && hasParts(root, digest))
      return { ...changes, preparation, packed_parts: stored };
    await writeParts(root, digest, json);
    unpacked.set(id, { digest, parts: frozen(JSON.parse(json)) });
    return { ...changes, preparation, packed_parts: { digest } };
  }

  return {
    whole,
    get: id => whole(jobs.get(id)),
    find(id) {
      const job = jobs.find(id);
      return job && whole(job);
    },
    inTurn: (id, work) =>
      jobs.inTurn(id, async save => {
        await partsAtHand(id);
        const saveWhole: SaveJob = async changes => whole(await save(await packed(id, changes)));
        return work(saveWhole);
      }),
  };
}

function split(whole: PreparationRecord): { preparation: PreparationRecord; parts: Parts } {
  const { attachments, matrix, matrix_preview, receipts, ...preparation } = whole;
  const { image_draft, proposed, adopted, filled_draft, ...others } = whole.operation_plan ?? {};
  const { image_draft_archive, operation_archive, ...plan } = others;
  const orders = Object.entries(whole.requests ?? {});
  const requests = orders.map(([id, { input: _, ...request }]) => [id, request]);
  const versions = whole.image_plans?.map(splitVersion);
  if (whole.operation_plan) preparation.operation_plan = plan;
  if (whole.requests) preparation.requests = Object.fromEntries(requests);
  if (versions) preparation.image_plans = versions.map(({ version }) => version as NamedImagePlan);
  return {
    preparation,
    parts: {
      fields: { attachments, matrix, matrix_preview, receipts },
      plan: { image_draft, proposed, adopted, filled_draft, image_draft_archive, operation_archive },
      inputs: Object.fromEntries(orders.map(([id, { input }]) => [id, input])),
      versions: versions && Object.fromEntries(versions.map(({ id, content }) => [id, content])),
    },
  };
}

function splitVersion(whole: NamedImagePlan) {
  const { config, source_refs, prompt_digest, readonly_snapshot, production_link, ...others } = whole;
  const { dependency_refs: _, ...version } = others;
  const content: VersionContent = {
    config,
    source_refs,
    prompt_digest,
    readonly_snapshot,
    production_link,
  };
  return { id: version.image_plan_id, version, content };
}

/** What the stored preparation has itself is newer. */
function join(stored: PreparationRecord, { fields, plan, inputs, versions }: Parts): PreparationRecord {
  const { operation_plan, requests, image_plans } = stored;
  const whole: PreparationRecord = { ...fields, ...stored };
  if (operation_plan) whole.operation_plan = { ...plan, ...operation_plan };
  if (requests) {
    const orders = Object.entries(requests).map(([id, order]): [string, ProductionRequest] => {
      return [id, { ...order, input: order.input ?? inputs[id] ?? {} }];
    });
    whole.requests = Object.fromEntries(orders);
  }
  if (image_plans)
    whole.image_plans = image_plans.map(version => ({ ...versions?.[version.image_plan_id], ...version }));
  return whole;
}

/** Products that were stored earlier have their parts in the job. */
function readStored(root: string, { digest, content }: StoredParts): Parts {
  if (!content) return JSON.parse(readParts(root, digest));
  try {
    return unpack(content) as Parts;
  } catch (cause) {
    throw Object.assign(refuse(DAMAGED), { cause });
  }
}
