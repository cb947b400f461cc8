/*
 * Renders the whole page over a fake host and checks, state by state, which button an offer gets,
 * which command a click sends and that the refusal appears in its row. Commands with an entry in
 * answers succeed; others are noted in sent and refused. ROWS supplies both the records and what
 * is expected of them. The last part lets one command succeed and follows the focus.
 */
import assert from 'node:assert/strict';
import { after, mock, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { ListedRecord } from '../../contract/sourcing/records.ts';
import { Sourcing1688Page } from './sourcing-page.tsx';

const URL = 'https://detail.1688.com/offer/731245008812.html';
const RETRY = { queue_action: 'retry' };

/**
 * A null button means that the row must have none. Without the third part, the button is checked
 * by its label but not clicked.
 */
type Row = [record: Partial<ListedRecord>, button: string | null, sent?: [type: string, payload: object]];

const ROWS: Row[] = [
  [{ status: 'queued' }, '取消排队', ['skip', { record_id: '0', queue_action: 'cancel' }]],
  [{ status: 'preparing' }, null],
  [{ status: 'generating' }, null],
  [{ status: 'generated', plan_id: 'p' }, '打开方案'],
  [{ status: 'skipped' }, null],
  [{ status: 'needs_review' }, '核对', ['record_get', { id: '5' }]],
  [{ status: 'failed', prepare_error_phase: 'form_save' }, '修改', ['record_get', { id: '6' }]],
  [{ status: 'failed' }, '重新生成', ['generate', { record_id: '7', ...RETRY }]],
  [{ status: 'failed', prepare_error_phase: 'read' }, '打开货源', ['open', { url: URL }]],
];
/**
 * The ids are the positions in ROWS, so the ids in the expected payloads, such as '5' for the
 * sixth row, depend on the order of the rows.
 */
const items = ROWS.map(([record], index) => ({
  id: String(index),
  offer_id: '7',
  source_url: URL,
  title: `商品${index}`,
  plan_id: '',
  failure_reason: '',
  created_at: '2027-01-01T00:00:00Z',
  thumbnail: null,
  cost: '',
  price: '',
  generation_stage: '',
  prepare_error_phase: '',
  ...record,
}));

const answers: Record<string, unknown> = {
  'sourcing1688.records_list': {
    items,
    total: items.length,
    page: 1,
    page_size: 10,
    queue_summary: { queued: 1 },
  },
  'sourcing1688.status': { logged_in: true, awaiting_record_id: '' },
  'sourcing1688.settings_get': { multiplier: 2, image_mode: null, filters: {} },
};
const sent: unknown[] = [];

test('each offer has the button that helps it on, and says why that was refused', async () => {
  mock.method(document, 'hasFocus', () => true);
  const invoke = async (type: string, payload: object) => {
    if (type in answers) return answers[type];
    sent.push([type.replace('sourcing1688.', ''), payload]);
    throw new Error('现在不行');
  };
  Object.assign(window, { listingApp: { invoke, onEvent: () => () => {} } });
  const root = createRoot(document.getElementById('root') as HTMLElement);
  after(() => act(async () => root.unmount()));
  // Waits one turn of the event loop inside act, so that answers which have already resolved are
  // rendered before the next assertion.
  const settle = () => act(() => new Promise<void>(done => setImmediate(done)));
  const plan = { navigate: async () => true, readFirstPage: async () => 'plan-check' as const };
  await act(async () => root.render(<Sourcing1688Page {...plan} />));
  await settle();

  const rows = document.querySelectorAll('tbody tr.ant-table-row');
  for (const [index, [{ status }, name, command]] of ROWS.entries()) {
    const button = rows[index]?.querySelector<HTMLElement>('.row-actions button');
    assert.equal(button?.textContent ?? null, name, status);
    if (!button || !command) continue;
    await act(async () => button.click());
    await settle();
    // The readings that follow a click have entries in answers and are never noted, so the last
    // entry is the command of the button.
    assert.deepEqual(sent.pop(), command);
    assert.match(rows[index]?.textContent ?? '', /现在不行/);
  }

  // A step that has helped takes its button away, but not the seller's place in the list.
  answers['sourcing1688.skip'] = { skipped: true };
  const [queued] = items;
  // The answer for the list holds these same objects, so the reading after the click finds the new
  // status.
  if (queued) queued.status = 'skipped';
  const cancel = rows[0]?.querySelector<HTMLElement>('.row-actions button');
  await act(async () => cancel?.focus());
  await act(async () => cancel?.click());
  await settle();
  assert.match(rows[0]?.textContent ?? '', /已跳过/);
  // A skipped offer has no next step, so the focused button is gone by now and the focus must have
  // moved to something else in the row.
  assert.ok(rows[0]?.contains(document.activeElement));
});
