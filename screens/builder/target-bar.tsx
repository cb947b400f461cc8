import { CopyOutlined, DeleteOutlined, PlusOutlined, SyncOutlined } from '@ant-design/icons';
import { message, Select } from 'antd';
import { memo } from 'react';
import { type Draft, type DraftState, type DraftSummary, targetStores } from '../../contract/drafts.ts';
import { storeEnabled, storeLabel } from '../../contract/stores.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { DateField } from '../kit/date-field.tsx';
import { StatusTag } from '../kit/tones.tsx';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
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
    'records' | 'recordsFailure' | 'stores' | 'draft' | 'editable' | 'busy' | 'saveStatus'
  > {
  editor: DraftEditor;
}

/** The open draft, its target stores and its publish date. */
export const TargetBar = memo((props: Props) => {
  const { editor, records, recordsFailure, draft, busy } = props;
  const copy = async () => {
    await editor.createDraft('copy');
    // The copy looks like the original, so the seller is told.
    if (editor.state().draft?.id !== draft?.id) void message.success('已复制，正在填写新商品');
  };
  return (
    <section className="panel page-bar target-bar" aria-label="填写记录与上架目标">
      <div className="controls">
        <Select
          className="target-bar-records"
          aria-label="本地填写记录"
          placeholder="继续已有填写记录"
          notFoundContent={recordsFailure || (records ? '还没有填写记录' : '正在读取填写记录…')}
          loading={records === null && !recordsFailure}
          disabled={busy}
          showSearch={{ optionFilterProp: 'title' }}
          popupMatchSelectWidth={480}
          options={recordOptions(records ?? [], draft)}
          value={draft?.id}
          onChange={id => void editor.openDraft(id)}
          onOpenChange={open => open && void editor.refreshRecords()}
        />
        <ActionButton
          uiRole="add"
          icon={<PlusOutlined />}
          disabled={busy}
          onClick={() => void editor.createDraft('empty')}
        >
          新建商品
        </ActionButton>
        <ActionButton
          type="text"
          icon={<CopyOutlined />}
          disabled={!draft || busy}
          disabledReason={draft ? undefined : '请先选择一条填写记录'}
          onClick={() => void copy()}
        >
          复制为新商品
        </ActionButton>
        <ActionButton
          type="text"
          uiRole="delete"
          icon={<DeleteOutlined />}
          disabled={!draft || busy}
          disabledReason={draft ? undefined : '请先选择一条填写记录'}
          onClick={() => void editor.deleteDraft()}
        >
          删除本机记录
        </ActionButton>
        <ActionButton
          type="text"
          icon={<SyncOutlined />}
          disabled={busy}
          onClick={() => void editor.refreshStores()}
        >
          刷新店铺列表
        </ActionButton>
        {!draft && <SaveStatus {...props} />}
      </div>
      {draft && <Target {...props} draft={draft} />}
    </section>
  );
});

function SaveStatus({ saveStatus }: Props) {
  return saveStatus && <StatusTag className="target-bar-status" role="status" status={saveStatus} />;
}

function Target({ draft, ...props }: Props & { draft: Draft }) {
  const { editor, stores, editable } = props;
  const chosen = targetStores(draft.form);
  return (
    <div className="controls" id="builder-edit-target">
      <label htmlFor="builder-stores">任务店铺</label>
      <Select
        id="builder-stores"
        className="target-bar-stores"
        aria-label="任务店铺"
        mode="multiple"
        maxTagCount="responsive"
        maxTagPlaceholder={hidden => `+${hidden.length}`}
        placeholder="选择要上架的店铺"
        disabled={!editable}
        showSearch={{ optionFilterProp: 'label' }}
        options={stores.map(store => ({
          value: store.record_id,
          label: storeLabel(store),
          // A chosen store that was disabled later can still be removed.
          disabled: !storeEnabled(store) && !chosen.includes(store.record_id),
        }))}
        value={chosen}
        onChange={ids => editor.editBuilderForm({ store_ids: ids, store_id: ids[0] ?? '' })}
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
      <SaveStatus {...props} draft={draft} />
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
