/*
 * Shows an info alert for a draft whose state has an entry in NEXT_STEPS, and nothing for any
 * other state. The continue button runs listing.createAndStart. The copy button depends on
 * HOW_TO_CORRECT as well, so a syncing draft can only be continued, while a created or ready one
 * can also be copied.
 */
import { ArrowRightOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { memo } from 'react';
import type { DraftState } from '../../contract/drafts.ts';
import { ActionButton, RunButton } from '../kit/actions/index.ts';
import { copyDraft } from './copy-draft.ts';
import { type Listing, MAIN_ACTIONS } from './create-and-start.ts';
import type { DraftEditor } from './draft-editor/index.ts';

interface Props {
  state: DraftState;
  busy: boolean;
  listing: Listing;
  editor: DraftEditor;
}

/**
 * These keys decide whether the alert appears at all: for a state without one, the component
 * yields undefined. A state added here also gets the continue button, so createAndStart has to be
 * able to resume from it.
 */
const NEXT_STEPS: Partial<Record<DraftState, string>> = {
  syncing: '上次创建没有完成。继续时会先核对，不会重复创建。',
  created: '商品记录已创建。继续后会完成授权，并转到上架任务开始执行。',
  ready: '已在上架列表中。继续后转到上架任务开始执行。',
};

/** How the seller can still correct a draft that is locked. */
const HOW_TO_CORRECT: Partial<Record<DraftState, string>> = {
  created: '资料不能再改。要修改，请复制为新商品，改好后用新商品上架。',
  ready: '资料不能再改。要修改，请复制为新商品，只选还没有上架的店铺，再到上架任务里取消原任务。',
};

/** The product was created, but its tasks have not been started. Offers the next step. */
export const ContinueNotice = memo(
  ({ state, busy, listing, editor }: Props) =>
    NEXT_STEPS[state] && (
      <Alert
        className="builder-notice"
        type="info"
        showIcon
        title={MAIN_ACTIONS[state]}
        description={
          <>
            <p>{NEXT_STEPS[state]}</p>
            <p>{HOW_TO_CORRECT[state]}</p>
          </>
        }
        action={
          <>
            {HOW_TO_CORRECT[state] && (
              <ActionButton disabled={busy} onClick={() => void copyDraft(editor)}>
                复制为新商品
              </ActionButton>
            )}
            <RunButton
              uiRole="functional"
              icon={<ArrowRightOutlined />}
              disabled={busy}
              run={listing.createAndStart}
            >
              继续
            </RunButton>
          </>
        }
      />
    ),
);
