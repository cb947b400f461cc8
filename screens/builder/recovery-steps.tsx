/*
 * Offers the steps of creating a listing as separate buttons and opens at most one, according to
 * the draft's state. `editing` and `syncing` open the first, `created` the second and `ready` the
 * third; in another state all are closed.
 */
import type { DraftState } from '../../contract/listings/drafts.ts';
import { RunButton } from '../kit/actions/index.ts';
import { CREATE_TASK_AGAIN, type Listing, SEE_TASKS } from './create-and-start.ts';
import { CREATE_TASK, JOIN_LIST } from './draft-editor/index.ts';
import './recovery-steps.css';

interface Props {
  state: DraftState;
  busy: boolean;
  listing: Listing;
}

/** The steps of the main action one by one, for use after a failure. */
export function RecoverySteps({ state, busy, listing }: Props) {
  // While `syncing`, the same step stays open under the label for trying again.
  const uncommitted = state === 'editing' || state === 'syncing';
  const steps = [
    {
      label: state === 'syncing' ? CREATE_TASK_AGAIN : CREATE_TASK,
      purpose: '检查后创建商品记录，不加入列表，也不发布',
      open: uncommitted,
      take: listing.createTask,
    },
    {
      label: JOIN_LIST,
      purpose: '商品会出现在上架任务中，由你手动开始',
      open: state === 'created',
      take: listing.joinList,
    },
    {
      label: SEE_TASKS,
      purpose: '转到上架任务并选中这个商品，不自动开始',
      open: state === 'ready',
      take: listing.openTasks,
    },
  ];
  // While something is running, all buttons are closed without a reason, as the one about the
  // wrong step wouldn't be true.
  return (
    <details className="builder-section">
      <summary>高级/恢复操作</summary>
      <ul className="recovery-steps">
        {steps.map(({ label, purpose, open, take }) => (
          <li key={purpose}>
            <RunButton
              disabled={busy || !open}
              disabledReason={busy ? undefined : '商品还没有到这一步，或已经完成'}
              run={take}
            >
              {label}
            </RunButton>
            <span>{purpose}</span>
          </li>
        ))}
      </ul>
    </details>
  );
}
