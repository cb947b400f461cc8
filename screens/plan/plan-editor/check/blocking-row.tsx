import type { BlockingItem } from '../../../../contract/plan-readiness.ts';
import { RowButton } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import type { Editor } from '../editor.ts';
import { takeWay, wayOut } from '../ways-out.ts';

interface Props {
  name: string;
  /** At least one. The button leads to where the first is settled. */
  items: BlockingItem[];
  editor: Editor;
}

/** What stands in the way of the plan, and what the seller does about it. */
export function BlockingRow({ name, items, editor }: Props) {
  const [first] = items;
  const way = first && wayOut(first, editor.job);
  return (
    <li>
      <span>{name}</span>
      <StatusTag kind="warning">待处理</StatusTag>
      <div className="plan-editor-reasons">
        {items.map(({ code, field, reason, user_action }) => (
          <p key={`${code} ${field}`}>
            {reason}
            <small>{user_action}</small>
          </p>
        ))}
      </div>
      {way && (
        <RowButton disabled={editor.state.work !== null} onClick={() => void takeWay(editor, way)}>
          {way.label}
        </RowButton>
      )}
    </li>
  );
}
