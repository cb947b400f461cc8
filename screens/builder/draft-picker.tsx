import { Select } from 'antd';
import type { Draft, DraftState, DraftSummary } from '../../contract/drafts.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import './target-bar.css';

const STATE_LABELS: Record<DraftState, string> = {
  editing: '填写中',
  syncing: '创建未完成',
  created: '已创建',
  ready: '待上架',
};

interface Props extends Pick<EditorState, 'records' | 'recordsFailure' | 'draft' | 'opening' | 'busy'> {
  editor: DraftEditor;
}

/** The seller opens another draft here. */
export function DraftPicker({ records, recordsFailure, draft, opening, busy, editor }: Props) {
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
