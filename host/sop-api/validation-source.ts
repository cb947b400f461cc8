import type { Payload } from '../../contract/commands/index.ts';
import type { Draft } from '../../contract/listings/drafts.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import type { SourceCapture } from '../../contract/rounds/frozen-source.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { currentMatrix } from '../../workbench/preparation/readiness.ts';
import { capture } from '../../workbench/rounds/multi-link-freeze-source.ts';
import { readChecked } from './approval.ts';
import { readDraft } from './draft.ts';
import { type BindAnswer, bindAnswer, bindInTurn, requireLendable } from './prepare-bind.ts';
import type { Service } from './service.ts';

/*
 * One product whose record is created only to try out a round with real data. There is never a second one, whatever becomes of
 * the first.
 */

interface ValidationSource extends BindAnswer {
  prepare_only: true;
  /** It was there already. */
  idempotent?: true;
  source_capture?: SourceCapture;
}

interface ValidationStatus extends Partial<BindAnswer> {
  ready: boolean;
  reason: string;
  prepare_only?: true;
  idempotent?: true;
  builder_id?: string;
  /** Of the draft. */
  revision?: number;
}

const ONLY_ONE = 'staging validation仅允许创建一条Feishu任务';
const SHARED_TURN = 'validation-source';

/** Creates the record of the validation source, or returns the one that it has. `confirmed` has to be true. */
export function prepareValidationSource(
  service: Service,
  id: string,
  body: Payload,
): Promise<ValidationSource> {
  const { jobs, preparation } = service;
  // Jobs don't wait for each other. In one turn for all, no second one can find that there is no source yet.
  return jobs.inTurn(SHARED_TURN, () =>
    preparation.jobs.inTurn(id, async save => {
      const known = jobs.get(id);
      if (known.validation_source) {
        if (isUnclear(known)) throw refuse('验证来源创建结果未知，请先核对Feishu记录；禁止重试');
        return { ...bindAnswer(known), prepare_only: true, idempotent: true };
      }
      requireEligible(service, known);
      const bound = await bindInTurn(service, id, body, save, {
        examine: requireSourced,
        notes: { validation_source: true, validation_pending: true },
      });
      const job = preparation.jobs.get(id);
      const source_capture = capture(job, await readDraft(service, job));
      const stage = '已创建Feishu验证来源，等待V2身份绑定';
      await save({ validation_pending: false, stage });
      return { ...bound, stage, prepare_only: true, source_capture };
    }),
  );
}

/** Whether a job is the validation source, or could become it. It never fails: `reason` says what speaks against it. */
export async function validationSourceStatus(service: Service, id: string): Promise<ValidationStatus> {
  try {
    const job = service.preparation.jobs.get(id);
    if (job.validation_source) return statusOfSource(job);
    requireEligible(service, job);
    const { state, builder_id } = job;
    const draft = await readChecked(service, job);
    requireLendable(service, job, draft);
    requireSourced(job, draft);
    const { revision } = draft;
    const reason = '可执行prepare-only验证来源';
    return { ready: true, reason, id, state, builder_id, revision, prepare_only: true };
  } catch (error) {
    return { ready: false, reason: messageOf(error) };
  }
}

function statusOfSource(job: ListingJob): ValidationStatus {
  if (isUnclear(job)) {
    const reason = '验证来源创建结果未知或身份未完成，请核对Feishu记录；禁止重试';
    return { ready: false, reason, id: job.id, prepare_only: true };
  }
  return { ready: true, reason: '验证来源已创建', ...bindAnswer(job), prepare_only: true, idempotent: true };
}

function isUnclear({ validation_pending, bind_pending, state, record_id }: ListingJob): boolean {
  return Boolean(validation_pending || bind_pending || state !== 'bind_ready' || !record_id);
}

/** Fails when there is a source already. A product that was bound for its own rounds can't become it either. */
function requireEligible({ jobs }: Service, { state }: ListingJob): void {
  if (jobs.all().some(job => job.validation_source)) throw refuse(ONLY_ONE);
  if (state !== 'checked') throw refuse('SOP任务尚未完成预检');
}

/** Fails unless each SKU still comes from the source table that the seller has applied. */
function requireSourced({ preparation = {} }: ListingJob, { form }: Draft): void {
  const matrix = currentMatrix(preparation);
  const { spu_codes = [], mapping, source_hash } = matrix ?? {};
  const table = preparation.attachments?.find(({ id }) => id === matrix?.source_attachment_id);
  const codes = new Set(matrix?.rows.map(row => row.source_sku_code));
  const holds =
    matrix?.ready &&
    spu_codes.length > 0 &&
    table?.snapshot &&
    table.sha256 === source_hash &&
    matrix.scope_digest === writtenDigest([spu_codes, mapping, table.sha256]) &&
    form.skus?.every(({ source_sku_code }) => source_sku_code && codes.has(source_sku_code));
  if (!holds) throw refuse('M4来源矩阵未ready或来源映射已变化');
}
