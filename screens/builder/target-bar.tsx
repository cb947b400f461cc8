import { EllipsisOutlined, PlusOutlined } from '@ant-design/icons';
import { type MenuProps, message, Select } from 'antd';
import { memo } from 'react';
import { type Draft, type DraftState, type DraftSummary, targetStores } from '../../contract/drafts.ts';
import { SETUP_REQUIRED_PHRASE } from '../../contract/phrases.ts';
import { ActionButton, MenuButton } from '../kit/actions/index.ts';
import { DateField } from '../kit/date-field.tsx';
import type { Navigate } from '../kit/navigate.ts';
import { SetupRequiredAlert } from '../kit/setup-required-alert.tsx';
import { StatusTag } from '../kit/tones.tsx';
import { copyDraft } from './copy-draft.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { inStores } from './store-prices-and-stocks.ts';
import { StoresField } from './stores-field.tsx';
import './target-bar.css';

const STATE_LABELS: Record<DraftState, string> = {
  editing: '填写中',
  syncing: '创建未完成',
  created: '已创建',
  ready: '待上架',
};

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

/** The open draft, its target stores and its publish date. */
export const TargetBar = memo((props: Props) => {
  const { editor, draft, storesFailure, busy, navigate } = props;
  return (
    <section className="panel page-bar target-bar" aria-label="填写记录与上架目标">
      <div className="controls">
        <Records {...props} />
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
        <SaveStatus {...props} />
      </div>
      {draft && <Target {...props} draft={draft} />}
      {storesFailure === SETUP_REQUIRED_PHRASE && <SetupRequiredAlert navigate={navigate} />}
    </section>
  );
});

function Records({ records, recordsFailure, draft, opening, busy, editor }: Props) {
  const underWay = records?.find(({ id }) => opening?.failure === '' && id === opening.id);
  const retry = (
    <div className="target-bar-unread" role="alert">
      <span title={recordsFailure}>
        {records ? '列表没有更新，可能缺少最近的记录' : `${draft ? '其他' : ''}填写记录没有读取成功`}
      </span>
      <ActionButton size="small" onClick={() => void editor.refreshRecords()}>
        重新读取
      </ActionButton>
    </div>
  );
  return (
    <Select
      className="target-bar-records"
      aria-label="本地填写记录"
      placeholder="继续已有填写记录"
      notFoundContent={nothingFound(records, recordsFailure)}
      loading={Boolean(underWay) || (records === null && !recordsFailure)}
      disabled={busy}
      showSearch={{ optionFilterProp: 'title' }}
      popupMatchSelectWidth={480}
      popupRender={list => (
        <>
          {list}
          {recordsFailure && retry}
        </>
      )}
      options={recordOptions(records ?? [], draft)}
      value={underWay?.id ?? draft?.id}
      onChange={id => void editor.openDraft(id)}
      onOpenChange={open => open && void editor.refreshRecords()}
    />
  );
}

function nothingFound(records: DraftSummary[] | null, failure: string) {
  if (records) return records.length > 0 ? '没有找到，换个词试试' : '还没有填写记录';
  return failure || '正在读取填写记录…';
}

function moreActions({ draft, readingStores, editor }: Props): MenuProps {
  const refreshStores = async () => {
    if (await editor.refreshStores()) void message.success('店铺列表已刷新');
  };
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
    items.unshift({ key: 'copy', label: '复制为新商品' });
    items.push({ type: 'divider' }, { key: 'delete', label: '删除本机记录', danger: true });
  }
  return { items, onClick: ({ key }) => void actions[key]?.() };
}

function SaveStatus({ saveStatus }: Props) {
  return saveStatus && <StatusTag className="target-bar-status" role="status" status={saveStatus} />;
}

function Target({ draft, editor, editable, ...stores }: Props & { draft: Draft }) {
  return (
    <div className="controls" id="builder-edit-target">
      <label htmlFor="builder-stores">任务店铺</label>
      <StoresField
        {...stores}
        chosen={targetStores(draft.form)}
        editable={editable}
        choose={ids => editor.editBuilderForm(inStores(ids))}
        readStores={editor.readStores}
      />
      <label htmlFor="builder-date">发布时间（日期）</label>
      <DateField
        key={draft.id}
        id="builder-date"
        label="发布日期"
        placeholder="如：2027-01-05"
        disabled={!editable}
        value={draft.form.publish_date ?? ''}
        change={publish_date => editor.editBuilderForm({ publish_date })}
      />
    </div>
  );
}

/** The list of drafts. It always has the open draft, with its newest title. */
function recordOptions(records: DraftSummary[], draft: Draft | null) {
  const open = draft && { id: draft.id, title: draft.form.title || draft.code, state: draft.state };
  const listed = records.map(record => (record.id === open?.id ? open : record));
  if (open && !listed.includes(open)) listed.unshift(open);
  return listed.map(({ id, title, state }) => ({
    value: id,
    title: `${title} · ${STATE_LABELS[state]}`,
    label: (
      <span className="target-bar-record">
        <span>{title}</span> · {STATE_LABELS[state]}
      </span>
    ),
  }));
}
