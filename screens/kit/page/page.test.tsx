/*
 * Puts the parts of a page together as a filtered, polled list and checks what the seller sees
 * after each kind of answer. The first test swaps `answer`, causes a read by the retry button or
 * the mocked clock, and compares the card's text. The second draws the two failure parts alone and
 * records what their buttons pass on.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { ActionButton } from '../actions/index.ts';
import { usePolled } from '../polling.ts';
import { Card, EmptyState, FailedNotice, FailedState, NoMatchState, ReadContent } from './index.ts';

/**
 * Looked up at each read, so a new function takes effect with the next one.
 */
let answer: () => Promise<string[]>;

/** A whole page: a list that the seller filters. */
function ShelfPage() {
  const [red, setRed] = useState(false);
  return (
    <div className="page">
      <Card title="货架" actions={<ActionButton onClick={() => setRed(true)}>只看红色</ActionButton>}>
        <ReadContent name="货架" {...usePolled(5000, () => answer())}>
          {boxes => {
            // The unfiltered list is checked for emptiness first, because an empty shelf also
            // leaves nothing here and would otherwise offer to reset the filter.
            const shown = boxes.filter(box => !red || box.startsWith('红'));
            if (boxes.length === 0) return <EmptyState title="货架还是空的" />;
            if (shown.length === 0)
              return <NoMatchState title="没有符合条件的货架" resetFilter={() => setRed(false)} />;
            return (
              <ul>
                {shown.map(box => (
                  <li key={box}>{box}</li>
                ))}
              </ul>
            );
          }}
        </ReadContent>
      </Card>
    </div>
  );
}

test('a page never takes a read that failed, or is under way, for an empty list', async () => {
  // Only the interval is mocked: `press` needs the real setImmediate to let the read that it
  // started settle.
  mock.timers.enable({ apis: ['setInterval'] });
  // Without focus the polling would set no interval, and the ticks below would read nothing.
  mock.method(document, 'hasFocus', () => true);
  const first = Promise.withResolvers<string[]>();
  answer = () => first.promise;
  const place = document.getElementById('root') as HTMLElement;
  const root = createRoot(place);
  const shows = (...texts: string[]) => {
    // The text of the whole card, once something follows its head. The title and the filter button
    // are then cut off.
    const shown = place.querySelector('header')?.nextElementSibling?.parentElement?.textContent;
    assert.deepEqual(shown?.replace(/^货架只看红色/, ''), texts.join(''));
  };
  const press = async (label: string) => {
    const buttons = [...place.querySelectorAll('button')];
    await act(async () => buttons.find(({ textContent }) => textContent === label)?.click());
    await act(() => new Promise<void>(done => setImmediate(done)));
  };

  await act(async () => root.render(<ShelfPage />));
  shows('正在读取货架…');
  await act(async () => first.reject(new Error('数据库正忙')));
  shows('没能读到货架', '数据库正忙', '重新读取');

  answer = async () => [];
  await press('重新读取');
  shows('货架还是空的');
  answer = async () => ['蓝箱'];
  // Ten ticks of 500 ms reach the 5000 ms that the page asks for.
  await act(async () => mock.timers.tick(5000));
  shows('蓝箱');

  answer = () => Promise.reject(new Error('数据库正忙'));
  await act(async () => mock.timers.tick(5000));
  shows('蓝箱', '货架暂时没有更新', '数据库正忙', '重新读取');
  answer = async () => ['蓝箱'];
  await press('重新读取');
  shows('蓝箱');
  await press('只看红色');
  shows('没有符合条件的货架', '重置筛选');
  await press('重置筛选');
  shows('蓝箱');
  await act(async () => root.unmount());
  mock.timers.reset();
});

test('what reads again can have parameters of its own, and never gets the click', async () => {
  const given: unknown[] = [];
  const retry = (...parameters: unknown[]) => given.push(parameters);
  const place = document.createElement('div');
  const root = createRoot(place);
  await act(async () =>
    root.render(
      <>
        <FailedState title="没能读到货架" reason="" retry={retry} />
        <FailedNotice title="货架没有更新" reason="" retry={retry} />
      </>,
    ),
  );
  for (const button of place.querySelectorAll('button')) await act(async () => button.click());
  // One empty list for each button: the click event was not handed on as a parameter.
  assert.deepEqual(given, [[], []]);
  await act(async () => root.unmount());
});
