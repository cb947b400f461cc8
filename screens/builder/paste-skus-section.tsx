/*
 * Turns a pasted table into SKUs of the open draft in a single change that can be undone. Typing
 * goes through enter, which keeps the text in page state under the draft's id and drops the last
 * refusal. The button runs add: parse, merge, apply, then empty the field. An error on the way
 * becomes the refusal shown underneath, and the text stays so that the seller can mend it.
 */
import { PlusOutlined } from '@ant-design/icons';
import { type GetRef, Input } from 'antd';
import { useEffect, useRef, useState } from 'react';
import { MOST_SKUS } from '../../contract/limits.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { FailureAlert } from '../kit/failure-alert.tsx';
import { usePageState } from '../kit/page-state.ts';
import { failureText } from '../kit/ui-report.ts';
import type { DraftEditor } from './draft-editor/index.ts';
import { skusFromText, withAddedSkus } from './pasted-skus.ts';

interface Props {
  /** The id of the draft. */
  id: string;
  editor: DraftEditor;
  editable: boolean;
}

/** Takes SKUs over from a spreadsheet. */
export function BulkSkusSection({ id, editor, editable }: Props) {
  const [text, setText] = usePageState(`builder.bulk-skus.${id}`, '');
  // Fixed at mount: the section starts open when text was left from before, and emptying the field
  // after an add does not fold it.
  const [isBegun] = useState(text !== '');
  const [refusal, setRefusal] = useState('');
  const faults = useRef<HTMLDivElement>(null);
  const area = useRef<GetRef<typeof Input.TextArea>>(null);

  // The lower edge of the page may cover it.
  useEffect(() => {
    if (refusal) faults.current?.scrollIntoView({ block: 'nearest' });
  }, [refusal]);

  function add() {
    const { draft } = editor.state();
    if (!draft) return;
    try {
      // Parsing and merging throw before applyWithUndo is called, so a refused paste leaves the
      // draft as it was.
      editor.applyWithUndo({ skus: withAddedSkus(draft, skusFromText(text)) });
      enter('');
      // Without a text, the button is closed, and would lose the focus.
      area.current?.focus({ preventScroll: true });
    } catch (refusal) {
      setRefusal(failureText(refusal));
    }
  }

  function enter(typed: string) {
    setText(typed);
    // The refusal names rows of the old text, so it goes with the first change.
    setRefusal('');
  }

  return (
    <details className="builder-section" open={isBegun}>
      <summary>从表格批量添加SKU</summary>
      <p className="hint">
        在表格里选中规格一、规格二、价格三列，复制后粘贴到这里，每行一个SKU，最多 {MOST_SKUS} 个。
      </p>
      <Input.TextArea
        ref={area}
        aria-label="批量SKU内容"
        rows={3}
        placeholder={'红色\tL\t19.90'}
        value={text}
        disabled={!editable}
        onChange={event => enter(event.target.value)}
      />
      <ActionButton
        uiRole="add"
        icon={<PlusOutlined />}
        disabled={!editable || text.trim() === ''}
        disabledReason={editable ? '请先粘贴内容' : undefined}
        onClick={add}
      >
        添加SKU
      </ActionButton>
      <div ref={faults} className="bulk-skus-faults">
        <FailureAlert failure={refusal} />
      </div>
    </details>
  );
}
