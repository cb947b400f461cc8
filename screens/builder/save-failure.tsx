/*
 * Explains a failed save and offers the ways out that fit its cause, which is recognised by
 * searching the failure text. A deleted draft can only be saved as a new one. After a change
 * elsewhere only the stored version is offered, and any other failure can also be retried.
 */
import { RedoOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { DRAFT_GONE, REVISION_CONFLICT } from '../../contract/recognized-messages.ts';
import { sellerText } from '../../contract/seller-texts/index.ts';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { DraftEditor } from './draft-editor/index.ts';

interface Props {
  saveFailure: string;
  editor: DraftEditor;
}

/**
 * The failure is searched for the wording that sellers see, so the conflict has to be translated
 * first. `DRAFT_GONE` is searched for as it stands.
 */
const CHANGED_ELSEWHERE = sellerText(REVISION_CONFLICT);

/** The last edits couldn't be saved. Offers what the seller can do with them. */
export function SaveFailure({ saveFailure, editor }: Props) {
  // When it is unclear whether the save went through, the title says only that the edits may be
  // unsaved.
  const inDoubt = leavesDoubt(saveFailure);
  return (
    <Alert
      className="builder-notice"
      type={inDoubt ? 'warning' : 'error'}
      showIcon
      title={inDoubt ? '最近的修改可能没有保存' : '最近的修改还没有保存'}
      description={
        <>
          <p>{reasonOf(saveFailure)}</p>
          <p>
            {saveFailure.includes(DRAFT_GONE)
              ? '修改仍在页面上，可以另存为新商品；图片需要重新选择。'
              : '修改仍在页面上，可以接着填。改用已保存的内容后，用“撤销上次整理或批量修改”可以找回。'}
          </p>
        </>
      }
      action={<SaveFailureActions saveFailure={saveFailure} editor={editor} />}
    />
  );
}

/**
 * An unrecognised failure is shown in its own words.
 */
function reasonOf(saveFailure: string): string {
  if (saveFailure.includes(DRAFT_GONE)) return '这条填写记录已经删除了。';
  if (saveFailure.includes(CHANGED_ELSEWHERE)) return '商品资料在别处改过，这里的修改不能直接保存。';
  return saveFailure;
}

function SaveFailureActions({ saveFailure, editor }: Props) {
  if (saveFailure.includes(DRAFT_GONE))
    return <ActionButton onClick={() => void editor.saveAsNew()}>另存为新商品</ActionButton>;
  return (
    <>
      {/* After somebody else has changed the draft, the same save would fail again. */}
      {!saveFailure.includes(CHANGED_ELSEWHERE) && (
        <ActionButton
          uiRole="functional"
          icon={<RedoOutlined />}
          onClick={() => void editor.saveBuilderItem().catch(() => {})}
        >
          再保存一次
        </ActionButton>
      )}
      <ActionButton onClick={() => void editor.showStored()}>改用已保存的内容</ActionButton>
    </>
  );
}
