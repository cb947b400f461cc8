import { ArrowRightOutlined, HistoryOutlined, RedoOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { memo, useEffect, useState } from 'react';
import type { DraftState } from '../../contract/drafts.ts';
import { DRAFT_GONE, leavesDoubt, REVISION_CONFLICT, SETUP_REQUIRED_PHRASE } from '../../contract/phrases.ts';
import { ActionButton, RunButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';
import { shortTime } from '../kit/short-time.ts';
import { readStored } from '../kit/storage.ts';
import { copyDraft } from './copy-draft.ts';
import { type Listing, MAIN_ACTIONS } from './create-and-start.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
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

function SaveFailure({ saveFailure, editor }: Shown<'saveFailure'>) {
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

function reasonOf(saveFailure: string): string {
  if (saveFailure.includes(DRAFT_GONE)) return '这条填写记录已经删除了。';
  if (saveFailure.includes(REVISION_CONFLICT)) return '商品资料在别处改过，这里的修改不能直接保存。';
  return saveFailure;
}

function SaveFailureActions({ saveFailure, editor }: Shown<'saveFailure'>) {
  if (saveFailure.includes(DRAFT_GONE))
    return <ActionButton onClick={() => void editor.saveAsNew()}>另存为新商品</ActionButton>;
  return (
    <>
      {/* After somebody else has changed the draft, the same save would fail again. */}
      {!saveFailure.includes(REVISION_CONFLICT) && (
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

/** How long an action runs before the page says more about it, in milliseconds. */
const LONG_WAITS = {
  work: {
    after: 20_000,
    title: '还在处理，请稍候',
    text: '可以先去其他页面；没有做完的步骤，回来后可以继续。',
  },
  /** Only the import of images has neither a time limit nor a message. It may still wait for the seller's choice. */
  images: {
    after: 35_000,
    title: '图片还没有导入',
    text: '选择窗口还开着时，请先在那里选好。图片多时，导入要等一会儿。',
  },
};

function LongWait({ busy, message }: Pick<EditorState, 'busy' | 'message'>) {
  const { after, title, text } = LONG_WAITS[message?.kind === 'loading' ? 'work' : 'images'];
  const [long, setLong] = useState(false);
  useEffect(() => {
    if (!busy) return;
    const timer = setTimeout(() => setLong(true), after);
    return () => {
      clearTimeout(timer);
      setLong(false);
    };
  }, [busy, after]);
  return long && <Alert className="builder-notice" type="info" showIcon title={title} description={text} />;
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
  ({ state, busy, listing, editor }: Shown<'busy'> & { state: DraftState; listing: Listing }) =>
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
