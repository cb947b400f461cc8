/*
 * Turns a draft and its last check into a panel: a head with progress and the most urgent hint,
 * then a summary, the sections, all hints and the state of each chosen store. The contract's
 * functions do the checking; this code sorts, shortens and displays. The head and the list read
 * the same sorted hints, so the first in the list is also the one in the head. A locate button
 * hands its hint to `onNavigate`, and the parent decides where to go.
 */
import { Fragment, memo, useId } from 'react';
import type { Draft, DraftCheck } from '../../contract/listings/drafts.ts';
import {
  type AttributeState,
  builderCheckHints,
  type CheckIssue,
  type CheckSection,
  type IssueKind,
  type IssueTarget,
  ListingCheckSections,
  type ListingReadiness,
} from '../../contract/readiness/index.ts';
import { type StoreRecord, storeLabel } from '../../contract/stores.ts';
import { StatusTag, type Tone } from '../kit/state-colors.tsx';
import { CheckStatusTag, checkStatusLabels } from './check-status.tsx';
import { imageName } from './image-name.ts';
import './readiness-panel.css';

type Navigate = (target: IssueTarget, hint: CheckIssue) => void;

interface Props {
  item: Draft;
  /** Null until they have been read. */
  stores?: StoreRecord[] | null;
  check?: DraftCheck | null;
  checkCurrent?: boolean;
  attributeState?: AttributeState | null;
  /**
   * Gets the whole hint besides its target, since a target such as `sku` doesn't tell which SKU is
   * meant.
   */
  onNavigate?: Navigate;
  /** In a narrow window, the panel is only its head until the seller unfolds it. */
  unfolded?: boolean;
  /**
   * Gets the state that the seller wants. The panel keeps none itself, so it stays as it is until
   * the parent passes a new `unfolded`.
   */
  onUnfold?: (unfolded: boolean) => void;
}

/**
 * For the hidden text of a section only. Five issues give the first three and `（共 5 项）`; the
 * tooltip has all five.
 */
const ITEMS_SHOWN = 3;

/** The most urgent first. */
const KIND_TONES: Record<IssueKind, Tone> = {
  缺失: 'warning',
  冲突: 'warning',
  预警: 'warning',
  需确认: 'warning',
  提醒: 'info',
  建议: 'neutral',
  可自动处理: 'success',
};

/**
 * The order of the keys above is the ranking, so moving a line there also changes which hint comes
 * first. Colours play no part: four kinds share `warning` but still rank one after another.
 */
const URGENCY = Object.keys(KIND_TONES);

/** Shows how complete a draft is, what is missing, and for which store. */
export const ListingReadinessPanel = memo(function ListingReadinessPanel({
  item,
  stores = [],
  check,
  checkCurrent,
  attributeState,
  onNavigate,
  unfolded = false,
  onUnfold,
}: Props) {
  // Ties the fold button to its content through `aria-controls`, with an id that stays unique if
  // several panels are on the page.
  const content = useId();
  // Null stores count as an empty list here, so the checks can run before the stores are read. The
  // markup below tests `stores` itself and holds back the lines for each store while it is null.
  const readiness = ListingCheckSections(item, stores ?? [], { check, checkCurrent, attributeState });
  // 缺失 has index 0 and 提醒 index 4, so the difference of -4 puts the missing item first. Hints of
  // the same kind keep the order in which they came, because the sort is stable. `toSorted` leaves
  // the source list unchanged.
  const hints = builderCheckHints(item, readiness, check, { checkCurrent }).toSorted(
    (a, b) => URGENCY.indexOf(a.kind) - URGENCY.indexOf(b.kind),
  );
  const { label, passed, total, sections, storeChecks } = readiness;
  return (
    <section className="readiness" aria-label={label}>
      <div className="readiness-card panel" data-unfolded={unfolded}>
        <header>
          <h4>{label}</h4>
          <progress className="progress" aria-hidden="true" max={total} value={passed} />
          <StatusTag
            kind={passed === total ? 'success' : 'info'}
            title={sections
              .map(({ label, status }) => `${label}：${checkStatusLabels[status].label}`)
              .join('\n')}
          >
            已就绪 {passed}/{total} 区
          </StatusTag>
          {hints[0] && !unfolded && (
            <div className="readiness-next" title={hints[0].message}>
              <strong>待处理 {hints.length} 项</strong>
              <span>{hints[0].message}</span>
              <LocateButton hint={hints[0]} onNavigate={onNavigate} />
            </div>
          )}
          <button
            type="button"
            className="readiness-fold"
            aria-expanded={unfolded}
            aria-controls={content}
            onClick={() => onUnfold?.(!unfolded)}
          >
            {unfolded ? '收起' : '展开'}
          </button>
        </header>
        <div className="readiness-content" id={content}>
          <p>边填边核对，只看资料是否齐全。</p>
          <p className="readiness-summary">
            {summaryLine(item, readiness).map((part, index) => (
              <Fragment key={part}>
                {index > 0 && ' · '}
                <span title={part}>{part}</span>
              </Fragment>
            ))}
          </p>
          <ul className="readiness-sections">
            {sections.map(section => (
              <Section key={section.key} section={section} />
            ))}
          </ul>
          <Hints hints={hints} onNavigate={onNavigate} />
          <section className="readiness-stores" aria-label="逐店配置检查">
            <h5>逐店配置检查</h5>
            {storeChecks.length === 0 && <p>选择目标店铺后显示</p>}
            {!stores && storeChecks.length > 0 && <p>读取到店铺资料后显示</p>}
            {stores &&
              storeChecks.map(({ id, missing }) => (
                <p key={id} data-missing={missing.length > 0}>
                  <strong>{storeName(id, stores)}</strong>：
                  {missing.length > 0
                    ? `待处理：${missing.join('、')}`
                    : '所需配置已填；登录和平台权限在执行前核验'}
                </p>
              ))}
          </section>
        </div>
      </div>
    </section>
  );
});

/** On screen only the state: the hints below say the same, each with its way out. */
function Section({ section: { key, label, status, issues } }: { section: CheckSection }) {
  // The tooltip holds every issue, one on each line. The hidden paragraph gives a shortened list
  // to screen readers, and is left out when there are no issues.
  return (
    <li data-section={key} data-status={status} title={issues.join('\n')}>
      <strong>{label}</strong>
      <CheckStatusTag status={status} />
      {issues.length > 0 && (
        <p className="visually-hidden">
          {issues.slice(0, ITEMS_SHOWN).join('；')}
          {issues.length > ITEMS_SHOWN && `（共 ${issues.length} 项）`}
        </p>
      )}
    </li>
  );
}

/**
 * The heading counts all hints, and the list isn't shortened. An empty list gets a sentence that
 * leaves the final word to the check.
 */
function Hints({ hints, onNavigate }: { hints: CheckIssue[]; onNavigate?: Navigate }) {
  return (
    <section className="readiness-hints" aria-label="待处理提示">
      <h5>待处理提示（{hints.length}）</h5>
      {hints.length > 0 && <p>仅汇总提示，点击定位后由您处理；不会自动修改资料或批准预警。</p>}
      {hints.length === 0 ? (
        <p>当前没有待处理提示；正式执行仍以检查结果为准。</p>
      ) : (
        <ul>
          {hints.map(hint => (
            <li key={hint.message}>
              <StatusTag kind={KIND_TONES[hint.kind]}>{hint.kind}</StatusTag>
              <span>{hint.message}</span>
              <LocateButton hint={hint} onNavigate={onNavigate} />
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}

function LocateButton({ hint, onNavigate }: { hint: CheckIssue; onNavigate?: Navigate }) {
  // The label includes the message, because a row of buttons that all read 定位 would sound alike in
  // a screen reader. Without `onNavigate` a click does nothing.
  return (
    <button
      type="button"
      aria-label={`定位：${hint.message}`}
      // Without this, the field loses the focus first, and another hint may take this place before the click.
      onMouseDown={event => event.preventDefault()}
      onClick={() => onNavigate?.(hint.target, hint)}
    >
      定位
    </button>
  );
}

/**
 * The parts also serve as React keys, so they must differ from each other; their leading labels
 * see to that even when the numbers are equal. Certificates and unused images are counted from the
 * assets, the other numbers come from the readiness summary. A draft without `skus` shows 0 as the
 * total.
 */
function summaryLine({ assets, form }: Draft, { summary }: ListingReadiness): string[] {
  const count = (category: string) => assets.filter(asset => asset.category === category).length;
  // The first main image in the order of `assets`; without one, the line says 待添加.
  const first = assets.find(({ category }) => category === 'main');
  return [
    `主图 ${summary.main}`,
    `详情图 ${summary.detail}`,
    `SKU图 ${summary.sku}/${form.skus?.length ?? 0}`,
    `首图 ${first ? imageName(first) : '待添加'}`,
    `资质图 ${count('qualification')}`,
    `已停用 ${count('unused')}`,
    `属性 ${summary.attributes} 项`,
  ];
}

/**
 * A chosen store may have no record in the list. Its id is shown then, so the line still tells
 * which store is meant.
 */
function storeName(id: string, stores: StoreRecord[]): string {
  const store = stores.find(({ record_id }) => record_id === id);
  return store ? storeLabel(store) : id;
}
