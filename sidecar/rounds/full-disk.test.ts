/*
 * Runs a round against records whose changes can be made to fail by a flag. Commands go through a
 * wrapped `change` and emitted lines are collected, so what is stored can be compared with what
 * was sent. First the command itself is refused, then the storing of the title, until there is
 * room again.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { SidecarEvent } from '../../contract/events.ts';
import type { MultiLinkPlanState } from '../../contract/rounds/state.ts';
import { openRecords, type Records } from '../database.ts';
import type { Sidecar } from '../sidecar.ts';
import { until } from '../test-process.ts';
import { roundsCommands } from './index.ts';
import { withRound } from './test-round.ts';
import { goOn } from './work-at-once.ts';

test('on a full disk nothing is ordered, and nothing is shown that isn’t stored', async t => {
  const { root, plan_id, end } = await withRound(t);
  await end();
  const stored = await openRecords(join(root, 'runtime/app.db'));
  let isFull = true;
  let refused = 0;
  // The work runs to its end before the error is thrown, so a refused change has already written
  // and `stored.change` has to undo it.
  const change: Records['change'] = work =>
    stored.change(() => {
      const result = work();
      if (!isFull) return result;
      refused += 1;
      throw new Error('database or disk is full');
    });
  const lines: SidecarEvent[] = [];
  const sidecar: Sidecar = {
    root,
    records: { ...stored, change },
    categories: { version: '', tree: {} },
    script: () => ({ step_ms: 0, model_ms: 20, rules: [], emit: [] }),
    emit: line => lines.push(line),
  };
  const send = (action: string) => {
    const work = () => roundsCommands['tasks.multi_link']({ action, plan_id }, sidecar);
    // Reading the state skips `change`, so it works while the disk is full.
    return (action === 'v2_state' ? work() : change(work)) as Promise<{ state: MultiLinkPlanState }>;
  };

  t.mock.method(console, 'error', () => {});
  const { state: before } = await send('v2_state');
  assert.throws(() => send('v2_generate'), /full/);
  // Anything the refused command had set off gets time to run before the states are compared.
  await pause(50);
  assert.deepEqual((await send('v2_state')).state, before);

  isFull = false;
  await send('v2_generate');
  isFull = true;
  // The title is written, but can't be stored.
  const earlier = refused;
  await until(() => refused > earlier);
  goOn(sidecar);
  await pause(50);
  assert.deepEqual(lines, []);
  assert.equal((await send('v2_state')).state.title.links['link-1']?.current_title, '');

  isFull = false;
  goOn(sidecar);
  await until(() => lines.length > 0);
  const { title } = (await send('v2_state')).state;
  // Spreading counts code points, not UTF-16 units.
  assert.equal([...(title.links['link-1']?.current_title ?? '')].length, 30);
  assert.equal(lines.filter(({ type }) => type === 'multi_link.image_request').length, 3);
  // Windows removes no folder with an open file.
  stored.close();
});
