/*
 * Opens one job in a modal and lets the seller write or discard exactly the copy on screen.
 * JobDetails keeps that copy in state while the live job keeps coming from the assistant, and
 * Details compares the two through newsOf. As long as they differ, both buttons are blocked until
 * the seller loads the live job with show. The dialog closes after an action that worked, or when
 * another session is opened.
 */
import { Alert } from 'antd';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { AssistantJob } from '../../../../contract/assistant.ts';
import {
  ActionButton,
  ActionModal,
  changeAround,
  RunButton,
  useFocusAfter,
} from '../../../kit/actions/index.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import { FailureAlert } from '../../../kit/failure-alert.tsx';
import { keepEqual } from '../../../kit/keep-equal.ts';
import { SampleTag } from '../../../kit/page/index.ts';
import { useAssistantPart } from '../../assistant-context.ts';
import { type Standing, standingOf } from '../job-state.ts';
import type { WorkAction } from '../use-work-action.ts';
import { writeButton } from '../write-button.ts';
import { Attributes } from './attributes.tsx';
import { Operations } from './operations.tsx';
import './details.css';

interface Props {
  id: string;
  /**
   * Blocks the buttons from outside, in addition to the working flag of the action itself.
   */
  busy: boolean;
  action: WorkAction;
  close(): void;
}

/** All that a job would write. It stays as it was when it was opened, so that the seller agrees only to what they have read. */
export function JobDetails({ id, ...props }: Props) {
  // Looked up again whenever the assistant state changes, and undefined once the job is gone from
  // the list.
  const present = useAssistantPart(({ work }) => work.jobs.find(job => job.id === id));
  const session = useAssistantPart(({ session }) => session?.id);
  // Only the first value of present is taken as the initial state. Later changes reach shown
  // through show alone, so the text can't change under the seller while they read.
  const [shown, show] = useState(present);
  // Covers a dialog that was opened before its job was in the list. Setting state during render is
  // allowed here because the condition turns false as soon as a job is held, so it can't loop.
  if (!shown && present) show(present);

  // Calls the latest close without making it a dependency. The effect below therefore runs when
  // isElsewhere changes, and not whenever the parent passes a new function.
  const leave = useEffectEvent(props.close);
  // Both ids must be known: a job without a session, or a session that isn't loaded yet, doesn't
  // count as elsewhere. A job of s1 while s2 is open does.
  const isElsewhere = Boolean(shown?.session_id && session && session !== shown.session_id);
  useEffect(() => {
    if (isElsewhere) leave();
  }, [isElsewhere]);

  // Hides the details at once in the render that finds another session; the effect then tells the
  // parent to forget the id.
  return shown && !isElsewhere && <Details {...props} job={shown} present={present} show={show} />;
}

interface DetailsProps extends Omit<Props, 'id'> {
  job: AssistantJob;
  /** As it is now. Undefined when it was deleted. */
  present: AssistantJob | undefined;
  /**
   * Replaces the copy on screen, after which newsOf compares against the new one.
   */
  show(job: AssistantJob): void;
}

function Details({ job, present, show, busy, action, close }: DetailsProps) {
  const content = useRef<HTMLElement>(null);
  useFocusAfter();
  // An action under way changes the job itself, for example to 写入中. Without this check, the
  // seller's own click would be announced as news.
  const news = action.working ? undefined : newsOf(job, present);
  const { context, operations, error } = job;
  const { summary, summary_detail, category = [], failure_reason, missing_fields = [], notes = [] } = context;
  const write = writeButton(job);
  // The footer shows it only while its job is the very object held here. After show has put a
  // newer object in place, an old failure no longer matches and disappears.
  const { failure } = action;
  // Shared by the discard and write buttons, so neither can act on a copy that differs from the
  // live job.
  const closed = {
    disabled: busy || action.working || news !== undefined,
    disabledReason: news ? '请先查看最新内容' : '正在处理，请稍候',
  };
  // React empties the ref when the section is unmounted, so a late answer doesn't call close for a
  // dialog that is already gone. An action that failed resolves to false and leaves the dialog
  // open, where its failure can be read.
  const closeAfter = async (done: Promise<boolean>) => {
    // The seller may have closed it, and be somewhere else.
    if ((await done) && content.current) close();
  };
  return (
    <ActionModal
      open
      width={1000}
      title={
        <>
          {job.title || '写入明细'} <SampleTag />
        </>
      }
      footer={null}
      onCancel={close}
      // A seller who presses Enter at once has not read what will be written.
      afterOpenChange={() =>
        content.current?.closest('.ant-modal')?.querySelector<HTMLElement>('.ant-modal-close')?.focus()
      }
    >
      <section ref={content} className="job-details">
        <p>{[summary, summary_detail, category.join(' → ')].filter(Boolean).join('\u3000')}</p>
        <Alert
          {...(news ?? standingOf(job))}
          showIcon
          action={
            news &&
            present && (
              <ActionButton
                size="small"
                icon={null}
                onClick={({ currentTarget }) => changeAround(currentTarget, () => show(present))}
              >
                查看最新内容
              </ActionButton>
            )
          }
        />
        {failure_reason && <Alert type="error" showIcon title={userErrorText(failure_reason)} />}
        {context.store_scope && <p>只处理“{context.store}”，不影响其他店铺。</p>}
        {missing_fields.length > 0 && (
          <Alert type="warning" showIcon title={`必填待补充：${missing_fields.join('、')}`} />
        )}
        {notes.map(note => (
          <p key={note}>{note}</p>
        ))}
        {context.attributes && context.attributes.length > 0 && <Attributes rows={context.attributes} />}
        <Operations rows={operations} />
        {error && <Alert type="error" showIcon title={userErrorText(error)} />}
        {(write || job.status === '待写入') && (
          <footer>
            {failure?.job === job && !news && <FailureAlert failure={failure.text} />}
            <div className="controls">
              {job.status === '待写入' && (
                <RunButton
                  size="large"
                  uiRole="delete"
                  icon={null}
                  {...closed}
                  run={() => closeAfter(action.discard(job))}
                >
                  放弃本次写入
                </RunButton>
              )}
              {write && (
                <div className="controls-end">
                  <RunButton
                    size="large"
                    uiRole="primary"
                    {...closed}
                    run={() => closeAfter(action.write(job))}
                  >
                    {write}
                  </RunButton>
                </div>
              )}
            </div>
          </footer>
        )}
      </section>
    </ActionModal>
  );
}

/** What has become of a job since it was opened. */
function newsOf(job: AssistantJob, present: AssistantJob | undefined): Standing | undefined {
  // Comes first, as the checks below read fields of present.
  if (!present) return { type: 'warning', title: '这条任务已经删除，不会再写入。' };
  // Getting the old object back from keepEqual is taken as the sign that nothing has changed.
  if (keepEqual(job, present) === job) return undefined;
  // Checked before the status, because changed content matters more to a decision. If the revision
  // goes from 1 to 2 and the status changes as well, the seller is told about the content.
  if (present.revision !== job.revision || present.digest !== job.digest)
    return { type: 'warning', title: '要写入的内容有变化。请先查看最新内容，再决定。' };
  if (present.status !== job.status)
    return { type: 'warning', title: `这条任务现在是“${present.status}”。请先查看最新内容。` };
  // What remains is a difference outside revision, digest and status, such as the state of a
  // single operation.
  return { type: 'info', title: '这条任务有新的进度。' };
}
