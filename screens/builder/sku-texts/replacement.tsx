/*
 * Takes a text to find, a text to put in its place and a scope, and has the editing object do the
 * replacement. The entries live in the editing state, and the two texts get there through
 * `useTypedText`. Progress and outcome come back through the same state, in the line beside the
 * button and the notes below it.
 */
import { SwapOutlined } from '@ant-design/icons';
import { Input, Select } from 'antd';
import { ActionButton } from '../../kit/actions/index.ts';
import { useTypedText } from '../../kit/typed-text.ts';
import type { EditingState, SkuCopyEditing } from './editing.ts';
import { RequestLine, RequestNotes } from './request-line.tsx';

interface Props {
  state: EditingState;
  editing: SkuCopyEditing;
  closed: boolean;
  /** How many SKUs are ticked. */
  ticked: number;
}

const LONGEST_TEXT = 80;
const PAUSE_MS = 300;
const SEARCH = '要查找的文字';

/** Replaces a text in the SKUs as they are shown now. */
export function Replacement({ state, editing, closed, ticked }: Props) {
  const { searchText, replacementText, replacementScope, running } = state;
  // The button below checks `search.value`, not `searchText` from the state, so it goes by what
  // the field shows.
  const search = useTypedText({
    value: searchText,
    send: searchText => editing.edit({ kind: 'search_text' }, { searchText }),
    pauseMs: PAUSE_MS,
  });
  // An empty text is a valid entry here, as it deletes what is found. The button therefore doesn't
  // ask for one.
  const replacement = useTypedText({
    value: replacementText,
    send: replacementText => editing.edit({ kind: 'replace_text' }, { replacementText }),
    pauseMs: PAUSE_MS,
  });
  // Matters only for the scope 'selected': with 'all' and 0 ticked SKUs, the button stays usable.
  // When the search text is missing too, the reason about the ticks is the one shown.
  const nothingTicked = replacementScope === 'selected' && ticked === 0;

  // In the button's handler, `detail` is the browser's count of clicks: 1 for a single click, 2
  // for the second of a double click. A press by keyboard has 0 and passes as well.
  return (
    <section aria-label="替换文字">
      <h3>替换文字</h3>
      <div className="controls">
        <Input
          {...search}
          aria-label={SEARCH}
          placeholder={SEARCH}
          maxLength={LONGEST_TEXT}
          disabled={closed}
        />
        <span>换成</span>
        <Input
          {...replacement}
          aria-label="输入要替换成的文字"
          placeholder="留空表示删除"
          maxLength={LONGEST_TEXT}
          disabled={closed}
        />
        <Select
          aria-label="替换范围"
          value={replacementScope}
          options={[
            { value: 'all', label: '全部SKU' },
            { value: 'selected', label: `已勾选的 ${ticked} 个SKU` },
          ]}
          disabled={closed}
          onChange={value => editing.edit({ kind: 'replace_scope' }, { replacementScope: value })}
        />
        <ActionButton
          icon={<SwapOutlined />}
          loading={running?.work === 'replace'}
          disabled={closed || !search.value || nothingTicked}
          disabledReason={
            nothingTicked ? '请先在上方勾选SKU' : search.value ? undefined : '请先填写要查找的文字'
          }
          // The second click of a double click may come when the first has done its work.
          onClick={({ detail }) => detail < 2 && void editing.replace()}
        >
          替换
        </ActionButton>
        <RequestLine state={state} of={['replace']} />
      </div>
      <RequestNotes state={state} of="replace" />
    </section>
  );
}
