import { randomUUID } from 'node:crypto';
import type { Sent } from '../../../contract/commands/on-products.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import type { ProductView } from '../../../contract/products/listing-jobs.ts';
import type { SkuMapping } from '../../../contract/skus/skus-from-tables.ts';
import type { LiveTable, RefreshPreview, RefreshProposal } from '../../../contract/skus/source-tables.ts';
import { bytesDigest, canonicalDigest } from '../../../platform/digest.ts';
import { messageOf } from '../../../platform/failure.ts';
import { removeIfPresent, replaceFile } from '../../../platform/files.ts';
import { keepPreview } from '../../../platform/preview-tokens.ts';
import { refuse } from '../../../platform/refusal.ts';
import { read } from '../../../skus/tables/sop-snapshot/index.ts';
import { prepare } from '../../../skus/tables/sop-source-refresh.ts';
import { columns } from '../../../skus/tables/sop-source-skus/index.ts';
import { changed } from '../changes.ts';
import { attachmentPath, jobFolder } from '../files/job-files.ts';
import { viewProduct } from '../product-view.ts';
import type { ProductJob } from '../record.ts';
import type { Services, Step, Work } from '../work.ts';
import { findTable, type RefreshedTable, readTable, type TableAttachment, versionsOf } from './table-file.ts';

/** A refresh that the seller has seen, and may confirm while everything stays the same. */
export interface ShownRefresh {
  /** Of the product, its source table and the live table. */
  digest: string;
  expires: number;
}

/** A source table with its live values. */
interface LiveReading extends RefreshProposal {
  table: TableAttachment;
  /** Changes with the product, the source table, and the live table. */
  digest: string;
}

const LARGEST_TABLE = 20 * 1024 * 1024;
const SHOWN_FOR_MS = 5 * 60_000;

/** Finds all SKUs of a source table again in its live table. */
export const readLiveTable: Step<LiveReading, Sent<'refresh_source'>> = async (
  { job, draft, body },
  { root, invoke },
) => {
  const table = findTable(job, body.attachment_id);
  const snapshot = read(await readTableOrEarlier(root, job, table));
  const source_url = snapshot.sku_source_url;
  const table_id = URL.parse(source_url)?.searchParams.get('table') ?? '';
  if (body.table_id !== undefined && body.table_id !== table_id)
    throw refuse('所选表格不是这份快照的来源表，请重新选择');

  const live = (await invoke('builder.sop_sources', { source_url, table_id }).catch(error => {
    throw refuse(`来源读取失败，旧快照未更新：${messageOf(error)}`);
  })) as LiveTable;
  const proposal = prepare(snapshot, live);
  const { read_at, ...source } = live.source;
  const product = [job.id, job.preparation.revision, draft.revision, table.id, table.sha256];
  return { ...proposal, table, digest: canonicalDigest([product, live.fields, live.records, source]) };
};

/** Shows the live values of a source table. With the token of such a preview, the product takes them over. */
export async function refreshSource(
  work: Work<Sent<'refresh_source'>>,
  services: Services,
  reading: LiveReading,
): Promise<RefreshPreview | ProductView> {
  const { token, confirm_source } = work.body;
  const { shownRefreshes } = services;
  if (token === undefined) return showRefresh(work, services, reading);
  const shown = shownRefreshes.get(token);
  if (!shown || shown.expires < Date.now()) throw refuse('刷新预览已过期，请重新预览');
  if (shown.digest !== reading.digest) throw refuse('来源或商品已变化，请重新预览后再确认');
  if (confirm_source !== true) throw refuse('请先核对并确认来源，再更新快照');
  await applyRefresh(work, services, reading);
  shownRefreshes.delete(token);
  return viewProduct(services, work.job, work.draft);
}

/** The file of a refreshed table may be lost. Then the table that it was made from still names the same SKUs. */
async function readTableOrEarlier(root: string, job: ProductJob, table: Attachment): Promise<unknown> {
  const earlier = job.preparation.attachments.find(({ id }) => id === table.refreshed_from);
  const content = readTable(root, job, table);
  return earlier ? content.catch(() => readTableOrEarlier(root, job, earlier)) : content;
}

function showRefresh(
  { job, draft }: Work,
  { shownRefreshes }: Services,
  { source, matched, proposed_mapping, digest }: LiveReading,
): RefreshPreview {
  const token = keepPreview(shownRefreshes, { digest, expires: Date.now() + SHOWN_FOR_MS });
  const bound = new Set(draft.form.skus.map(({ source_sku_code }) => source_sku_code));
  return {
    kind: 'source_refresh_preview',
    token,
    source,
    matched: matched.filter(({ sku }) => bound.has(sku)),
    matched_total: matched.length,
    proposed_mapping,
    previous_mapping: job.preparation.workflow?.mapping ?? {},
    notice: '只读预览，尚未修改快照、任务或飞书',
  };
}

/**
 * The live values become a new source table beside the seller's own, in place of those that were taken over before. The
 * files of those stay: orders name them. After a failure, everything is as it was.
 */
async function applyRefresh(
  work: Work,
  { root }: Services,
  { table, snapshot, source, matched, proposed_mapping }: LiveReading,
): Promise<void> {
  const { job, draft } = work;
  const { preparation } = job;
  const { attachments, workflow, matrix, pricing } = preparation;
  const versions = versionsOf(attachments, table.id);
  const [original = table, ...replaced] = versions;
  const others = attachments.filter(file => !replaced.includes(file));
  const bytes = Buffer.from(JSON.stringify(snapshot));
  if (bytes.length > LARGEST_TABLE) throw refuse('来源表超过 20 MB，旧快照未更新');

  const id = randomUUID();
  const from = original.id;
  const at = new Date().toISOString();
  const attachment: RefreshedTable = {
    id,
    name: `来源表-${source.table_id}.json`,
    relative: `inputs/${id}.json`,
    sha256: bytesDigest(bytes),
    at,
    status: '已从飞书更新，待核对计价',
    error: '',
    refreshed_from: from,
    snapshot: {
      ...table.snapshot,
      columns: columns(snapshot),
      source_schema: snapshot.source_schema,
      source_info: source,
    },
  };
  const mapping = { ...workflow?.mapping, ...proposed_mapping } as SkuMapping;
  preparation.attachments = [...others, attachment];
  preparation.workflow = { ...workflow, snapshot: id, mapping };
  if (matrix && 'version' in matrix && versions.some(({ id }) => id === matrix.source_attachment_id)) {
    matrix.source_attachment_id = id;
    matrix.source_hash = attachment.sha256;
    matrix.mapping = { ...matrix.mapping, ...proposed_mapping };
  }
  preparation.pricing = { ...pricing, confirmed: false };
  delete preparation.matrix_preview;
  delete preparation.sku_copy_preview;
  preparation.source_refresh = { at, from, to: id, source, matched, needs_pricing_review: true };

  const path = attachmentPath(jobFolder(root, job.id), attachment);
  try {
    await replaceFile(path, bytes);
    await changed(work, draft);
  } catch (error) {
    await removeIfPresent(path).catch(() => {});
    throw error;
  }
}
