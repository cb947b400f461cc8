/*
 * Shows a warning with two ways out while edits from an earlier visit are left over: restore them
 * or drop them. It holds no state itself; both buttons call the editor, and the notice goes once
 * lostEdits is empty.
 */
import { HistoryOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { memo } from 'react';
import { ActionButton } from '../kit/actions/index.ts';
import { shortTime } from '../kit/short-time.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import './notices.css';

/**
 * While the draft is not editable, only restoring is disabled. The edits can still be dropped.
 */
interface Props extends Pick<EditorState, 'lostEdits' | 'editable'> {
  editor: DraftEditor;
}

/** Offers to restore edits that an earlier visit could not save. */
export const LostEditsNotice = memo(
  ({ lostEdits, editable, editor }: Props) =>
    lostEdits && (
      <Alert
        className="builder-notice"
        type="warning"
        showIcon
        title="上次离开时有修改没来得及保存"
        description={`${shortTime(lostEdits.at)} 的修改还留在本机。恢复后如不合适，可以撤销。`}
        action={
          <>
            <ActionButton
              uiRole="functional"
              icon={<HistoryOutlined />}
              disabled={!editable}
              onClick={() => void editor.restoreLostEdits()}
            >
              恢复修改
            </ActionButton>
            <ActionButton type="text" onClick={() => editor.dropLostEdits()}>
              不需要
            </ActionButton>
          </>
        }
      />
    ),
);
