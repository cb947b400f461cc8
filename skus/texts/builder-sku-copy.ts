import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Payload, ResultOf } from '../../contract/commands/index.ts';
import type { Draft, DraftForm } from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import type { JobView, ListingJob } from '../../contract/products/listing-jobs.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import { values } from '../../contract/skus/sop-sku-limits.ts';
import type {
  BuilderSkuCopyAction,
  DraftWithCopy,
  SkuCopyCandidate,
  SkuCopyCandidates,
  SkuCopyOrder,
} from '../../contract/skus/texts.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { openRecordStore, type RecordStore } from '../../platform/record-store.ts';
import { refuse } from '../../platform/refusal.ts';
import { createTurns } from '../../platform/turns.ts';
import { create as createEngine, followDraft, proposeWords } from './sop-sku-copy/index.ts';

/** What is known about the SKU texts of a draft that no job prepares. */
interface CopyRecord {
  /** The same value as `builder_id`. */
  id: string;
  builder_id: string;
  preparation: PreparationRecord;
}

interface Surroundings {
  /** The project root. */
  root: string;
  invoke: {
    (type: 'builder.get', payload: { id: string }): Promise<Draft>;
    (type: 'builder.save', payload: { id: string; revision: number; form: DraftForm }): Promise<Draft>;
    (type: 'builder.sop_sku_copy', payload: SkuCopyOrder): Promise<{ candidates: SkuCopyCandidate[] }>;
  };
  /** The job that prepares the draft, if there is one. Then the job has the SKU texts, too. */
  linked(builder_id: string): ListingJob | undefined;
  linkedAction(job: ListingJob, action: BuilderSkuCopyAction, payload: Payload): Promise<LinkedAnswer>;
}

type SkuCopyAnswer = ResultOf<'sop.builder_sku_copy'>;
type LinkedAnswer = JobView | Exclude<SkuCopyAnswer, DraftWithCopy>;

const ACTIONS: readonly BuilderSkuCopyAction[] = [
  'get',
  'sku_copy_preview',
  'sku_copy_apply',
  'sku_copy_replace',
  'sku_limits',
  'sku_claims_import',
  'sku_copy_candidates',
];

/** Changes the SKU texts of drafts that the seller has filled in, by the same rules as those of a prepared product. */
export function create({ root, invoke, linked, linkedAction }: Surroundings) {
  const inTurn = createTurns();
  const engine = createEngine<Draft>({
    invoke,
    hash: writtenDigest,
    changed: ({ preparation }) => countChange(preparation),
    sending: job => store(job as CopyRecord),
    replaces: 'originals',
  });

  let opening: Promise<RecordStore<CopyRecord>> | undefined;
  /** The other drafts and the jobs don't need this file. So it is opened late, and a damaged one stops nothing else. */
  function openStore(): Promise<RecordStore<CopyRecord>> {
    opening ??= openRecordStore<CopyRecord>(join(root, 'runtime/sop-api/builder-sku-copy.json'), {
      name: '规格文案',
      precaution: '核对商品的规格文字',
    }).catch(error => {
      opening = undefined;
      throw error;
    });
    return opening;
  }

  async function open(builder_id: string): Promise<{ record: CopyRecord; draft: Draft }> {
    const records = await openStore();
    const draft = await invoke('builder.get', { id: builder_id });
    const stored = records.read(builder_id);
    const record: CopyRecord = stored
      ? structuredClone(stored)
      : { id: builder_id, builder_id, preparation: emptyPreparation() };
    record.preparation.name = draft.form.title || draft.code;
    followDraft(record, draft);
    return { record, draft };
  }

  async function openForChange(builder_id: string, { revision, preparation_revision }: Payload) {
    const { record, draft } = await open(builder_id);
    if (
      draft.state !== 'editing' ||
      revision !== draft.revision ||
      preparation_revision !== record.preparation.revision
    )
      throw refuse('当前任务内容已变化，请刷新规格文案设置');
    return { record, draft };
  }

  async function change(builder_id: string, action: BuilderSkuCopyAction, payload: Payload) {
    const { record, draft } = await openForChange(builder_id, payload);
    const answer = await carryOut(action, record, draft, payload);
    await store(record);
    return answer;
  }

  async function store(record: CopyRecord): Promise<void> {
    const records = await openStore();
    await records.write(record);
  }

  async function carryOut(
    action: BuilderSkuCopyAction,
    record: CopyRecord,
    draft: Draft,
    payload: Payload,
  ): Promise<SkuCopyAnswer> {
    switch (action) {
      case 'sku_copy_preview':
        return engine.preview(record, draft, payload);
      case 'sku_copy_apply':
        return view(record, await engine.apply(record, draft, payload));
      case 'sku_copy_replace': {
        const { updated, ...counts } = await engine.replace(record, draft, payload);
        return { ...view(record, updated), ...counts };
      }
      case 'sku_limits':
        return view(record, await engine.confirmLimits(record, draft, payload));
      default:
        engine.importClaims(record, draft, payload);
        return view(record, draft);
    }
  }

  /** The seller can go on with everything but the texts that the words are written for. */
  async function findCandidates(builder_id: string, payload: Payload): Promise<SkuCopyCandidates> {
    const { record, draft } = await openForChange(builder_id, payload);
    const proposed = await proposeWords(invoke, record, draft, payload);
    // The words are paid for. They aren't lost because the draft can't be read at this moment.
    const { form } = await invoke('builder.get', { id: builder_id }).catch(() => draft);
    if (!isDeepStrictEqual(values(form), values(draft.form)))
      throw refuse('生成文案时规格文字已变化，请重新生成');
    return proposed;
  }

  /** The page shows the draft, not its job. */
  async function withDraft(builder_id: string, answer: LinkedAnswer): Promise<SkuCopyAnswer> {
    if (!answer || !('external_request_id' in answer)) return answer;
    const draft = await invoke('builder.get', { id: builder_id });
    const preparation = structuredClone(answer.preparation) as PreparationRecord;
    const shown = { ...answer, ...draft, preparation };
    followDraft(shown, draft);
    return shown;
  }

  async function copySku(payload: Payload): Promise<SkuCopyAnswer> {
    const builder_id = requiredText(payload, 'builder_id');
    const action = ACTIONS.find(action => action === (payload.action ?? 'get'));
    if (!action) throw refuse('不支持的规格文案操作');
    const job = linked(builder_id);
    if (job) return withDraft(builder_id, await linkedAction(job, action, payload));

    // These two change nothing. So they don't wait for others, and nobody waits for a model's answer.
    if (action === 'sku_copy_candidates') return findCandidates(builder_id, payload);
    if (action !== 'get') return inTurn(builder_id, () => change(builder_id, action, payload));
    const { record, draft } = await open(builder_id);
    return view(record, draft);
  }

  return {
    copySku,
    /** The last call before the program ends. */
    close: async () => (await opening?.catch(() => undefined))?.close(),
  };
}

function emptyPreparation(): PreparationRecord {
  return { revision: 0, name: '', source: '本机上架任务', facts: [], attachments: [], direction: '' };
}

function countChange(preparation: PreparationRecord): void {
  preparation.revision = (preparation.revision ?? 0) + 1;
}

function view({ preparation }: CopyRecord, draft: Draft): DraftWithCopy {
  return { ...draft, preparation };
}
