import { UndoOutlined } from '@ant-design/icons';
import { ActionButton, changeAround } from '../kit/actions/index.ts';
import type { DraftEditor } from './draft-editor/index.ts';

/** Takes back the last change of many fields. */
export function UndoButton({ canUndo, editor }: { canUndo: boolean; editor: DraftEditor }) {
  return (
    <ActionButton
      icon={<UndoOutlined />}
      disabled={!canUndo}
      disabledReason="没有可以撤销的整理或批量修改"
      // When a field loses the focus, it sends its text. That edit would make the undo impossible.
      onMouseDown={event => event.preventDefault()}
      onClick={({ currentTarget }) => changeAround(currentTarget, editor.undo)}
    >
      撤销上次整理或批量修改
    </ActionButton>
  );
}
