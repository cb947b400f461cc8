/*
 * Shows one of two notices or none. An open draft in the state `editing` whose id is stored under
 * `REVIEWED_DRAFT` gets a button back to its plan; without a draft, the page is explained. The two
 * exclude each other, since one needs a draft and the other its absence.
 */
import { Alert } from 'antd';
import { ActionButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { readStored } from '../kit/storage.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { openPlannedListing, REVIEWED_DRAFT, TO_PLANNED_LISTING } from './planned-listing.ts';
import './notices.css';

/**
 * While `opening` is set, the explanation stays away, so it doesn't flash up before a draft
 * appears.
 */
interface Props extends Pick<EditorState, 'draft' | 'opening' | 'busy'> {
  editor: DraftEditor;
  navigate: Navigate;
}

/** What happens while the seller fills in a draft, and when they press the main button. */
export const HOW_IT_WORKS =
  '填写中自动保存到本机；保存方案不发布。点击“创建并开始上架”将检查、创建并授权，随后自动同步、预检和执行；异常时停下处理。';

/** Explains the page until a draft is open, and says when a product plan needs this draft. */
export function Introduction({ draft, opening, busy, editor, navigate }: Props) {
  // The stored id is read while rendering, so a change to it shows only at the next render. The
  // button uses the draft that the editor action hands over, and goes to `plan-check` when
  // `openPlannedListing` yields nothing truthy.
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
              onClick={() =>
                void editor.runBuilderAction(
                  async ({ id }) => (await openPlannedListing(navigate, id)) || navigate('plan-check'),
                )
              }
            >
              {TO_PLANNED_LISTING}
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
