/*
 * Reads records from a Feishu table and turns the one that the seller picks into facts that still
 * need confirmation. readRecords checks the table's id and fetches the list. takeRecord gets such
 * a list as `found` and either returns it as it is or adds the chosen record to the product and
 * stores the change.
 */
import type { Sent } from '../../contract/commands/on-products.ts';
import { asText, isGiven } from '../../contract/payload.ts';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { SourceRecords } from '../../contract/skus/source-tables.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { changed } from './changes.ts';
import { candidateFacts, requireFewFacts } from './facts.ts';
import { viewProduct } from './product-view.ts';
import type { Services, Step, Work } from './work.ts';

const MOST_RECORDS = 100;
const TABLE_ID = /^tbl\w+$/;

/** Lists the records of a Feishu table, for the seller to choose one. */
export const readRecords: Step<SourceRecords, Sent<'source'>> = async ({ body }, { invoke }) => {
  const { table_id } = body;
  if (typeof table_id !== 'string' || !TABLE_ID.test(table_id))
    throw refuse('飞书表格编号有误，请填写以tbl开头的编号', 400);
  return (await invoke('builder.sop_sources', { table_id, limit: MOST_RECORDS })) as SourceRecords;
};

/** Takes the fields of the chosen record as facts. The seller still has to confirm them. */
export async function takeRecord(
  work: Work<Sent<'source'>>,
  services: Services,
  found: SourceRecords,
): Promise<SourceRecords | ProductView> {
  const { job, draft, body } = work;
  const { preparation } = job;
  // Without a record id the seller is still choosing, so the product stays untouched.
  if (body.record_id === undefined) return found;
  const record = found.records.find(({ record_id }) => record_id === body.record_id);
  if (!record) throw refuse('来源记录不在当前读取结果中');

  const { record_id } = record;
  const table_id = asText(body.table_id);
  const { feishu_name } = await services.invoke('settings.get');
  const label = `${feishu_name || '当前配置飞书'} / ${table_id} · ${record_id}`;
  // The digest becomes part of each fact's source. The same record in the same state is recognised
  // and adds nothing, while an edited one has another digest and adds its facts anew.
  const sha256 = canonicalDigest(record);
  const source = `${label} #${sha256}`;
  if (!preparation.facts.some(fact => fact.source === source)) {
    const given = Object.entries(record.fields).filter(([, value]) => isGiven(value));
    preparation.facts.push(...candidateFacts(Object.fromEntries(given), source));
    // Counted after adding, but before anything is stored here: 95 facts and 6 new fields make 101
    // and are refused, while exactly 100 pass.
    requireFewFacts(preparation.facts);
  }
  preparation.source = label;
  // Updated even when no facts were added, so the product always names the record that was taken
  // last.
  preparation.source_record = { table_id, record_id, sha256, at: new Date().toISOString() };
  await changed(work, draft);
  return viewProduct(services, job, draft);
}
