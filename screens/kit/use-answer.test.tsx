/*
 * Checks useAnswer through a component that prints the content, and ' …' while reading, with
 * promises that the test resolves by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { useAnswer } from './use-answer.ts';

test('what is known about a product stays until more of it is read, and is never shown for another one', async () => {
  const root = createRoot(document.getElementById('root') as HTMLElement);
  let answer: (photos: string) => void = () => {};
  // Each call replaces `answer`, so it resolves the latest question.
  const ask = () => new Promise<string>(resolve => (answer = resolve));
  function Photos({ product, count }: { product: string; count: number }) {
    const { content = '-', reading } = useAnswer(`${product} ${count}`, ask, product);
    return `${content}${reading ? ' …' : ''}`;
  }
  const shows = async (product: string, count: number) => {
    await act(async () => root.render(<Photos product={product} count={count} />));
    return document.getElementById('root')?.textContent;
  };
  assert.equal(await shows('杯', 1), '- …');
  answer('杯 1');
  // The same props ask nothing new; this act only lets the resolved answer arrive.
  assert.equal(await shows('杯', 1), '杯 1');
  assert.equal(await shows('杯', 2), '杯 1 …');
  answer('杯 2');
  assert.equal(await shows('杯', 2), '杯 2');
  // The subject has changed, so the old content is hidden at once, before any answer.
  assert.equal(await shows('盒', 2), '- …');
  await act(async () => root.unmount());
});
