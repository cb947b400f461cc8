/*
 * Shows what each spec is called, lets the seller choose among the marketplace's names, and offers
 * to save, suggest or restore them. A choice isn't stored at once: the whole list of names goes to
 * `keep`, and a spec counts as edited while its name differs from its saved one. What stands below
 * the list depends on the plan: a plan without the current names gets either the control that
 * reads them or the ways to the store and category they depend on, and one that has them and is
 * already named gets the buttons. An adopted plan shows plain text without any of these.
 */
import { ReloadOutlined } from '@ant-design/icons';
import { Select } from 'antd';
import { categoryNames } from '../../../../contract/listings/drafts.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { untilLeft } from '../../open-product/until-left.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import type { Editor } from '../editor.ts';
import { keep } from '../unsaved.ts';
import { CHOOSE_CATEGORY, CHOOSE_STORE, takeWay } from '../where-to-settle.ts';
import type { usePlatformNames } from './marketplace-names.ts';
import { NAMES_READ, nameField, nameProblem, type PlannedSku, type Spec } from './sku-plan.ts';
import { restoreNames, saveNames, suggestNames } from './spec-name-actions.ts';

interface Props {
  editor: Editor;
  specs: Spec[];
  skus: PlannedSku[];
  /** The marketplace's names; empty as long as they aren't known. */
  offered: string[];
  platform: ReturnType<typeof usePlatformNames>;
  /** The plan has the marketplace's names for the listing's store and category. */
  isCurrent: boolean;
}

/** What the specs are called on the marketplace. */
export function SpecNames({ editor, specs, skus, offered, platform, isCurrent }: Props) {
  const { product, state, facts, editable } = editor;
  const { isAdopted } = facts;
  // Without any, they are chosen together with the plan of the SKUs.
  const isNamed = Boolean(facts.plan?.sku_plan?.dimensions.length);
  // One entry for each spec, in the order of `specs`, just like the changed names below. The
  // position alone ties a name to its saved one.
  const saved = specs.map(({ savedName }) => savedName);
  // The names are kept as one list, so changing one has to carry the others along: with the names
  // [A, B], change(1, 'C') keeps [A, C].
  const change = (index: number, name: string) =>
    keep(
      product,
      'spec_names',
      specs.map((spec, place) => (place === index ? name : spec.name)),
      saved,
    );
  return (
    <>
      <div className="spec-list">
        {specs.map((spec, index) => (
          <SpecName
            key={spec.caption}
            spec={spec}
            values={[...new Set(skus.map(({ values }) => values[index]))].join(' / ')}
            offered={offered}
            isAdopted={isAdopted}
            disabled={!editable || offered.length === 0}
            change={name => change(index, name)}
          />
        ))}
      </div>
      {!isAdopted &&
        !isCurrent &&
        (platform.canRead ? <PlatformRead {...platform} /> : <Target editor={editor} />)}
      {!isAdopted && isCurrent && isNamed && (
        <NameButtons editor={editor} specs={specs} problem={nameProblem(specs, offered)} />
      )}
      <OutcomeLine outcome={state.outcomes.spec_names} />
    </>
  );
}

interface ButtonProps extends Pick<Props, 'editor' | 'specs'> {
  /** Why the names can't be saved. Empty when they can. */
  problem: string;
}

function NameButtons({ editor: { product, editable }, specs, problem }: ButtonProps) {
  // Choosing the saved name again ends the edit, which disables saving and takes the tag away.
  const isEdited = specs.some(({ name, savedName }) => name !== savedName);
  const isSuggested = specs.some(({ suggestedName }) => suggestedName);
  // Looks at the saved names, not at those on screen. That is why the restore button also asks for
  // `isEdited`: when the originals are saved but another name has just been chosen, restoring must
  // still be possible.
  const isOriginal = specs.every(({ savedName, originalName }) => savedName === originalName);
  return (
    <div className="controls">
      <RunButton
        disabled={!editable || problem !== '' || !isEdited}
        disabledReason={editable ? problem || '没有需要保存的改动' : undefined}
        run={() => saveNames(product, specs)}
      >
        保存最终规格类型名称
      </RunButton>
      <RunButton disabled={!editable} run={() => untilLeft(product, () => suggestNames(product))}>
        {isSuggested ? 'AI重新建议' : 'AI建议名称'}
      </RunButton>
      <RunButton
        disabled={!editable || (isOriginal && !isEdited)}
        disabledReason={editable ? '已经是原来的名称' : undefined}
        run={() => restoreNames(product, specs)}
      >
        恢复原名称
      </RunButton>
      {isEdited && <StatusTag status="未保存" />}
    </div>
  );
}

interface SpecProps {
  spec: Spec;
  /** All that buyers can choose. */
  values: string;
  offered: string[];
  isAdopted: boolean;
  disabled: boolean;
  change(name: string): void;
}

function SpecName({ spec, values, offered, isAdopted, disabled, change }: SpecProps) {
  // `updateSkuPlan` leads to this same id when the name of a spec is at fault, so the select has
  // to carry it.
  const id = nameField(spec);
  const { caption, name, originalName, suggestedName } = spec;
  if (isAdopted)
    return (
      <div className="spec">
        <span>{caption}</span>
        <b>{name || '—'}</b>
        <SpecValues values={values} />
      </div>
    );
  // A name can be judged only against known names. Without the check for an empty list, each
  // chosen name would be marked as wrong until the marketplace's names are there. An empty name is
  // merely not chosen yet and gets the placeholder instead.
  const isUnknown = name !== '' && offered.length > 0 && !offered.includes(name);
  return (
    <div className="spec">
      <label htmlFor={id}>{caption}</label>
      <Select
        id={id}
        placeholder="请选择展示规格名称"
        status={isUnknown ? 'warning' : undefined}
        showSearch={{ optionFilterProp: 'label' }}
        notFoundContent="没有匹配的名称"
        disabled={disabled}
        value={name || undefined}
        options={offered.map(value => ({ value, label: value }))}
        onChange={change}
      />
      <SpecValues values={values} />
      {isUnknown ? (
        <small className="spec-problem">平台没有这个名称，请重新选择</small>
      ) : (
        originalName && (
          <small>
            原名称 {originalName} · AI建议 {suggestedName || '—'}
          </small>
        )
      )}
    </div>
  );
}

/**
 * Gets the values already joined and without duplicates: for SKUs with the values 红/S, 红/M and
 * 蓝/S, the first spec shows "红 / 蓝" and the second "S / M".
 */
function SpecValues({ values }: Pick<SpecProps, 'values'>) {
  return (
    <span className="spec-values" title={values}>
      {values}
    </span>
  );
}

/** Leads to what the marketplace's names depend on. */
function Target({ editor }: { editor: Editor }) {
  const { form } = editor.job;
  // Holds what is still to be chosen, each with the way there, and feeds both the hint and the
  // buttons. A category with one empty level counts as not chosen.
  const lacks = [
    ...(form.store_id ? [] : [{ name: '目标店铺', way: CHOOSE_STORE }]),
    ...(categoryNames(form).every(Boolean) ? [] : [{ name: '三级类目', way: CHOOSE_CATEGORY }]),
  ];
  return (
    <div className="controls spec-read">
      <span className="hint">选好{lacks.map(({ name }) => name).join('和')}，才能核对规格名称。</span>
      {lacks.map(({ way }) => (
        <ActionButton key={way.label} size="small" onClick={() => takeWay(editor, way)}>
          {way.label}
        </ActionButton>
      ))}
    </div>
  );
}

/** How the seller comes to the marketplace's names. */
function PlatformRead({ names, answered, failure, reading, read }: Props['platform']) {
  // The button goes away once there are names. An answer without names leaves it in place, so that
  // the seller can read again.
  const isRead = names.length > 0;
  // A failure comes first, even when there are names. While a read is running, its own text
  // replaces this one. The text about an incomplete list is a plain hint before the first answer
  // and is marked as a problem after it.
  const text = failure
    ? `没能读到平台规格类型：${failure}`
    : isRead
      ? '已读取平台规格类型，请明确选择规格类型。'
      : '平台规格类型仍未读全；当前方案未改。';
  return (
    <div id={NAMES_READ} className="controls spec-read" role="status">
      {!isRead && (
        <ActionButton icon={<ReloadOutlined />} loading={reading} onClick={() => read()}>
          读取平台规格类型
        </ActionButton>
      )}
      <span className={failure || (answered && !isRead) ? 'spec-problem' : 'hint'}>
        {reading ? '正在读取平台规格类型…' : text}
      </span>
    </div>
  );
}
