/*
 * Lets the seller choose, save, restore or have suggested a name for each spec. Choices aren't
 * kept here: they go to the product as unsaved input and return through `specs`, where `name` is
 * what is on screen and `savedName` what is stored. An adopted plan is plain text; otherwise the
 * seller gets either the line for reading the marketplace's names or, once the plan has them and
 * is named, the three buttons. Those buttons share NAMES_PLACE, hence the single outcome line.
 */
import { ReloadOutlined } from '@ant-design/icons';
import { Select } from 'antd';
import { useId } from 'react';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { same } from '../../../kit/record-parts.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { untilLeft } from '../../open-product/until-left.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { NAMES_PLACE, restoreNames, saveNames, suggestNames } from './actions.ts';
import type { usePlatformNames } from './platform-names.ts';
import { nameProblem, type PlannedSku, type Spec } from './sku-plan.ts';

interface Props {
  product: OpenProduct;
  specs: Spec[];
  skus: PlannedSku[];
  /** The marketplace's names; empty as long as they aren't known. */
  offered: string[];
  platform: ReturnType<typeof usePlatformNames>;
  /** The plan has the marketplace's names for the listing's store and category. */
  isCurrent: boolean;
  /** The plan has names. Before that, they are chosen together with it. */
  isNamed: boolean;
  isAdopted: boolean;
  /** Why nothing can be changed now. */
  closed: string;
}

/** What the specs are called on the marketplace. */
export function SpecNames(props: Props) {
  const { product, specs, skus, offered, platform, isCurrent, isNamed, isAdopted, closed } = props;
  const { outcomes } = useProduct(product);
  const isEdited = specs.some(({ name, savedName }) => name !== savedName);
  const isSuggested = specs.some(({ suggestedName }) => suggestedName);
  // Looks at the saved names, not those on screen. Restoring is therefore offered when either the
  // saved names differ from the original ones or there are unsaved choices to undo.
  const isOriginal = specs.every(({ savedName, originalName }) => savedName === originalName);
  // Blocks saving only. Suggesting and restoring stay possible with an empty or unknown name,
  // since they are ways out of it.
  const problem = nameProblem(specs, offered);

  function change(index: number, name: string): void {
    product.tell(NAMES_PLACE, null);
    // Unsaved names are matched to specs by position, so the whole list is kept even when one name
    // changes.
    const names = specs.map((spec, place) => (place === index ? name : spec.name));
    const saved = specs.map(({ savedName }) => savedName);
    // Going back to the saved names leaves no unsaved input. With 款式 and 尺寸 saved, choosing 规格
    // first keeps [规格, 尺寸]; choosing 款式 again passes undefined.
    product.keepInput({ spec_names: same(names, saved) ? undefined : names });
  }

  // Each spec gets the SKU values at its own index, without repeats: SKUs 白色/大号 and 白色/小号 give
  // “白色” for the first and “大号 / 小号” for the second. The fields stay disabled until there are
  // names to choose from.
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
            disabled={closed !== '' || offered.length === 0}
            change={name => change(index, name)}
          />
        ))}
      </div>
      {!isAdopted && !isCurrent && <PlatformRead {...platform} />}
      {!isAdopted && isCurrent && isNamed && (
        <div className="controls">
          <RunButton
            disabled={Boolean(closed || problem) || !isEdited}
            disabledReason={closed || problem || '没有需要保存的改动'}
            run={() => saveNames(product, specs)}
          >
            保存最终规格类型名称
          </RunButton>
          <RunButton
            disabled={Boolean(closed)}
            disabledReason={closed}
            run={() => untilLeft(product, () => suggestNames(product))}
          >
            {isSuggested ? 'AI重新建议' : 'AI建议名称'}
          </RunButton>
          <RunButton
            disabled={Boolean(closed) || (isOriginal && !isEdited)}
            disabledReason={closed || '已经是原来的名称'}
            run={() => restoreNames(product, specs)}
          >
            恢复原名称
          </RunButton>
          {isEdited && <StatusTag status="未保存" />}
        </div>
      )}
      <OutcomeLine outcome={outcomes[NAMES_PLACE]} />
    </>
  );
}

interface SpecProps {
  spec: Spec;
  /** All that buyers can choose. */
  values: string;
  offered: string[];
  isAdopted: boolean;
  disabled: boolean;
  /**
   * Takes the name alone; the parent has already bound the position of the spec.
   */
  change(name: string): void;
}

function SpecName({ spec, values, offered, isAdopted, disabled, change }: SpecProps) {
  // Must stay above the return for adopted plans, as hooks have to run in the same order on every
  // render.
  const id = useId();
  const { caption, name, originalName, suggestedName } = spec;
  if (isAdopted)
    return (
      <div className="spec">
        <span>{caption}</span>
        <b>{name || '—'}</b>
        <SpecValues values={values} />
      </div>
    );
  // An empty `offered` means the names aren't known, so nothing is marked then. With 规格 and 尺寸
  // offered, 款式 gets the warning; with nothing offered it doesn't.
  const isUnknown = name !== '' && offered.length > 0 && !offered.includes(name);
  // An empty name is passed to Select as undefined, because an empty string would count as a value
  // and hide the placeholder.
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

function SpecValues({ values }: Pick<SpecProps, 'values'>) {
  return (
    <span className="spec-values" title={values}>
      {values}
    </span>
  );
}

/** How the seller comes to the marketplace's names. */
function PlatformRead({ names, answered, failure, reading, canRead, read }: Props['platform']) {
  // Comes before any failure or result, since reading can't help until store and category are
  // chosen.
  if (!canRead)
    return (
      <p className="hint">请先到“检查与采用”选择目标店铺，到“基础资料”选择第三级类目，再核对规格名称。</p>
    );
  // An answer that is incomplete brings no names, so it counts as not read and the button stays
  // for another try.
  const isRead = names.length > 0;
  const text = failure
    ? `平台规格类型没有读取成功：${failure}`
    : isRead
      ? '已读取平台规格类型，请明确选择规格类型。'
      : '平台规格类型仍未读全；当前方案未改。';
  // The text is marked as a problem only after a failure or an answer without names; before the
  // first answer it stays a plain hint.
  return (
    <div className="controls spec-read" role="status">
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
