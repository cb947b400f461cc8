/*
 * Draws the assistant's side panel and holds the state that its parts share: the polled records,
 * the one running deletion, the place in the records drawer, the place in the plan drawer and the
 * current product's id. That id is kept in storage and copied into state, and a
 * `plan-list-changed` event copies it again and reads the records anew. Because the card and the
 * drawer get the same `deletion`, a deletion begun in one makes the other busy too.
 */
import { useEffect, useState } from 'react';
import { ActionButton, useFocusInPlace } from '../../kit/actions/index.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { usePolled } from '../../kit/polling.ts';
import { readStored, SELECTED_PLAN, writeStored } from '../../kit/storage.ts';
import { onWindowEvent } from '../../kit/window-events.ts';
import type { Place } from '../../plan/plan-editor/editor.ts';
import { readRecords } from '../records.ts';
import { CurrentWork } from '../write-jobs/index.tsx';
import { CurrentProduct } from './current-product.tsx';
import { QuietDeleteButton } from './delete-button.tsx';
import { type DrawerPlace, RecordsDrawer } from './records-drawer.tsx';
import { useDeletion } from './use-deletion.ts';
import './panel.css';

const POLL_MS = 4000;

/** What the assistant remembers, the current product, and what it writes now. */
export function AssistantHistoryPanel({ navigate }: { navigate: Navigate }) {
  const records = usePolled(POLL_MS, readRecords);
  const { read } = records;
  // The same `read` that polling uses runs after each deletion, so the lists don't wait up to 4
  // seconds to show it.
  const deletion = useDeletion(read);
  const [place, go] = useState<DrawerPlace>();
  const [details, showDetails] = useState<Place>();
  const [current, choose] = useState(selectedPlan);
  useEffect(
    () =>
      onWindowEvent('plan-list-changed', () => {
        // React takes the function as an updater and stores what it returns, so this reads the
        // storage again.
        choose(selectedPlan);
        void read();
      }),
    [read],
  );

  // The button that removes the current product goes with its card.
  const panel = useFocusInPlace('assistant-panel');

  // No event is fired here, so the state has to be set by hand beside the storage. Storage must
  // agree with it, or the next `plan-list-changed` would bring back the earlier product. The
  // records drawer closes as the plan drawer opens.
  const showProduct = (id: string) => {
    writeStored(SELECTED_PLAN, id);
    choose(id);
    go(undefined);
    showDetails({ part: 'contents' });
  };

  return (
    <aside ref={panel} className="assistant-panel" aria-label="助手记录">
      <section className="panel page-bar controls" aria-label="记录">
        <ActionButton
          size="small"
          onClick={() => {
            // The seller comes for what the assistant has just listed.
            void read();
            go({ tab: 'tasks' });
          }}
        >
          历史记录
        </ActionButton>
        <ActionButton size="small" onClick={() => go({ tab: 'sessions' })}>
          全部会话
        </ActionButton>
        <div className="controls-end steady-buttons">
          <QuietDeleteButton busy={deletion.busy} run={deletion.clear}>
            清空助手记录
          </QuietDeleteButton>
        </div>
      </section>
      {current && (
        <CurrentProduct
          key={current}
          id={current}
          details={details}
          showDetails={showDetails}
          navigate={navigate}
          deletion={deletion}
        />
      )}
      <CurrentWork openJob={({ id }) => go({ tab: 'jobs', job: id })} />
      <RecordsDrawer
        records={records}
        deletion={deletion}
        current={current}
        showProduct={showProduct}
        place={place}
        go={go}
      />
    </aside>
  );
}

/** The seller means the product whose plan is open. Empty when there is none. */
function selectedPlan(): string {
  // A missing entry becomes an empty string, which is falsy, so the panel draws no card.
  return readStored(SELECTED_PLAN) ?? '';
}
