/*
 * Shows the card with which a draft is saved, checked and turned into publish tasks. Its buttons
 * start actions of the editor or of the listing, and the results come back through the props as a
 * message, a check or a new state of the draft. From these, statusOf picks the one line that
 * stands in the head of the card. If that line is out of sight when an error or a warning arrives,
 * useAnnouncement repeats it as a toast.
 */
import { CheckSquareOutlined, EditOutlined, SaveOutlined, SendOutlined } from '@ant-design/icons';
import { message as toast } from 'antd';
import { memo, type RefObject, useEffect, useRef } from 'react';
import type { Draft } from '../../contract/drafts.ts';
import type { StoreRecord } from '../../contract/stores.ts';
import { ActionButton, RunButton } from '../kit/actions/index.ts';
import { Card } from '../kit/page/index.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { CREATION_UNFINISHED, type Listing, MAIN_ACTIONS, SEE_TASKS } from './create-and-start.ts';
import {
  type BuilderStatusMessage,
  checkOutcome,
  type DraftEditor,
  type EditorState,
  SAVE_FORM,
} from './draft-editor/index.ts';
import { isUnderWay } from './draft-standing.ts';
import { focusBuilderField } from './focus-field.ts';
import { HOW_IT_WORKS } from './introduction.tsx';
import { ListingPlanOverview } from './plan-overview.tsx';
import { RecoverySteps } from './recovery-steps.tsx';
import './check-card.css';

type Shown = Pick<EditorState, 'editable' | 'busy' | 'message' | 'check' | 'checkCurrent'> & {
  draft: Draft;
};

interface Props extends Shown {
  stores: StoreRecord[] | null;
  editor: DraftEditor;
  listing: Listing;
  /** Leads to the list of what is still open. */
  showHints(): void;
}

/** The last step: shows what will be created, checks it, and creates the publish tasks. */
export const CheckCard = memo((props: Props) => {
  // The first three buttons depend on editable, the main one only on busy. So a draft that can't
  // be edited any more can still be taken to its next step or to its tasks.
  const { draft, stores, editable, busy, check, checkCurrent, editor, listing } = props;
  return (
    <Card
      id="builder-edit-formal"
      className="check-card"
      title="3. 检查并创建任务"
      note={<StatusLine {...props} />}
      // In the head, because new messages below would move the buttons under the mouse.
      actions={
        <>
          <ActionButton
            icon={<EditOutlined />}
            disabled={!editable}
            onClick={() => focusBuilderField('basic')}
          >
            返回修改
          </ActionButton>
          <ActionButton
            icon={<SaveOutlined />}
            disabled={!editable}
            onClick={() => void editor.runBuilderAction(() => {}, SAVE_FORM)}
          >
            保存方案
          </ActionButton>
          <RunButton
            uiRole="functional"
            icon={<CheckSquareOutlined />}
            disabled={!editable}
            run={() => editor.runBuilderAction(() => editor.checkWithApproval(), '检查填写')}
          >
            检查填写
          </RunButton>
          <RunButton
            type="primary"
            uiRole="primary"
            icon={<SendOutlined />}
            disabled={busy}
            run={isUnderWay(draft) ? listing.openTasks : listing.createAndStart}
          >
            {isUnderWay(draft) ? SEE_TASKS : MAIN_ACTIONS[draft.state]}
          </RunButton>
        </>
      }
    >
      {draft.state === 'editing' && <p className="hint">{HOW_IT_WORKS}</p>}
      <RegionErrorBoundary region="TaskBuilder.Overview" resetKey={draft}>
        <ListingPlanOverview item={draft} stores={stores} check={check} checkCurrent={checkCurrent} />
      </RegionErrorBoundary>
      <RecoverySteps state={draft.state} busy={busy} listing={listing} />
    </Card>
  );
});

function StatusLine({ showHints, ...shown }: Shown & Pick<Props, 'showHints'>) {
  // If the status has a brief text, the eye gets that one and a screen reader the full one. The
  // button that leads to the hints appears only then.
  const status = statusOf(shown);
  const line = useRef<HTMLParagraphElement>(null);
  useAnnouncement(shown.message, line);
  return (
    <>
      <p ref={line} className="check-card-status" data-kind={status?.kind} role="status">
        {status?.brief ? (
          <>
            <span aria-hidden="true">{status.brief}</span>
            <span className="visually-hidden">{status.text}</span>
          </>
        ) : (
          status?.text
        )}
      </p>
      {status?.brief && (
        <ActionButton size="small" onClick={showHints}>
          去处理
        </ActionButton>
      )}
    </>
  );
}

function statusOf({
  draft,
  message,
  check,
  checkCurrent,
}: Shown): Omit<BuilderStatusMessage, 'id' | 'label'> | null {
  // The notice above says how far the stores are. "Not started yet" may have been said before.
  const isStarted = draft.publication && draft.publication.phase !== 'waiting';
  // A message counts only for the draft that it belongs to. Once publishing has gone beyond
  // waiting, a success message is dropped too, but an error or a warning still shows.
  if (message?.id === draft.id && !(isStarted && message.kind === 'success')) return message;
  if (isStarted) return null;
  // These three states come before the check, so its result is not shown for a draft that has left
  // editing.
  if (draft.state === 'syncing') return { kind: 'warning', text: CREATION_UNFINISHED };
  if (draft.state === 'ready') return { kind: 'success', text: '已加入上架列表，尚未执行发布' };
  if (draft.state === 'created') return { kind: 'success', text: '商品记录已创建，尚未加入上架列表' };
  // The paragraph then stays in the page without text, ready for the next status.
  if (!check) return null;
  if (checkCurrent) return checkOutcome(check);
  // The page itself finds what is wrong with a SKU, and knows when it was corrected.
  const others = check.errors.filter(error => !/^第\d+个SKU/.test(error));
  // The errors "第2个SKU缺价格" and "缺主图" leave only the second, and the line ends with "。上次提到：缺主图". If
  // all errors were about SKUs, nothing is added.
  const found = others.length > 0 ? `。上次提到：${others.join('；')}` : '';
  return { kind: 'warning', text: `上次检查后内容有变化${found}` };
}

/** When the card is out of sight, a failure is also shown as a toast. */
function useAnnouncement(message: BuilderStatusMessage | null, line: RefObject<HTMLElement | null>) {
  // Runs again when the message object changes, not when the seller scrolls, so a message that was
  // in sight on arrival brings no toast later.
  useEffect(() => {
    if (message?.kind !== 'error' && message?.kind !== 'warning') return;
    const place = line.current?.getBoundingClientRect();
    // A line that is partly visible counts as seen. In a window 800 high, one from 790 to 810
    // brings no toast, and one from 820 to 840 does.
    if (!place || (place.top < innerHeight && place.bottom > 0)) return;
    void toast.open({ type: message.kind, content: message.brief ?? inBrief(message.text) });
  }, [message, line]);
}

/** The whole text is in the card. */
function inBrief(text: string): string {
  // A text of 60 characters stays whole; one of 61 is cut to 60 and gets the ellipsis.
  return text.length > 60 ? `${text.slice(0, 60)}…` : text;
}
