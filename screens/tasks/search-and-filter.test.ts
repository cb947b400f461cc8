/*
 * Runs one table of filters over three products: one waiting, one with a failed task, one
 * published. The live status passed in is empty, so the phases come from the rows alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProductTaskRow } from '../../contract/task-phases.ts';
import type { ListingTaskRow } from '../../contract/tasks.ts';
import { filterTaskRows, type RowFilters } from './search-and-filter.ts';

const task = (store_record_id: string, fields: Partial<ListingTaskRow> = {}) =>
  ({
    store_record_id,
    status: '待上架',
    任务状态: fields.status,
    manual_state: null,
    ...fields,
  }) as ListingTaskRow;
/**
 * The first item also supplies the product's own fields, so a 任务编号 given to the first task is what
 * the results are compared by.
 */
const product = (chosen: string[], ...items: [ListingTaskRow, ...ListingTaskRow[]]): ProductTaskRow => ({
  ...items[0],
  completion_store_ids: chosen,
  items,
});
const DONE = { status: '已发布' };

test('the list shows what matches every filter, and finished products only on request', () => {
  const rows = [
    product(['a'], task('a', { 任务编号: 'T-1', product_code: 'SP-ab1' })),
    product(['a', 'b'], task('a', { 任务编号: 'T-2', status: '发布失败' }), task('b')),
    product(['a'], task('a', { 任务编号: 'T-3', 商品标题: '置物架', ...DONE })),
  ];
  // ' sp-AB ' finds SP-ab1 because the query is trimmed and both sides are lowercased. '置物' alone
  // finds nothing, since its one match, T-3, is published and no phase asks for that.
  const cases: [filters: RowFilters, wanted: string[]][] = [
    [{}, ['T-1', 'T-2']],
    [{ phase: 'success' }, ['T-3']],
    [{ phase: 'failed' }, ['T-2']],
    [{ store: 'b' }, ['T-2']],
    [{ query: ' sp-AB ' }, ['T-1']],
    [{ query: '置物', phase: 'success' }, ['T-3']],
    [{ query: '置物' }, []],
  ];
  for (const [filters, wanted] of cases)
    assert.deepEqual(
      filterTaskRows(rows, filters, {}).map(row => row.任务编号),
      wanted,
      JSON.stringify(filters),
    );
});
