/*
 * Shows the first page: a way to begin a product, the step that runs now, and how many of the last
 * runs ended in which way. The step comes from the shell as a prop, while the runs are read here,
 * once on mounting and again whenever the stage changes. Until a first read succeeds, the
 * counters' place holds a loading text or the failure. After that the last good counts stay on
 * show, and a later failure only adds a notice below them.
 */
import { CheckCircleOutlined, CloseCircleOutlined, QuestionCircleOutlined } from '@ant-design/icons';
import { type ReactNode, Suspense, useCallback, useEffect, useState } from 'react';
import { RUN_FAILED, RUN_PUBLISHED, RUN_UNCONFIRMED, type RunRecord } from '../../../contract/runs.ts';
import { invokeInBackground } from '../../kit/command.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { onlyNewest } from '../../kit/only-newest.ts';
import { LoadingState, SampleNote } from '../../kit/page/index.ts';
import { useSampleStores } from '../../kit/sample-stores.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { RUNS_ICON } from '../menu/menu-entries.tsx';
import { onDemand } from '../on-demand.ts';
import type { Status } from '../running-step.ts';
import './home.css';

/**
 * Both failure parts live in one module. The two loaders may each call this, but a module that has
 * arrived is not fetched again.
 */
const loadStates = () => import('../../kit/page/failed-and-no-match.tsx');
const FailedState = onDemand(async () => (await loadStates()).FailedState);
const BeginButtons = onDemand(async () => (await import('./begin-buttons.tsx')).BeginButtons);
const FailedNotice = onDemand(async () => (await loadStates()).FailedNotice);

interface Counter {
  tone: string;
  label: string;
  icon: ReactNode;
  /**
   * A run may count for more than one counter: the first takes them all. A run with a status that
   * no other counter knows appears only in the total, so the other three needn't add up to it.
   */
  counts(run: RunRecord): boolean;
}

/**
 * Drawn in this order. The tone is the React key and part of the class name, so it must be unique,
 * and the drawing code looks for 'all' to word the total differently.
 */
const COUNTERS: readonly Counter[] = [
  { tone: 'all', label: '运行记录', icon: RUNS_ICON, counts: () => true },
  {
    tone: 'ok',
    label: '已发布',
    icon: <CheckCircleOutlined />,
    counts: run => run.status === RUN_PUBLISHED,
  },
  {
    tone: 'warn',
    label: '待确认',
    icon: <QuestionCircleOutlined />,
    counts: run => run.status === RUN_UNCONFIRMED,
  },
  {
    tone: 'fail',
    label: '失败',
    icon: <CloseCircleOutlined />,
    counts: run => run.status === RUN_FAILED,
  },
];

interface Props {
  /**
   * A new message or progress only changes what is drawn; a new stage also starts a read of the
   * runs.
   */
  event: Status;
  navigate: Navigate;
}

/** What is being done now, and how the last runs ended. */
export function HomePage({ event: { stage, message, progress }, navigate }: Props) {
  // Asked before the runs are read: then it is known whether they have a note above them.
  useSampleStores();
  /** Null until they were read. Zeros would say that nothing was published. */
  const [runs, setRuns] = useState<RunRecord[] | null>(null);
  // Empty after a read that succeeded. It is kept apart from the runs, so that a failed read
  // doesn't take away the counts that are already there.
  const [failure, setFailure] = useState('');
  // The function itself is passed, so React calls it once and all reads of this page share the
  // result. With a new one at each drawing, an older read couldn't learn of a newer one.
  const [reads] = useState(onlyNewest);
  const read = useCallback(async () => {
    // Has to come before the await. If the stage changes twice quickly and the first answer
    // arrives last, that answer is dropped and can't replace the newer counts.
    const isNewest = reads.begin();
    try {
      const runs = await invokeInBackground('runs.list', { limit: 20 }, READ_LIMIT);
      if (!isNewest()) return;
      // An answer without a list counts as no runs. Null would leave the page at its loading text
      // for good.
      setRuns(runs ?? []);
      setFailure('');
    } catch (failure) {
      // A read that was overtaken keeps quiet about its failure too, since the newer one decides
      // what is shown.
      if (isNewest()) setFailure(failureText(failure));
    }
  }, []);
  // The page may stay open while products are published. With each step, a run may have begun or ended.
  useEffect(() => void read(), [read, stage]);

  return (
    <div className="page">
      <section className="panel page-bar controls new-product" aria-label="录入商品">
        <div>
          <b>从一个商品开始</b>
          <p className="hint">选择填好的资料模板和商品照片，约 2 分钟后看到整理好的方案。</p>
        </div>
        <div className="controls-end">
          <Suspense>
            <BeginButtons navigate={navigate} />
          </Suspense>
        </div>
      </section>
      <section className="panel current-step" aria-labelledby="current-step">
        <h2 id="current-step">执行进度</h2>
        <small>当前步骤</small>
        <h4 title={stage}>{stage}</h4>
        <p title={message}>{message}</p>
        <small>完成度</small>
        <div className="progress-line">
          <progress className="progress" aria-label="完成度" max={100} value={progress} />
          <output>{progress}%</output>
        </div>
      </section>
      {!runs ? (
        <section className="panel run-counters-unread">
          {failure ? (
            <Suspense>
              <FailedState title="没能读到运行记录" reason={failure} retry={read} />
            </Suspense>
          ) : (
            <LoadingState text="正在读取运行记录…" />
          )}
        </section>
      ) : (
        <>
          <SampleNote>
            店铺和记录都是示例，商品不会真的上架。装上连接真实店铺的程序后，这里会换成你的店铺。
          </SampleNote>
          <div className="run-counters">
            {COUNTERS.map(({ tone, label, icon, counts }) => {
              // With 20 runs, 15 of them published, the first card reads "最近 20 次" and the second
              // "15 / 20 次". Without runs, each card shows a bare 0, and its bar gets 1 as its
              // maximum, because a progress element needs one above zero.
              const count = runs.filter(counts).length;
              const isTotal = tone === 'all' && count > 0;
              return (
                <section key={tone} className={`panel run-counter run-counter-${tone}`}>
                  <small>
                    {icon}
                    {label}
                  </small>
                  <p>
                    {isTotal && '最近'}
                    <strong>{count}</strong>
                    {isTotal ? '次' : runs.length > 0 && `/ ${runs.length} 次`}
                  </p>
                  <progress className="progress" aria-hidden="true" max={runs.length || 1} value={count} />
                </section>
              );
            })}
          </div>
        </>
      )}
      {failure && runs && (
        <Suspense>
          <FailedNotice title="运行记录暂时没有更新" reason={failure} retry={read} />
        </Suspense>
      )}
    </div>
  );
}
