/*
 * Renders the bar for picking, creating and copying drafts, and for setting the day and stores of
 * the open one. Everything shown comes from the editor state passed as props, and changes go back
 * through the editor. A choice of stores passes through chooseStores, which decides whether it is
 * a plain edit, an edit that can be undone, or itself an undo.
 */
import { EllipsisOutlined, PlusOutlined } from '@ant-design/icons';
import { type MenuProps, message } from 'antd';
import { memo } from 'react';
import { targetStores } from '../../contract/listings/drafts.ts';
import { SETUP_REQUIRED_PHRASE } from '../../contract/recognized-messages.ts';
import { ActionButton, MenuButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';
import { StatusTag } from '../kit/state-colors.tsx';
import { copyDraft } from './copy-draft.ts';
import { DayField } from './day-field.tsx';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { DraftPicker } from './draft-picker.tsx';
import { chooseStores } from './store-prices-and-stocks.ts';
import { StoresField } from './stores-field.tsx';
import { usualStoresNote } from './usual-stores-and-day.ts';
import './target-bar.css';

/**
 * The bar and its children share these props by spreading, so a field that DraftPicker or
 * StoresField needs has to be picked here as well.
 */
interface Props
  extends Pick<
    EditorState,
    | 'records'
    | 'recordsFailure'
    | 'stores'
    | 'storesFailure'
    | 'readingStores'
    | 'draft'
    | 'opening'
    | 'editable'
    | 'busy'
    | 'saveStatus'
  > {
  editor: DraftEditor;
  navigate: Navigate;
}

/** The open draft, its publish date and its target stores. */
export const TargetBar = memo((props: Props) => {
  const { editor, draft, editable, storesFailure, busy, navigate } = props;
  // When setup is required, StoresField shows its list instead of the retry line, and the alert at
  // the bottom leads on from there. That alert doesn't depend on an open draft.
  return (
    <section className="panel page-bar target-bar" aria-label="填写记录与上架目标">
      <div className="controls">
        <DraftPicker {...props} />
        <ActionButton
          uiRole="add"
          icon={<PlusOutlined />}
          disabled={busy}
          onClick={() => void editor.createDraft('empty')}
        >
          新建商品
        </ActionButton>
        <MenuButton
          type="text"
          icon={<EllipsisOutlined />}
          aria-label="更多操作"
          disabled={busy}
          menu={moreActions(props)}
        />
        {draft && (
          <DayField
            draft={draft.id}
            day={draft.form.publish_date ?? ''}
            editable={editable}
            editor={editor}
          />
        )}
        <span className="hint target-bar-usual">{draft && usualStoresNote(draft)}</span>
        <SaveStatus {...props} />
      </div>
      {draft && (
        <div className="controls" id="builder-edit-target">
          <StoresField
            {...props}
            chosen={targetStores(draft.form)}
            choose={ids => chooseStores(editor, ids)}
            readStores={editor.readStores}
          />
        </div>
      )}
      {storesFailure === SETUP_REQUIRED_PHRASE && <SetupRequiredAlert navigate={navigate} />}
    </section>
  );
});

/**
 * Builds the menu for the current props. Refreshing the stores is offered even without a draft;
 * copying and deleting need one.
 */
function moreActions({ draft, readingStores, editor }: Props): MenuProps {
  const refreshStores = async () => {
    // Success is announced only when the editor returns a truthy result.
    if (await editor.refreshStores()) void message.success('店铺列表已刷新');
  };
  // The keys have to match those of the items below, because a click looks its action up by key
  // and does nothing when there is none. Each function is called as a member of this table, so
  // deleteDraft can't rely on the editor being its this.
  const actions: Record<string, () => Promise<void>> = {
    copy: () => copyDraft(editor),
    stores: refreshStores,
    delete: editor.deleteDraft,
  };
  const items: MenuProps['items'] = [
    {
      key: 'stores',
      label: readingStores ? '正在读取店铺列表…' : '刷新店铺列表',
      disabled: readingStores,
    },
  ];
  if (draft) {
    // With a draft, the order becomes copy, refresh, divider, delete, which keeps the destructive
    // entry last and apart.
    items.unshift({ key: 'copy', label: '复制为新商品' });
    items.push({ type: 'divider' }, { key: 'delete', label: '删除本机记录', danger: true });
  }
  return { items, onClick: ({ key }) => void actions[key]?.() };
}

function SaveStatus({ saveStatus }: Props) {
  return saveStatus && <StatusTag className="target-bar-status" role="status" status={saveStatus} />;
}
