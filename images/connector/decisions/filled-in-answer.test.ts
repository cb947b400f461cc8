/*
 * Puts one answer into a record text in ten pasted shapes. readFilledIn has to split each text by
 * field, and answerIn has to bring each response to the same list of one image.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerIn, readFilledIn } from './filled-in-answer.ts';

const FIELDS = ['attempt_id', 'response', 'provider_diagnostic', 'task_id', 'evidence'];
const DIAGNOSTIC = '{\r\n    "attempt_id": "of the diagnostic"\r\n  }';
const url = 'https://pictures.example/1.png?key=a&size=2';
const answer = `{\n  "model": "m",\n  "data": [{ "url": "${url}" }]\n}`;

test('an answer is read however it was pasted into the record', () => {
  const pasted = [
    answer,
    JSON.stringify(answer),
    `"${answer}"`,
    `“${answer}”`,
    url,
    `"${url}"`,
    ` “${url}” `,
    `{ "url": "${url}" }`,
    `[{ "url": "${url}" }]`,
    `{ "code": 10000, "data": { "status": "done", "image_urls": ["${url}"] } }`,
  ];
  for (const response of pasted) {
    // The bare quotes inside evidence keep the whole from being JSON in every round, so the fields
    // are read one by one.
    const fields = [
      '"attempt_id": "a1"',
      `"response": ${response}`,
      `"provider_diagnostic": ${DIAGNOSTIC}`,
      '"task_id": ""',
      '"evidence": "客服说"编号一样""',
    ];
    const text = `{\r\n  ${fields.join(',\r\n  ')}\r\n}\r\n`;
    const record = readFilledIn(text, FIELDS);
    assert.deepEqual([record?.attempt_id, record?.task_id], ['a1', ''], response);
    assert.match(String(record?.evidence), /^客服说"编号一样/);
    assert.deepEqual(answerIn(record?.response).data, [{ url }], response);
  }
  // Without its opening brace this is no JSON, and its keys at the margin, model and data, are not
  // among FIELDS.
  assert.equal(readFilledIn(answer.slice(1), FIELDS), undefined);
  for (const nothing of [null, '', '还没有', { error: 'busy' }, { data: [] }])
    assert.deepEqual(answerIn(nothing).data, []);
});
