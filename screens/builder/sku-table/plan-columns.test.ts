/*
 * Checks how a recognised candidate is matched to a SKU, when a value is marked as guessed and
 * which data counts as missing. Two helpers build a SKU with the id s1 and an item that carries
 * candidates, so a case spells out little more than the fields it is about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import type { IntakeCandidate } from '../../../contract/products/photo-recognition.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import type { SkuTableItem } from './item.ts';
import { missingData, plannedCells } from './plan-columns.ts';

const sku = (values: Partial<DraftSku>): DraftSku => ({
  ...emptySku('s1'),
  value1: '红',
  ...values,
});
/**
 * Only the path that plannedCells reads is filled, hence the cast.
 */
const item = (...sku_candidates: IntakeCandidate[]) =>
  ({ preparation: { options: { image_intake: { sku_candidates } } } }) as unknown as SkuTableItem;

test('recognised data belongs to a SKU by its id or its row in the template, never by an empty row', () => {
  const seen = { depicted_quantity: { value: 3, source: 'excel' }, depicted_unit: { value: '件' } };
  const known = (candidate: IntakeCandidate, row?: string) =>
    plannedCells(sku({ source_template_row: row }), item({ ...candidate, ...seen })).depicted;
  assert.equal(known({ id: 's1' }), '3 件 资料表');
  assert.equal(known({ id: null, ref_key: 's1' }), '3 件 资料表');
  assert.equal(known({ id: 'other', source_template_row: '7' }, '7'), '3 件 资料表');
  // A filled id outranks ref_key, so the matching ref_key doesn't help here.
  assert.equal(known({ id: 'other', ref_key: 's1' }), '');
  // Both rows are empty and so equal, yet that must not count as a match.
  assert.equal(known({ id: 'other', source_template_row: '' }, ''), '');
});

test('only values that no person has entered are marked for a check', () => {
  const guessed = (source?: string, candidate: IntakeCandidate = {}) => {
    const value = { value: 1, source };
    const provenance = { specification: value, quantity: value, unit: value };
    return Object.values(plannedCells(sku({}), item({ id: 's1', provenance, ...candidate })).guessed);
  };
  assert.deepEqual(guessed('model'), [true, true, true]);
  assert.deepEqual(guessed('excel'), [false, false, false]);
  assert.deepEqual(guessed('user'), [false, false, false]);
  assert.deepEqual(guessed(undefined), [false, false, false]);
  assert.deepEqual(guessed('model', { confirmed: true }), [false, false, false]);
  const source_quantity = { value: 2, source: 'manual', pending: false };
  // “manual” doesn't clear a quantity by itself; pending: false does, and only for this one field.
  assert.deepEqual(guessed('model', { source_quantity }), [true, false, true]);
});

test('missing data is named for each SKU', () => {
  const complete = { source_quantity: 2, source_unit: '件' };
  const rows = [
    sku({ id: 'a', value2: 'L' }),
    sku({ id: 'b', ...complete }),
    sku({ id: 'c', value1: ' ', ...complete, source_unit: ' ' }),
  ];
  // SKU b is complete and gets no line. For a, the specification falls back to value1; for c, a
  // lone space counts as blank.
  assert.deepEqual(missingData(rows), [
    { id: 'a', text: 'SKU 红 / L：缺少 销售数量、单位' },
    { id: 'c', text: 'SKU 默认规格：缺少 单位、规格' },
  ]);
});
