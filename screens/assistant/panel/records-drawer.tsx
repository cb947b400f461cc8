/*
 * Lists what the assistant remembers in four tabs of one drawer, where rows can be deleted and
 * some can be opened. The caller holds the place, so tabs ask for another one through `go` instead
 * of switching by themselves. Tasks and products come from the polled records that are passed in,
 * while sessions and write jobs come from the assistant's own state. All four tabs share one
 * `deletion`, so their delete buttons are busy together.
 */
import { Drawer, Tabs } from 'antd';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { type AssistantSession, NEW_SESSION } from '../../../contract/assistant.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { useLastOpened } from '../../kit/last-opened.ts';
import { Card, ReadContent } from '../../kit/page/index.ts';
import type { usePolled } from '../../kit/polling.ts';
import { useAssistant, useAssistantPart } from '../assistant-context.ts';
import type { AssistantRecords } from '../records.ts';
import { AgentPlanCard, agentPlanStateLabel } from '../task-card/index.tsx';
import { AgentSessionRunView } from '../write-jobs/index.tsx';
import { RecordList, RecordRow } from './record-list.tsx';
import type { Deletion } from './use-deletion.ts';

/**
 * The drawer is open exactly while its caller holds one of these. `job` matters to the jobs tab
 * alone, and a click on a tab makes a place without it, so coming back to that tab starts with no
 * job chosen.
 */
export interface DrawerPlace {
  tab: 'tasks' | 'products' | 'sessions' | 'jobs';
  /** The id of the job whose details are open. */
  job?: string;
}

interface TabProps {
  /** What the assistant remembers, as it was last read. */
  records: ReturnType<typeof usePolled<AssistantRecords>>;
  deletion: Deletion;
  /** The id of the current product. */
  current: string;
  showProduct(id: string): void;
  place: DrawerPlace;
  /** Without a place, it closes the drawer. */
  go(place?: DrawerPlace): void;
}

/**
 * The type demands an entry for each tab of `DrawerPlace`, so a new tab without one doesn't
 * compile. The order of the entries is the order on screen.
 */
const TABS: Record<DrawerPlace['tab'], { label: string; Content(props: TabProps): ReactNode }> = {
  tasks: { label: '指令任务', Content: TasksTab },
  products: { label: '商品', Content: ProductsTab },
  sessions: { label: '会话', Content: SessionsTab },
  jobs: { label: '写入任务', Content: JobsTab },
};

/** All that the assistant remembers, each with its details. */
export function RecordsDrawer({
  place: opened,
  ...shared
}: Omit<TabProps, 'place'> & { place?: DrawerPlace }) {
  // Whether the drawer is open is decided by `opened`, but its contents are drawn from this value.
  // The two are kept apart on purpose: don't use `place` for the drawer's `open`.
  const place = useLastOpened(opened);
  const { go } = shared;
  return (
    <Drawer
      className="assistant-records"
      title="历史记录"
      size="min(700px, 94vw)"
      open={opened !== undefined}
      onClose={() => go()}
      destroyOnHidden
    >
      {place && (
        <Tabs
          activeKey={place.tab}
          onChange={tab => go({ tab: tab as DrawerPlace['tab'] })}
          destroyOnHidden
          items={Object.entries(TABS).map(([key, { label, Content }]) => ({
            key,
            label,
            children: (
              <div className="page">
                <Content place={place} {...shared} />
              </div>
            ),
          }))}
        />
      )}
    </Drawer>
  );
}

function TasksTab({ records, deletion: { busy, remove } }: TabProps) {
  // Holds the id and not the task, so the open card shows the task as it was last read.
  const [chosen, choose] = useState('');
  return (
    <ReadContent name="任务" {...records}>
      {({ tasks }) => {
        // A chosen task that is no longer in the list gives undefined, and its card goes without
        // the choice being cleared.
        const open = tasks.find(({ id }) => id === chosen);
        return (
          <>
            <RecordList empty={{ title: '还没有任务', text: '要分几步做的事，会先在这里列出来等你确认。' }}>
              {tasks.map(({ id, title, state }) => (
                <RecordRow
                  key={id}
                  name={title}
                  state={agentPlanStateLabel(state)}
                  isOpen={id === chosen}
                  open={() => choose(id)}
                  busy={busy}
                  remove={() => remove({ kind: 'plan', id })}
                />
              ))}
            </RecordList>
            {open && (
              <ChosenTask key={open.id} close={() => choose('')}>
                <AgentPlanCard plan={open} onRefresh={records.read} busy={busy} />
              </ChosenTask>
            )}
          </>
        );
      }}
    </ReadContent>
  );
}

/** Below a long list, the seller would not see what they have chosen. */
function ChosenTask({ close, children }: { close(): void; children: ReactNode }) {
  // The caller keys this component by the task's id. Choosing another task mounts it anew, which
  // is what makes the effect below, with its empty dependencies, scroll again.
  const card = useRef<HTMLElement>(null);
  useEffect(() => {
    // `nearest` scrolls as little as it can, and not at all when the card is already in full view.
    card.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <Card
      ref={card}
      title="任务内容"
      actions={
        <ActionButton
          size="small"
          onClick={() => {
            // The row has to be found before `close`, which clears the choice and with it the
            // `aria-current` mark searched for here. Without the move, the focus would be lost
            // with the button that was pressed.
            const row = card.current?.parentElement?.querySelector<HTMLElement>('[aria-current]');
            row?.focus();
            close();
          }}
        >
          收起
        </ActionButton>
      }
    >
      {children}
    </Card>
  );
}

/**
 * Opening a row makes that product the current one and leaves this drawer for the plan's. Deleting
 * the current product's row also clears the stored choice, which `useDeletion` sees to, so nothing
 * more is needed here.
 */
function ProductsTab({ records, deletion: { busy, remove }, current, showProduct }: TabProps) {
  return (
    <ReadContent name="商品" {...records}>
      {({ products }) => (
        <>
          {products.length > 0 && <p className="hint">删除后助手不再记得它，商品和方案仍会保留。</p>}
          <RecordList empty={{ title: '还没有商品', text: '助手处理过的商品会显示在这里。' }}>
            {products.map(({ id, name }) => (
              <RecordRow
                key={id}
                name={name}
                isOpen={id === current}
                open={() => showProduct(id)}
                busy={busy}
                remove={() => remove({ kind: 'product', id })}
              />
            ))}
          </RecordList>
        </>
      )}
    </ReadContent>
  );
}

/**
 * While the assistant is working, a row can't be opened and says why, but its deletion isn't held
 * back by that. Each deletion names the row's own session, because `remove` would otherwise fill
 * in the id of the session that is open now.
 */
function SessionsTab({ deletion: { busy, remove }, go }: TabProps) {
  const assistant = useAssistant();
  const sessions = useAssistantPart(state => state.sessions);
  const current = useAssistantPart(({ session }) => session?.id);
  const working = useAssistantPart(state => state.working);
  const open = ({ id }: AssistantSession) => {
    // The drawer closes at once and doesn't wait for the session to load.
    go();
    void assistant.openSession(id);
  };
  return (
    <RecordList empty={{ title: '还没有会话', text: '和助手说的话会显示在这里。' }}>
      {sessions.map(session => (
        <RecordRow
          key={session.id}
          name={session.title || NEW_SESSION}
          isOpen={session.id === current}
          open={() => open(session)}
          closedReason={working ? '助手正在处理，请稍候' : undefined}
          busy={busy}
          remove={() => remove({ kind: 'session', id: session.id, session_id: session.id })}
        />
      ))}
    </RecordList>
  );
}

/**
 * The rows get no `open`, so they are plain text; details are opened in the view below, which puts
 * the job's id into the place. A job is deleted with its own `session_id`, whereas the run gives
 * none and so gets that of the current session.
 */
function JobsTab({ deletion: { busy, remove }, place, go }: TabProps) {
  // `run` is a single entry or nothing. It is listed after the jobs, and alone it is enough to
  // show the view below.
  const { jobs, run } = useAssistantPart(({ work }) => work);
  return (
    <>
      <RecordList empty={{ title: '还没有写入任务', text: '要写入的内容会先在这里列出来等你确认。' }}>
        {jobs.map(({ id, session_id, title, status }) => (
          <RecordRow
            key={id}
            name={title}
            state={status}
            busy={busy}
            remove={() => remove({ kind: 'job', id, session_id })}
          />
        ))}
        {run && (
          <RecordRow
            key={run.id}
            name="本次处理"
            state={run.status}
            busy={busy}
            remove={() => remove({ kind: 'run', id: run.id })}
          />
        )}
      </RecordList>
      {(jobs.length > 0 || run) && (
        <AgentSessionRunView busy={busy} job={place.job} openJob={job => go({ tab: 'jobs', job })} />
      )}
    </>
  );
}
