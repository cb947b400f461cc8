/*
 * Renders the select in which the seller switches between drafts. It keeps no state of its own:
 * choosing an option calls the editor's openDraft, while unfolding the list or pressing the retry
 * button calls refreshRecords. The options come from recordOptions, which merges the open draft
 * into the records and builds a search text, a short label and a full row for each. The words and
 * colour for a draft's progress come from draftStanding.
 */
import { Select } from 'antd';
import type { Draft, DraftSummary } from '../../contract/listings/drafts.ts';
import { asText } from '../../contract/payload.ts';
import { productCode } from '../../contract/skus/codes.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { shortDay } from '../kit/short-time.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { draftStanding } from './draft-standing.ts';
import './target-bar.css';

interface Props extends Pick<EditorState, 'records' | 'recordsFailure' | 'draft' | 'opening' | 'busy'> {
  editor: DraftEditor;
}

/** The seller opens another draft here. */
export function DraftPicker({ records, recordsFailure, draft, opening, busy, editor }: Props) {
  // An opening counts as under way only while its failure is empty. Until then the select shows
  // the draft that was chosen, and after a failure its value falls back to the draft that is still
  // open.
  const underWay = records?.find(({ id }) => opening?.failure === '' && id === opening.id);
  const retry = (
    <div className="target-bar-unread" role="alert">
      <span title={recordsFailure}>
        {records ? '列表没有更新，可能缺少最近的记录' : `没能读到${draft ? '其他' : ''}填写记录`}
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
      popupMatchSelectWidth={560}
      popupRender={list => (
        <>
          {list}
          {recordsFailure && retry}
        </>
      )}
      options={recordOptions(records ?? [], draft)}
      optionRender={({ data }) => data.row}
      value={underWay?.id ?? draft?.id}
      onChange={id => void editor.openDraft(id)}
      onOpenChange={open => open && void editor.refreshRecords()}
    />
  );
}

/**
 * Null records mean that no list has been read yet, so the failure or the loading text is shown.
 * With records at hand, an empty result comes from the search words.
 */
function nothingFound(records: DraftSummary[] | null, failure: string) {
  if (records) return records.length > 0 ? '没有找到，换个词试试' : '还没有填写记录';
  return failure || '正在读取填写记录…';
}

/** The list of drafts. It always has the open draft, with its newest title. */
function recordOptions(records: DraftSummary[], draft: Draft | null) {
  const open = draft && summaryOf(draft);
  // The summary goes in as the same object, so the identity check below tells whether the open
  // draft was listed. The map also makes a new array, so that unshift leaves the caller's records
  // as they were.
  const listed = records.map(record => (record.id === open?.id ? open : record));
  if (open && !listed.includes(open)) listed.unshift(open);
  return listed.map(record => {
    // Another sidecar may have listings without a code or a title.
    const code = asText(record.code);
    const { text, tone } = draftStanding(record);
    // Without a title, the code stands in its place.
    const title = record.title === code ? '' : record.title;
    const name = title || productCode({ code }) || '未命名商品';
    // Leaves out empty facts, and the code when it already serves as the name.
    const facts = [productCode({ code }), shortDay(record.publish_date ?? '')].filter(
      fact => fact && fact !== name,
    );
    return {
      value: record.id,
      // The list is also searched in it.
      title: [name, ...facts, text].join(' · '),
      label: (
        <span className="target-bar-record">
          <span>{name}</span> · {text}
        </span>
      ),
      row: (
        <span className="target-bar-row">
          <span>{name}</span>
          {code && <small>{facts.join(' · ')}</small>}
          <span>
            <StatusTag kind={tone}>{text}</StatusTag>
          </span>
        </span>
      ),
    };
  });
}

/**
 * A missing title becomes the code, as recordOptions expects: it compares the two to find out that
 * there is no title.
 */
function summaryOf({ id, code, state, publication, form }: Draft): DraftSummary {
  const { title, publish_date } = form;
  return { id, title: title || code, state, code, publish_date, publication };
}
