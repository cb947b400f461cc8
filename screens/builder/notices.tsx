import { HistoryOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { memo } from 'react';
import { leavesDoubt, SETUP_REQUIRED_PHRASE } from '../../contract/phrases.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';
import { shortTime } from '../kit/short-time.ts';
import { readStored } from '../kit/storage.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { LongWait } from './long-wait.tsx';
import { SaveFailure } from './save-failure.tsx';
import './notices.css';

/** Holds the id of the draft that a product plan sent here for review. */
export const REVIEWED_DRAFT = 'sop.review.builder';

type Shown<K extends keyof EditorState> = Pick<EditorState, K> & { editor: DraftEditor };

/** What happens while the seller fills in a draft, and when they press the main button. */
export const HOW_IT_WORKS =
  '填写中自动保存到本机；保存方案不发布。点击“创建并开始上架”将检查、创建并授权，随后自动同步、预检和执行；异常时停下处理。';

/** Explains the page until a draft is open, and says when a product plan needs this draft. */
export function Introduction({
  draft,
  opening,
  busy,
  editor,
  navigate,
}: Shown<'draft' | 'opening' | 'busy'> & { navigate: Navigate }) {
  return (
    <>
      {draft && draft.id === readStored(REVIEWED_DRAFT) && (
        <Alert
          className="builder-notice"
          type="info"
          showIcon
          title="正在审核SOP工作台商品"
          description="补齐资料后保存并返回工作台进行预检和执行。"
          action={
            <ActionButton
              size="small"
              disabled={busy}
              onClick={() => void editor.runBuilderAction(() => navigate('plan-check'))}
            >
              保存并返回工作台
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

interface FailuresProps {
  state: EditorState;
  editor: DraftEditor;
  navigate: Navigate;
}

/** Failures and long waits. They stay in sight at the lower edge, so that nothing moves when one appears. */
export function Failures({ state, editor, navigate }: FailuresProps) {
  const { error, saveFailure, draft, opening } = state;
  return (
    <div className="builder-failures">
      <LongWait busy={state.busy} message={state.message} />
      {state.leftOut.length > 0 && (
        <Alert
          className="builder-notice"
          type="warning"
          showIcon
          title="有文件没有加入"
          description={
            <ul>
              {state.leftOut.map(reason => (
                <li key={reason}>{reason}</li>
              ))}
            </ul>
          }
          action={<ActionButton onClick={editor.forgetLeftOut}>知道了</ActionButton>}
        />
      )}
      {saveFailure && <SaveFailure saveFailure={saveFailure} editor={editor} />}
      <StoresFailure state={state} editor={editor} />
      {/* Without a draft, the middle of the page says so. */}
      {draft && opening?.failure && (
        <Alert
          className="builder-notice"
          type="error"
          showIcon
          closable
          title="选择的商品没有读取成功"
          description={opening.failure}
          action={<ActionButton onClick={() => void editor.openDraft(opening.id)}>重新读取</ActionButton>}
        />
      )}
      {error === SETUP_REQUIRED_PHRASE && <SetupRequiredAlert navigate={navigate} />}
      {error && error !== SETUP_REQUIRED_PHRASE && error !== saveFailure && (
        <Alert
          key={error}
          className="builder-notice"
          type={leavesDoubt(error) ? 'warning' : 'error'}
          showIcon
          closable
          title={error}
        />
      )}
    </div>
  );
}

function StoresFailure({ state, editor }: Omit<FailuresProps, 'navigate'>) {
  const { draft, records, stores, storesFailure, readingStores } = state;
  if (!storesFailure || storesFailure === SETUP_REQUIRED_PHRASE) return null;
  // Otherwise the field for the stores says so, or the middle of the page that nothing could be read.
  if (!(draft ? stores : records)) return null;
  return (
    <Alert
      className="builder-notice"
      type="warning"
      showIcon
      closable
      title={stores ? '店铺列表没有更新' : '店铺列表没有读取成功'}
      description={storesFailure}
      action={
        <ActionButton
          loading={readingStores}
          onClick={() => void (stores ? editor.refreshStores() : editor.readStores())}
        >
          重新读取
        </ActionButton>
      }
    />
  );
}

/** Offers to restore edits that an earlier visit could not save. */
export const LostEdits = memo(
  ({ lostEdits, editable, editor }: Shown<'lostEdits' | 'editable'>) =>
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
