/*
 * Keeps collected offers, each under one id in two forms: the whole record, and a short row
 * derived from it. Saving writes both and deleting removes both, so they have to change together.
 * Lists are made from the rows alone, and a single record is read whole.
 */
import { requiredText } from '../../contract/payload.ts';
import type { ListedRow } from '../../contract/sourcing/preview.ts';
import type {
  ListedRecord,
  RecordPage,
  RecordQuery,
  RecordState,
  RecordToSave,
  SourcingRecord,
} from '../../contract/sourcing/records.ts';
import { timestamp } from '../clock.ts';
import type { Kind, Records } from '../database.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';

export const recordCommands = {
  'sourcing1688.records_list': listRecords,
  'sourcing1688.record_get': ({ id }, { records }) => findRecord(records, id),
  'sourcing1688.record_save': saveRecord,
  'sourcing1688.record_delete': ({ id }, { records }) => {
    // Refuses an unknown id before anything is removed.
    findRecord(records, id);
    records.remove(RECORDS, id);
    records.remove(ROWS, id);
  },
} satisfies Answers;

const RECORDS: Kind<SourcingRecord> = { name: 'sourcing_records' };
/** A record holds a whole offer, so lists have rows of their own. */
const ROWS: Kind<Row> = { name: 'sourcing_rows' };

interface Row extends ListedRecord {
  /**
   * Serves to order the queue and is taken off before a row is answered.
   */
  queued_at: string;
}

const USUAL_PAGE = 20;

function findRecord(records: Records, id: string): SourcingRecord {
  const record = records.read(RECORDS, id);
  if (!record) throw refuse('采集记录不存在', 'not_found');
  return record;
}

/**
 * `force_new` and `expected_queue` are about this request and aren't stored with the record.
 */
function saveRecord({ force_new: _, expected_queue: expected, ...sent }: RecordToSave, sidecar: Sidecar) {
  const { records } = sidecar;
  const id = requiredText(sent, 'id');
  const stored = records.read(RECORDS, id);
  // Without a stored record the status is undefined, so a request that expects a queued one is
  // refused. Without an expectation the comparison doesn't matter, and the record is saved.
  const isAsExpected =
    stored?.status === expected?.status && (stored?.payload.queue_run_id ?? '') === expected?.run_id;
  if (expected && !isAsExpected) throw refuse('采集记录状态已变化', 'conflict');
  const updated_at = timestamp(sidecar);
  const record: SourcingRecord = { ...sent, created_at: stored?.created_at ?? updated_at, updated_at };
  records.write(RECORDS, id, record);
  records.write(ROWS, id, rowOf(record));
  return record;
}

function listRecords(query: RecordQuery, { records }: Sidecar): RecordPage {
  const { page = 1, page_size = USUAL_PAGE, status, offer_id } = query;
  const all = records.readAll(ROWS).toReversed();
  // Places are counted among all waiting rows, before filters and pages apply. A row on page 2, or
  // in the list of one offer, still shows its real place.
  const waiting = all.filter(row => row.status === 'queued').toSorted(byQueue);
  const found = all.filter(
    row => (!status || row.status === status) && (!offer_id || row.offer_id === offer_id),
  );
  const items = found
    .slice((page - 1) * page_size, page * page_size)
    .map(({ queued_at: _, ...row }): ListedRecord => {
      const place = waiting.findIndex(({ id }) => id === row.id);
      return place < 0 ? row : { ...row, queue_position: place + 1 };
    });
  // Counts all rows whatever the filters are, unlike `total`, which counts those found.
  const queue_summary: Partial<Record<RecordState, number>> = {};
  for (const { status } of all) queue_summary[status] = (queue_summary[status] ?? 0) + 1;
  return { items, total: found.length, page, page_size, queue_summary };
}

function byQueue(one: Row, other: Row): number {
  // Compared as text, which puts ISO times of the same form in order. A row without a time comes
  // first.
  return one.queued_at < other.queued_at ? -1 : 1;
}

function rowOf({ payload, image_dir: _, updated_at: __, ...record }: SourcingRecord): Row {
  const { generation_stage = '', prepare_error_phase = '', queued_at = '' } = payload;
  // A payload without SKUs gives a row with no thumbnail and with empty cost and price.
  const { images = [], expanded_skus = [] } = payload.skus ? payload : {};
  const sold = expanded_skus.filter(({ active }) => active);
  return {
    ...record,
    thumbnail: images.find(({ status }) => status === 'saved') ?? null,
    cost: rangeOf(sold, 'cost'),
    price: rangeOf(sold, 'price'),
    generation_stage,
    prepare_error_phase,
    queued_at,
  };
}

/** Such as "2.50", or "2.50–4.00". */
function rangeOf(rows: ListedRow[], name: 'cost' | 'price'): string {
  const amounts = rows.flatMap(row => (row[name] === null ? [] : Number(row[name])));
  // The least of no amounts would be Infinity.
  if (amounts.length === 0) return '';
  // Rounding comes before the set drops duplicates, so 2.501 and 2.504 give a single “2.50”.
  return [...new Set([Math.min(...amounts), Math.max(...amounts)].map(amount => amount.toFixed(2)))].join(
    '–',
  );
}
