/*
 * Shows one job from the shared assistant state on a card, or two hints when there is no job to
 * show. currentJob picks the job, its status selects the sentence that News writes and the look of
 * the button, and a click hands the whole job to openJob, so the caller decides how the details
 * open.
 */
import type { AssistantJob } from '../../../contract/assistant.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { ListTime } from '../../kit/list-time.tsx';
import { Card, SampleTag } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { useAssistantPart } from '../assistant-context.ts';
import { currentJob, progressOf } from './job-state.ts';

/** What the assistant writes now or waits for, with one button that leads to it. Beside the conversation. */
export function CurrentWork({ openJob }: { openJob(job: AssistantJob): void }) {
  const job = useAssistantPart(({ work }) => currentJob(work));
  const working = useAssistantPart(state => state.working);
  if (!job)
    return (
      <Card className="current-work" title="本次处理">
        <p className="hint">{working ? '正在处理本次指令…' : '没有正在处理的内容'}</p>
        <p className="hint">需要你确认时，会显示在这里。</p>
      </Card>
    );
  // In these three statuses the job stands still until the seller acts, so the button gets the
  // functional role instead of the small size. When it is false, data-warning becomes undefined,
  // which drops the attribute; React would write a plain false out as text.
  const waits = job.status === '待写入' || job.status === '待核验' || job.status === '失败';
  return (
    <Card
      className="current-work"
      title="本次处理"
      note={
        <>
          <StatusTag status={job.status} /> <SampleTag />
        </>
      }
    >
      <strong>{job.title}</strong>
      <p className="hint" data-warning={waits || undefined}>
        <News job={job} />
      </p>
      <ActionButton
        {...(waits ? { uiRole: 'functional' } : { size: 'small' })}
        icon={null}
        onClick={() => openJob(job)}
      >
        查看明细
      </ActionButton>
    </Card>
  );
}

function News({ job }: { job: AssistantJob }) {
  // With five operations, two of them 已完成, this reads 已写入 2/5.
  const written = `已写入 ${progressOf(job)}`;
  switch (job.status) {
    case '待写入':
      return `请核对 ${job.operations.length} 处修改，确认后才会写入。`;
    case '写入中':
      return `${written}。可以先去其他页面，不会中断。`;
    case '待核验':
      return `请先核对，再继续。${written}。`;
    case '失败':
      return `没有全部写入。${written}。`;
    // Takes 已完成, 已取消 and 已替代, which currentJob returns only when no unfinished job is left. An
    // empty finished_at leaves out both the dot and the time.
    default:
      return (
        <>
          {written}
          {job.finished_at && (
            <>
              {' · '}
              <ListTime time={job.finished_at} />
            </>
          )}
        </>
      );
  }
}
