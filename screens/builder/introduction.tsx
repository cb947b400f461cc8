import { Alert } from 'antd';
import { ActionButton } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { type Navigate, toListing } from '../kit/navigate.ts';
import { readStored } from '../kit/storage.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import './notices.css';

interface Props extends Pick<EditorState, 'draft' | 'opening' | 'busy'> {
  editor: DraftEditor;
  navigate: Navigate;
}

/** Holds the id of the draft that a product plan sent here for review. */
export const REVIEWED_DRAFT = 'sop.review.builder';
/** Holds the id of the product with that plan. */
export const REVIEWED_PLAN = 'sop.review.plan';

/** What happens while the seller fills in a draft, and when they press the main button. */
export const HOW_IT_WORKS =
  '填写中自动保存到本机；保存方案不发布。点击“创建并开始上架”将检查、创建并授权，随后自动同步、预检和执行；异常时停下处理。';

/** Explains the page until a draft is open, and says when a product plan needs this draft. */
export function Introduction({ draft, opening, busy, editor, navigate }: Props) {
  return (
    <>
      {draft?.state === 'editing' && draft.id === readStored(REVIEWED_DRAFT) && (
        <Alert
          className="builder-notice"
          type="info"
          showIcon
          title="正在审核SOP工作台商品"
          description="补齐资料后保存并返回工作台进行预检和执行。"
          action={
            <ActionButton
              size="small"
              uiRole="functional"
              icon={null}
              disabled={busy}
              onClick={() => void editor.runBuilderAction(() => openPlannedListing(navigate))}
            >
              继续上架
            </ActionButton>
          }
        />
      )}
      {!draft && !opening && (
        <Alert
          className="builder-notice alert-line"
          type="info"
          showIcon
          title="在软件里填写商品，自动生成飞书关联记录"
          description={HOW_IT_WORKS}
        />
      )}
    </>
  );
}

/** Back to the page of the planned listing. Earlier versions didn't store its product. */
export async function openPlannedListing(
  navigate: Navigate,
  id = readStored(REVIEWED_PLAN),
): Promise<boolean> {
  if (!id) return navigate('plan-check');
  return navigate('builder', toListing(await invokeInBackground('sop.get', { id }, READ_LIMIT)));
}
