/*
 * Shows how a task stands in one store, as a tag with the details below it. A valid mark by hand
 * turns the tag neutral, adds the marked and the system's state, and hides both the error and the
 * login link. Where links count, the task's own execution is left aside, because each link tells
 * its own error.
 */
import {
  countedExecutions,
  countedLinks,
  type LiveStatus,
  validMark,
} from '../../../contract/task-phases.ts';
import type { ListingTaskRow } from '../../../contract/tasks.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { LOGGED_IN_SINCE } from '../board/missing-logins.ts';
import { LoginLink } from '../login-link.tsx';
import { pageWord, publishedLinks, systemWord, taskStanding } from '../state-words.ts';
import { useBoard } from '../use-board.ts';

/** The state of a task, the seller's own mark, and the reason of a failure. */
export function TaskState({ task, liveStatus }: { task: ListingTaskRow; liveStatus: LiveStatus }) {
  const published = publishedLinks(task, liveStatus);
  // Each link says its own.
  const execution = countedLinks(task, liveStatus).length > 0 ? undefined : liveStatus[task.task_key];
  const marked = validMark(task, liveStatus);
  const { text: standing, tone } = taskStanding(task, liveStatus);
  // The word for the live display status goes first. When there is none, as with an empty
  // display_status, the computed standing is used.
  const text = pageWord(execution?.display_status ?? '') || standing;
  const error = execution?.error ?? '';
  // Looks through the counted executions and not only the task's own key, so a link that lacks a
  // login also brings up the login link here.
  const lacksLogin = useBoard(({ tasksWithoutLogin }) =>
    countedExecutions(task, liveStatus).some(({ task_key }) => tasksWithoutLogin.includes(task_key)),
  );
  // The task's own key is enough, since this only changes how the task's own error is told.
  const hasNewLogin = useBoard(({ tasksWithNewLogin }) => tasksWithNewLogin.includes(task.task_key));
  return (
    <>
      <StatusTag kind={marked ? 'neutral' : tone}>
        {text}
        {published && `（${published}条已发布）`}
        {marked && !text.includes('人工') && '（已处理）'}
      </StatusTag>
      {marked && (
        <>
          <div className="task-secondary">已改为：{marked.status}</div>
          <div className="task-secondary">系统状态：{systemWord(task, liveStatus)}</div>
        </>
      )}
      {/* Once a person has settled it, it calls for nothing more. */}
      {error && !marked && (
        <div className="task-fault" style={{ color: `var(--result-${hasNewLogin ? 'warning' : tone})` }}>
          {hasNewLogin ? LOGGED_IN_SINCE : userErrorText(error)}
        </div>
      )}
      {lacksLogin && !marked && <LoginLink />}
    </>
  );
}
