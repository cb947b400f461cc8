import { CheckCircleOutlined, CloseCircleOutlined, QuestionCircleOutlined } from '@ant-design/icons';
import { type ReactNode, Suspense, useCallback, useEffect, useState } from 'react';
import { RUN_FAILED, RUN_PUBLISHED, RUN_UNCONFIRMED, type RunRecord } from '../../../contract/runs.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { onlyNewest } from '../../kit/only-newest.ts';
import { Card, LoadingState } from '../../kit/page/index.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { onDemand } from '../on-demand.ts';
import { RUNS_ICON } from '../pages.tsx';
import type { Status } from '../running-step.ts';
import './home.css';

const loadStates = () => import('../../kit/page/failed-and-no-match.tsx');
const FailedState = onDemand(async () => (await loadStates()).FailedState);
const NewProductButton = onDemand(async () => (await import('./new-product-button.tsx')).NewProductButton);
const FailedNotice = onDemand(async () => (await loadStates()).FailedNotice);

interface Counter {
  tone: string;
  label: string;
  icon: ReactNode;
  counts(run: RunRecord): boolean;
}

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

/** How the last runs ended, and what is being done now. */
export function HomePage({ event: { stage, message, progress } }: { event: Status }) {
  /** Null until they were read. Zeros would say that nothing was published. */
  const [runs, setRuns] = useState<RunRecord[] | null>(null);
  const [failure, setFailure] = useState('');
  const [reads] = useState(onlyNewest);
  const read = useCallback(async () => {
    const isNewest = reads.begin();
    try {
      const runs = await invokeInBackground('runs.list', { limit: 20 }, READ_LIMIT);
      if (!isNewest()) return;
      setRuns(runs ?? []);
      setFailure('');
    } catch (failure) {
      if (isNewest()) setFailure(failureText(failure));
    }
  }, []);
  // The page may stay open while products are published. With each step, a run may have begun or ended.
  useEffect(() => void read(), [read, stage]);

  /** All four counters are about these runs. There may be more. */
  const total = runs?.length ?? 0;

  return (
    <div className="page">
      <section className="panel page-bar controls new-product" aria-label="录入商品">
        <div>
          <b>从一个商品开始</b>
          <p className="hint">选择填好的资料模板和商品照片，大约两分钟后看到整理好的方案。</p>
        </div>
        <div className="controls-end">
          <Suspense>
            <NewProductButton />
          </Suspense>
        </div>
      </section>
      {!runs ? (
        <section className="panel run-counters-unread">
          {failure ? (
            <Suspense>
              <FailedState title="运行记录没有读取成功" reason={failure} retry={read} />
            </Suspense>
          ) : (
            <LoadingState text="正在读取运行记录…" />
          )}
        </section>
      ) : (
        <div className="run-counters">
          {COUNTERS.map(({ tone, label, icon, counts }) => {
            const count = runs.filter(counts).length;
            return (
              <section key={tone} className={`panel run-counter run-counter-${tone}`}>
                <small>
                  {icon}
                  {label}
                </small>
                <p>
                  {tone === 'all' && total > 0 && '最近'}
                  <strong>{count}</strong>
                  {total > 0 && (tone === 'all' ? '次' : `/ ${total} 次`)}
                </p>
                <progress className="progress" aria-hidden="true" max={total || 1} value={count} />
              </section>
            );
          })}
        </div>
      )}
      <Card className="current-step" title="执行进度">
        <div>
          <small>当前步骤</small>
          <h4>{stage}</h4>
          <p>{message}</p>
        </div>
        <div>
          <small>完成度</small>
          <div className="progress-line">
            <progress className="progress" aria-label="完成度" max={100} value={progress} />
            <output>{progress}%</output>
          </div>
        </div>
      </Card>
      {failure && runs && (
        <Suspense>
          <FailedNotice title="运行记录暂时没有更新" reason={failure} retry={read} />
        </Suspense>
      )}
    </div>
  );
}
