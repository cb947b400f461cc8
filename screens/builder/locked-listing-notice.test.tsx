/*
 * Checks the notice for a locked listing: which text each phase of publishing gives, and which
 * single next step its button takes. The first test walks through a table of phases on one shared
 * root and presses the button each time. The second feeds in states and phases that the types do
 * not know.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { DraftSummary, Publication } from '../../contract/listings/drafts.ts';
import { testDraft } from '../../contract/listings/test-draft.ts';
import type { TaskPhase } from '../../contract/task-phases.ts';
import type { Listing } from './create-and-start.ts';
import type { DraftEditor } from './draft-editor/index.ts';
import { draftStanding } from './draft-standing.ts';
import { StandingNotice } from './locked-listing-notice.tsx';

const root = createRoot(document.getElementById('root') as HTMLElement);
after(() => act(async () => root.unmount()));

test('a listing is started again only when that can help', async () => {
  const taken: string[] = [];
  // Each step only records its name, so the test can tell which of the two the button has called.
  const step = (name: string) => async () => void taken.push(name);
  const listing = { createAndStart: step('start'), openTasks: step('tasks') } as Partial<Listing> as Listing;
  // Undefined as the phase stands for a draft without a publication, and undefined as the step for
  // a notice without a next button.
  const cases: [phase: TaskPhase | undefined, published: string[], told: RegExp, step: string | undefined][] =
    [
      [undefined, [], /继续执行上架/, 'start'],
      ['waiting', ['ST01'], /1\/2 家店铺已上架：ST01/, 'start'],
      ['failed', ['ST01'], /ST02：余额不足。1\/2 家店铺已上架：ST01/, 'start'],
      // Its stores have only some of the links.
      ['failed', ['ST01', 'ST02'], /2\/2 家店铺已上架.*“多链接任务”里启动或重试/, 'tasks'],
      ['cancelled', ['ST01'], /已取消.*ST01 已上架。.*不会下架/, 'start'],
      ['planned', [], /已计划/, 'tasks'],
      ['running', ['ST02'], /进行中.*1\/2 家店铺已上架：ST02/, 'tasks'],
      ['paused', [], /已暂停/, 'tasks'],
      ['uncertain', ['ST01'], /待确认.*1\/2 家店铺已上架：ST01.*可能已经在店铺里/, 'tasks'],
      ['success', ['ST01', 'ST02'], /已上架到 2 家店铺.*ST01、ST02/, undefined],
    ];
  for (const [phase, published_in, told, expected] of cases) {
    // Every publication carries this failure, but only the failed phase tells it. The reason's own
    // full stop is removed before one is added, hence the single "。" in the expected text.
    const failed_in = [{ store: 'ST02', reason: '余额不足。' }];
    const publication: Publication | undefined = phase && {
      phase,
      published_in,
      published_at: '',
      failed_in,
    };
    // Two target stores give the 2 in "1/2".
    const draft = testDraft({ state: 'ready', form: { store_ids: ['s1', 's2'] }, publication });
    await act(async () =>
      root.render(<StandingNotice draft={draft} busy={false} listing={listing} editor={{} as DraftEditor} />),
    );
    assert.match(document.body.textContent ?? '', told);
    // A ready draft always offers the copy as well, so that button is taken out before the next
    // steps are counted.
    const next = [...document.querySelectorAll('button')].filter(
      ({ textContent }) => !textContent?.includes('复制为新商品'),
    );
    await act(async () => next[0]?.click());
    // Taking the name off the list leaves it empty for the next case. For success there is no
    // button, the click does nothing, and the result is 0 and undefined.
    assert.deepEqual([next.length, taken.pop()], [expected ? 1 : 0, expected], phase);
  }
});

test('of what only a newer sidecar knows, nothing is made up', async () => {
  // The cast lets values through that the types would refuse.
  const further = (state: string, phase: string) =>
    ({ state, publication: { phase, published_in: [], published_at: '' } }) as unknown as DraftSummary;
  assert.equal(draftStanding(further('ready', 'reviewing')).text, '待上架');
  assert.equal(draftStanding(further('归档', 'success')).text, '归档');
  const draft = testDraft({ state: further('归档', '').state });
  await act(async () =>
    root.render(
      <StandingNotice draft={draft} busy={false} listing={{} as Listing} editor={{} as DraftEditor} />,
    ),
  );
  // The notice has no next step for this state, so it renders nothing at all.
  assert.equal(document.getElementById('root')?.textContent, '');
});
