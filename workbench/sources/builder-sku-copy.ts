import { join } from 'node:path';
import type { Payload, ResultOf } from '../../contract/commands/index.ts';
import type { Draft, DraftForm } from '../../contract/drafts.ts';
import type { ListingJob } from '../../contract/jobs.ts';
import { requiredText } from '../../contract/payload.ts';
import type { PreparationRecord } from '../../contract/preparation.ts';
import type {
  BuilderSkuCopyAction,
  DraftWithCopy,
  SkuCopyCandidate,
  SkuCopyCandidates,
  SkuCopyOrder,
  SkuDimension,
  SkuValues,
} from '../../contract/sku-copy.ts';
import { budget, confirm, report, values } from '../../contract/sop-sku-limits.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { openRecordStore, type RecordStore } from '../../platform/record-store.ts';
import { refuse } from '../../platform/refusal.ts';
import { createTurns } from '../../platform/turns.ts';
import {
  applyPrefixSuffixRows,
  create as createEngine,
  originalValues,
  recordLostSave,
} from './sop-sku-copy/index.ts';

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
  linkedAction(job: ListingJob, action: BuilderSkuCopyAction, payload: Payload): Promise<SkuCopyAnswer>;
}

type SkuCopyAnswer = ResultOf<'sop.builder_sku_copy'>;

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
    // Each change is stored when its action ends.
    persist() {},
    sending: job => store(job as CopyRecord),
    savesReplacements: true,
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
    recordLostSave(record, draft);
    followTypedTexts(record.preparation, draft.form);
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
      case 'sku_limits': {
        const { id, revision, form } = draft;
        const sku_text_rules = confirm(form, payload);
        const saved = await invoke('builder.save', { id, revision, form: { ...form, sku_text_rules } });
        delete record.preparation.sku_copy_preview;
        countChange(record.preparation);
        return view(record, saved);
      }
      default:
        engine.importClaims(record, draft, payload);
        return view(record, draft);
    }
  }

  /** Asks a model for words around the originals, and keeps those that fit every SKU. */
  async function findCandidates(builder_id: string, payload: Payload): Promise<SkuCopyCandidates> {
    const { record, draft } = await openForChange(builder_id, payload);
    const { preparation } = record;
    const { id, revision, form } = draft;
    const request = (payload.request ?? {}) as SkuCopyOrder['request'];
    const originals = originalValues(preparation, form);
    const rows = values(form).map(row => originals[row.id] ?? row);
    const length_budget = budget(form, rows, request.dimension);
    const { dimension, remaining, platform_remaining } = length_budget;
    const fits = (candidate: object) => {
      const rule = { dimension, prefix: '', suffix: '', conditions: '', ...candidate };
      try {
        return report(form, applyPrefixSuffixRows(values(form), originals, [rule])).can_apply;
      } catch {
        return false;
      }
    };
    if ([remaining, platform_remaining].includes(0) || !fits({}))
      throw refuse('有规格文字已达到长度上限，或含有不允许的内容。请先修改它，再生成文案');

    const { name = '' } = preparation;
    const context = { name, facts: [], direction: '', sku_originals: rows, length_budget };
    const reply = await invoke('builder.sop_sku_copy', { id, revision, context, request });
    const latest = await invoke('builder.get', { id });
    if (latest.revision !== revision) throw refuse('生成文案时商品内容已变化，请重新生成');

    const candidates = reply.candidates.filter(fits);
    if (candidates.length === 0) throw refuse('生成的文案都超出规格文字的长度限制，请重新生成');
    return { ...reply, candidates, length_budget };
  }

  async function copySku(payload: Payload): Promise<SkuCopyAnswer> {
    const builder_id = requiredText(payload, 'builder_id');
    const action = ACTIONS.find(action => action === (payload.action ?? 'get'));
    if (!action) throw refuse('不支持的规格文案操作');
    const job = linked(builder_id);
    if (job) return linkedAction(job, action, payload);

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

/**
 * No source stands behind these texts but the draft. So what the seller has typed since the last change is an original,
 * too. Otherwise the next prefix would bring the earlier text back.
 */
function followTypedTexts({ sku_copy }: PreparationRecord, form: DraftForm): void {
  if (!sku_copy) return;
  const { applied } = sku_copy;
  const originals = new Map(Object.entries(sku_copy.originals));
  const originalOf = (row: SkuValues, dimension: SkuDimension): string => {
    const text = row[dimension];
    // A new SKU of the same colour has the same original as the others.
    const written = applied.find(({ id }) => id === row.id) ?? applied.find(one => one[dimension] === text);
    const original = written && originals.get(written.id);
    return original ? withoutWords(text, written[dimension], original[dimension]) : text;
  };
  const rows = values(form);
  const typed = rows.map(row => {
    const original = { id: row.id, value1: originalOf(row, 'value1'), value2: originalOf(row, 'value2') };
    return [row.id, original] as const;
  });
  sku_copy.originals = { ...sku_copy.originals, ...Object.fromEntries(typed) };
  sku_copy.applied = rows;
}

/** The text without the words that were written around the original, as far as they are still there. */
function withoutWords(text: string, written: string, original: string): string {
  if (written && text.includes(written)) return text.replace(written, () => original);
  const [head = '', tail, ...more] = original ? written.split(original) : [];
  if (tail === undefined || more.length > 0) return text;
  const starts = text.startsWith(head);
  const ends = text.endsWith(tail);
  // A single character alone may belong to the new text. A word too many does less harm than a lost one.
  const isSure = (words: string) => words.length > 1 || (head !== '' && starts && tail !== '' && ends);
  const start = starts && isSure(head) ? head.length : 0;
  const end = text.length - (ends && isSure(tail) ? tail.length : 0);
  return text.slice(start, Math.max(start, end)) || text;
}
