/*
 * Shows the last product handed over for listing, with a line of progress that changes its form as
 * the work goes on. HandoffProgress passes the hand-off, the task rows, the live status, the check
 * results and the new logins to HandoffProgressList. It then picks one of three views: a notice
 * that can be closed, a loading text, or a list of steps or stores. All three reserve the same
 * height, so the card doesn't jump when one replaces another. Each part of the list finds out for
 * itself whether the login link belongs behind it.
 */
import { EditOutlined, HistoryOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { useId } from 'react';
import type { ProductTaskRow } from '../../contract/task-phases.ts';
import { ActionButton, changeAround } from '../kit/actions/index.ts';
import { invokeCommand } from '../kit/command.ts';
import { SampleNote } from '../kit/page/index.ts';
import { type HandoffState, handoffTaskKeys, type TaskHandoff } from '../kit/task-handoff.ts';
import { TaskThumbnail, useTaskThumbnails } from '../kit/thumbnails.tsx';
import type { BoardState } from './board/index.ts';
import { LoginLink } from './login-link.tsx';
import { type HandoffLine, HandoffProgressList } from './start/handoff-progress.ts';
import { useBoard, useTaskBoard } from './use-board.ts';
import './handoff-card.css';

/** The product that the listing builder has handed over last, and how far each of its stores is. */
export function HandoffCard() {
  const { navigate, openDraft } = useTaskBoard();
  const titleId = useId();
  const handoff = useBoard(state => state.shownHandoff);
  const product = useBoard(state => state.products[handoff?.product_record_id ?? '']?.row);
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on each render, with or without a hand-off.
  if (!handoff) return null;

  // The product may not be among the loaded ones yet. The title then falls back to the code and at
  // last to a fixed word, so the heading that names the section is never empty.
  const title = product?.商品标题 || product?.商品编码 || '上架进度';
  return (
    <section className="panel handoff-card" aria-labelledby={titleId}>
      <FirstImage product={product} publishDate={handoff.publish_date} />
      <div className="handoff-product">
        <h2 id={titleId} title={title}>
          {title} <small>{product?.商品编码}</small>
        </h2>
        <HandoffProgress handoff={handoff} />
        <SampleNote>
          这些店铺是示例，商品不会真的上架。装上连接真实店铺的程序后，才会发到你的店铺。
        </SampleNote>
      </div>
      <div className="handoff-actions">
        <ActionButton
          type="text"
          size="small"
          icon={<EditOutlined />}
          onClick={() => void openDraft(handoff.item_id)}
        >
          返回商品填写
        </ActionButton>
        <ActionButton
          type="text"
          size="small"
          icon={<HistoryOutlined />}
          onClick={() => void navigate('runs')}
        >
          查看运行记录
        </ActionButton>
      </div>
    </section>
  );
}

function FirstImage({ product, publishDate }: { product?: ProductTaskRow; publishDate: string }) {
  // The hook takes a list and has to run even without a product, so a missing product becomes an
  // empty list instead of an early return.
  const firstImageOf = useTaskThumbnails(product ? [product] : [], invokeCommand, `${publishDate}:handoff`);
  return <TaskThumbnail image={product && firstImageOf(product)} />;
}

/** In these states, the page goes on by itself. */
const AT_WORK: readonly HandoffState[] = ['prepared', 'consumed', 'starting'];
const STORES_OF_LINE = 6;

/** First the steps of the hand-off, then its stores. What the seller has to know takes the same place. */
function HandoffProgress({ handoff }: { handoff: TaskHandoff }) {
  const board = useTaskBoard();
  const startNotice = useBoard(state => state.handoffNotice);
  const taskRows = useBoard(state => state.taskRows) ?? [];
  const liveStatus = useBoard(state => state.liveStatus);
  const precheckResults = useBoard(state => state.precheckResults);
  const tasksWithNewLogin = useBoard(state => state.tasksWithNewLogin);
  // Both the tasks and their live status must have been read. This looks at the raw state, because
  // the fallback to an empty list above makes unread tasks look the same as none.
  const isRead = useBoard(state => state.taskRows !== null && state.liveStatusRead);
  const readFailure = useBoard(state => state.taskReadFailure || state.liveReadFailure);

  const { steps, stores, result, reason, begun } = HandoffProgressList(
    handoff,
    taskRows,
    liveStatus,
    precheckResults,
    tasksWithNewLogin,
  );
  // Eight stores make two lines, so the minimum height is "2lh", two line heights.
  const storeLines = linesOf(stores, reason);
  // Room for the stores is there before they are.
  const style = { minHeight: `${storeLines.length}lh` };

  const atWork = AT_WORK.includes(handoff.state);
  // Once the stores have begun, a notice about the start is out of date and is dropped. Before
  // that it becomes an alert if the hand-off has come to rest, or takes the place of the result
  // text while it is still at work.
  const notice = begun ? '' : startNotice;
  if (notice && !atWork)
    return (
      <Alert
        className="handoff-progress"
        style={style}
        type={result.tone === 'warning' ? 'warning' : 'info'}
        showIcon
        closable={{
          // Clearing handoffNotice in the board is what removes the alert for good: the next
          // render has no notice and goes on to the views below.
          onClose: ({ currentTarget }) =>
            changeAround(currentTarget, () => board.change({ handoffNotice: '' })),
        }}
        title={<span title={notice}>{notice}</span>}
      />
    );

  // The state alone isn't enough: one of the steps must also have the 'info' tone. While that
  // holds, the steps are shown without waiting for the tasks to be read.
  const preparing = atWork && steps.some(({ tone }) => tone === 'info');
  // Stores that have the product already would seem to wait for it.
  if (!isRead && !preparing)
    return (
      <p className="handoff-progress" style={style}>
        <span className="appears-late">{readFailure ? '没能读到上架进度' : '正在读取上架进度…'}</span>
      </p>
    );
  // While preparing, the steps form a single line; afterwards there is one line for each group of
  // stores. The overall result stands only at the start of the first line.
  return (
    <ul className="handoff-progress" style={style} aria-live="polite" aria-label="方案连续进度">
      {(preparing ? [steps] : storeLines).map((line, index) => (
        <li key={index}>
          {index === 0 && (
            <strong className="handoff-result" data-tone={result.tone}>
              {notice || result.text}
            </strong>
          )}
          {line.map(part => (
            <Part key={part.task ?? part.label} {...part} />
          ))}
        </li>
      ))}
    </ul>
  );
}

/** The reason why a hand-off has stopped stands behind its last store. */
function linesOf(stores: readonly HandoffLine[], reason?: HandoffLine): HandoffLine[][] {
  // Fourteen stores give lines of 6, 6 and 2. The reason is added to the last line even if that is
  // full, so a line can hold seven parts.
  const lines: HandoffLine[][] = [];
  for (let first = 0; first < stores.length; first += STORES_OF_LINE)
    lines.push(stores.slice(first, first + STORES_OF_LINE));
  // slice has made new arrays, so this push leaves the caller's stores unchanged. Without stores
  // there is no last line, and the reason is left out.
  if (reason) lines.at(-1)?.push(reason);
  return lines;
}

function Part({ label, text, tone, task, storeName }: HandoffLine) {
  // Steps have no task. Without the check for undefined they would equal the undefined that
  // lastWithoutLogin returns when no login is missing, and each would show a link.
  const needsLogin = useBoard(state => task !== undefined && task === lastWithoutLogin(state));
  return (
    <>
      <span className="handoff-part" data-tone={tone} title={`${storeName ?? label}：${text}`}>
        {label} <b>{text}</b>
      </span>
      {needsLogin && <LoginLink />}
    </>
  );
}

/** One link leads to the logins of all stores. */
function lastWithoutLogin({ shownHandoff, tasksWithoutLogin }: BoardState): string | undefined {
  // If the hand-off has the tasks a, b and c, and a and b lack a login, this gives b. The link
  // then stands once, behind the last store that needs it.
  return shownHandoff
    ? handoffTaskKeys(shownHandoff).findLast(key => tasksWithoutLogin.includes(key))
    : undefined;
}
