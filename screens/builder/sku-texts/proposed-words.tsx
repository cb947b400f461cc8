/*
 * Lets the seller order words from a model, wait for them, and adjust and preview each proposal.
 * All entries live in the editing state, and each control sends its change there. A proposal
 * brings only its words: the SKUs that it is for come from the seller's rule for the same
 * dimension. A proposal is known to the editing object by its place in the full list of
 * candidates.
 */
import { BulbOutlined, LoadingOutlined } from '@ant-design/icons';
import { Input, Select } from 'antd';
import type { WordsPosition } from '../../../contract/skus/texts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { Duration } from '../../kit/duration.tsx';
import { useTypedText } from '../../kit/typed-text.ts';
import type { EditingState, SkuCopyEditing } from './editing.ts';
import { APPROACHES } from './opening.ts';
import { RequestLine } from './request-line.tsx';
import { atPosition, DIMENSION_NAMES, POSITION_NAMES, type WordedProduct, wordedSkus } from './words.ts';
import { WordsFields } from './words-fields.tsx';

interface Props {
  product: WordedProduct;
  state: EditingState;
  editing: SkuCopyEditing;
  /** The page lets the seller change nothing. */
  disabled: boolean;
  /** The same, or a request runs. */
  closed: boolean;
}

const LONGEST_REQUIREMENT = 1000;
const PAUSE_MS = 500;
/**
 * Label and value are the same text, so the state holds the Chinese words themselves.
 */
const APPROACH_OPTIONS = APPROACHES.map(value => ({ value, label: value }));
/**
 * The options follow the order of the keys in `POSITION_NAMES`. The cast is needed because
 * `Object.keys` is typed as returning plain strings.
 */
const POSITIONS = (Object.keys(POSITION_NAMES) as WordsPosition[]).map(value => ({
  value,
  label: POSITION_NAMES[value],
}));

/** Words that a model proposes. The seller can change them before they are used. */
export function ProposedWords({ product, state, editing, disabled, closed }: Props) {
  const { approach, enabled, running, candidates, position, rules } = state;
  // The result is spread onto the input below, so the hook provides what the field shows.
  const requirement = useTypedText({
    value: state.requirement,
    // The first argument describes the edit, and the second holds the part of the state that
    // changes.
    send: requirement => editing.edit({ kind: 'requirement', value: requirement }, { requirement }),
    pauseMs: PAUSE_MS,
    sentence: true,
  });
  // The place is taken before anything is filtered out. If the second of three candidates is
  // hidden, the places are 0 and 2, though the fields are named 候选1 and 候选2. The calls to the
  // editing object need the place, not the shown number.
  const proposals = candidates.flatMap((words, place) => {
    // Blanks the side that isn't wanted, in a copy. A candidate with only a suffix is therefore
    // hidden at position 'prefix', but remains in the state.
    const { prefix, suffix } = atPosition(words, position);
    const rule = rules.find(({ dimension }) => dimension === words.dimension);
    // The rule is copied with its choice of SKUs, and only its words are replaced. The count of
    // SKUs and the longest length thus hold for the SKUs that the seller has chosen for this
    // dimension.
    return rule && enabled.includes(words.dimension) && (prefix || suffix)
      ? [{ place, rule: { ...rule, prefix, suffix } }]
      : [];
  });

  // The button that stops waiting depends on `disabled`, not on `closed`: the running generation
  // itself makes `closed` true, and the button is needed just then. During a generation, the
  // status with the elapsed time takes the place of the usual request line.
  return (
    <>
      <div className="controls sku-copy-order">
        <span>推荐文案</span>
        <Select
          aria-label="文字位置"
          value={position}
          options={POSITIONS}
          disabled={closed}
          onChange={value => editing.edit({ kind: 'position', value }, { position: value })}
        />
        <Select
          aria-label="文案方向"
          value={approach}
          options={APPROACH_OPTIONS}
          disabled={closed}
          onChange={value => editing.edit({ kind: 'approach', value }, { approach: value })}
        />
        <Input
          {...requirement}
          className="sku-copy-requirement"
          aria-label="文案要求"
          placeholder="对文案的要求，可以不填"
          maxLength={LONGEST_REQUIREMENT}
          disabled={closed}
        />
        <ActionButton
          icon={<BulbOutlined />}
          loading={running?.work === 'generate'}
          disabled={closed || enabled.length === 0}
          disabledReason={enabled.length === 0 ? '请先勾选要加文字的SKU' : undefined}
          onClick={() => void editing.generate()}
        >
          生成文案
        </ActionButton>
      </div>
      {running?.work === 'generate' ? (
        <div className="controls sku-copy-running" role="status">
          <LoadingOutlined aria-hidden />
          <span>
            {running.label} · 已用 <Duration since={running.since} />
          </span>
          {!disabled && (
            <>
              <span className="hint">可以先填写规格文字以外的内容。</span>
              <ActionButton size="small" onClick={() => editing.leaveGeneration()}>
                不再等待
              </ActionButton>
            </>
          )}
        </div>
      ) : (
        <RequestLine state={state} of={['generate']} />
      )}
      {proposals.map(({ place, rule }, index) => (
        <div className="sku-copy-words" key={place}>
          <span>
            {DIMENSION_NAMES[rule.dimension]} · {wordedSkus(rule, product).length} 个SKU
          </span>
          <WordsFields
            name={`候选${index + 1}`}
            rule={rule}
            product={product}
            position={position}
            closed={closed}
            change={words => editing.editProposal(place, words)}
          >
            <ActionButton disabled={closed} onClick={() => void editing.previewProposal(place)}>
              预览并使用
            </ActionButton>
          </WordsFields>
        </div>
      ))}
    </>
  );
}
