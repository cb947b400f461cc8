/*
 * Shows the controls for adding words around the original spec texts: one row of fields for each
 * offered rule, then buttons to preview the result, restore the originals or import confirmed
 * words. The rules, the enabled dimensions and the running request are read from the editing
 * state, and each change or request goes through the editing object, so nothing is stored here.
 * The proposals that follow are drawn by ProposedWords from the same props.
 */
import { EllipsisOutlined, EyeOutlined, RollbackOutlined } from '@ant-design/icons';
import { Checkbox, Select } from 'antd';
import type { RefObject } from 'react';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import { DIMENSIONS } from '../../../contract/skus/sop-sku-limits.ts';
import type { SkuCopyRuleDraft } from '../../../contract/skus/texts.ts';
import { ActionButton, MenuButton } from '../../kit/actions/index.ts';
import type { EditingState, SkuCopyEditing } from './editing.ts';
import type { SkuCopyJob } from './product.ts';
import { ProposedWords } from './proposed-words.tsx';
import { RequestLine } from './request-line.tsx';
import { ALL, DIMENSION_NAMES, SAVED, TICKED, type WordedProduct } from './words.ts';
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

interface AddedWordsProps extends Props, Pick<SkuCopyJob, 'preparation'> {
  /**
   * Handed in by the parent so that it can reach the preview button's element from outside.
   */
  previewButton: RefObject<HTMLButtonElement | null>;
}

/** Words that the seller or a model puts around the original texts. */
export function AddedWords({ preparation, previewButton, ...props }: AddedWordsProps) {
  const { product, state, editing, closed } = props;
  const { rules, enabled, running } = state;
  // A missing list counts as 0, which hides the line about imported words.
  const imported = preparation.imported_copy_claims?.length ?? 0;
  // The second text can't get words while the SKUs have only one, but the seller can always take them away again.
  const offered = rules.filter(
    ({ dimension }) => dimension === 'value1' || product.form.spec2 || enabled.includes(dimension),
  );

  return (
    <section aria-label="添加文字">
      <div className="controls">
        <h3>添加文字</h3>
        <span className="hint">原规格保持不变。请核对每处文字与实物相符。</span>
      </div>
      {offered.map(rule => (
        <RuleRow key={rule.dimension} rule={rule} {...props} />
      ))}
      <div className="controls sku-copy-actions">
        <ActionButton
          ref={previewButton}
          icon={<EyeOutlined />}
          loading={running?.work === 'preview'}
          disabled={closed || enabled.length === 0}
          disabledReason={enabled.length === 0 ? '请先勾选要加文字的SKU' : undefined}
          onClick={() => void editing.previewRules()}
        >
          预览文案
        </ActionButton>
        <ActionButton
          icon={<RollbackOutlined />}
          disabled={closed || !preparation.sku_copy}
          disabledReason={preparation.sku_copy ? undefined : '规格文字还没有改过'}
          onClick={() => void editing.previewOriginals()}
        >
          恢复原规格
        </ActionButton>
        {/* Confirmed words belong to a product of a source table. */}
        {preparation.matrix && (
          <MenuButton
            icon={<EllipsisOutlined />}
            aria-label="更多文案操作"
            disabled={closed}
            menu={{
              items: [{ key: 'import', label: '导入已确认文案' }],
              // The menu has a single entry, so the handler doesn't look at which key was clicked.
              onClick: () => void editing.importClaims(),
            }}
          />
        )}
        <RequestLine state={state} of={['preview', 'apply', 'import']} />
      </div>
      {imported > 0 && (
        <p className="hint">已导入 {imported} 条既有确认文案。相同文案沿用原适用条件，不重复确认。</p>
      )}
      <ProposedWords {...props} />
    </section>
  );
}

/**
 * Edits one rule. Each edit hands over two things: a description of what the seller did, marked by
 * its kind, and the fields of the state that change with it.
 */
function RuleRow({ rule, product, state, editing, closed }: Props & { rule: SkuCopyRuleDraft }) {
  // The sku_id holds either the id of one SKU or one of the markers ALL, SAVED and TICKED, so it
  // can serve directly as the value of the scope select.
  const { dimension, sku_id } = rule;
  const name = DIMENSION_NAMES[dimension];
  const enabled = state.enabled.includes(dimension);
  const enable = (isWanted: boolean) => {
    // Filtering DIMENSIONS instead of appending keeps the enabled list in that fixed order,
    // whichever box was ticked first, and rules out duplicates.
    const value = DIMENSIONS.filter(other =>
      other === dimension ? isWanted : state.enabled.includes(other),
    );
    editing.edit({ kind: 'dimensions', value }, { enabled: value });
  };
  // Only SAVED relies on the stored sku_ids. Any other scope sets them to undefined, and without
  // them scopesOf no longer offers the saved scope.
  const choose = (sku_id: string) =>
    editing.editRule(
      dimension,
      { kind: 'rule_scope', dimension, sku_id },
      sku_id === SAVED ? { sku_id } : { sku_id, sku_ids: undefined },
    );
  // The conditions belong to the earlier words.
  const write = (words: Partial<SkuCopyRuleDraft>) =>
    editing.editRule(
      dimension,
      { kind: 'candidate_edit', dimension, ...words },
      { ...words, conditions: '' },
    );

  // The fields are drawn only while the dimension is enabled. Unticking the box sends just the new
  // list of dimensions and leaves the rule's words alone.
  return (
    <div className="sku-copy-words">
      <Checkbox checked={enabled} disabled={closed} onChange={event => enable(event.target.checked)}>
        {name}文案
      </Checkbox>
      {enabled && (
        <WordsFields name={name} rule={rule} product={product} closed={closed} change={write}>
          <Select
            aria-label={`${name}应用范围`}
            value={sku_id}
            options={scopesOf(rule, product)}
            showSearch={{ optionFilterProp: 'label' }}
            popupMatchSelectWidth={false}
            disabled={closed}
            onChange={choose}
          />
        </WordsFields>
      )}
    </div>
  );
}

/**
 * Builds the options of the scope select: the whole column first, then the saved and the ticked
 * SKUs if there are some, then each SKU alone.
 */
function scopesOf({ sku_id, sku_ids = [] }: SkuCopyRuleDraft, { form, selected }: WordedProduct) {
  const { skus = [] } = form;
  // Counts only saved SKUs that still exist: with three saved and one removed since, the label
  // says 2. The option itself depends on the stored ids, so it remains even when the count falls
  // to 0.
  const saved = skus.filter(({ id }) => sku_ids.includes(id));
  // A rule can still point at a SKU that was removed. It gets an option of its own, because a
  // select without a matching option would show the bare id.
  const isGone = ![ALL, SAVED, TICKED].includes(sku_id) && !skus.some(({ id }) => id === sku_id);
  return [
    { value: ALL, label: '整列应用' },
    ...(sku_ids.length > 0 ? [{ value: SAVED, label: `上次的 ${saved.length} 个SKU` }] : []),
    ...(selected.length > 0 ? [{ value: TICKED, label: `仅已勾选的 ${selected.length} 个SKU` }] : []),
    ...(isGone ? [{ value: sku_id, label: '已移除的SKU' }] : []),
    ...skus.map(sku => ({ value: sku.id, label: skuLabel(sku) })),
  ];
}
