/*
 * Renders a read-only summary of a draft: its main facts, the standing of its formal check and the
 * warnings of that check. The rows come from the form and from the counts that the readiness
 * sections return, while the small text helpers below turn stores and prices into one line each.
 * It keeps no state, so everything follows from the props.
 */
import {
  categoryNames,
  type Draft,
  type DraftCheck,
  type DraftSku,
  targetStores,
} from '../../contract/listings/drafts.ts';
import { ListingCheckSections } from '../../contract/readiness/index.ts';
import { type StoreRecord, storeLabel } from '../../contract/stores.ts';
import { CheckStatusTag } from './check-status.tsx';
import { priceRange } from './store-prices-and-stocks.ts';
import './listing-overview.css';

interface Props {
  item: Draft;
  /** Null until they have been read. */
  stores?: StoreRecord[] | null;
  check?: DraftCheck | null;
  /**
   * Tells whether the check still fits the draft. Left out, it counts as false, and the warnings
   * stay hidden even when a check is given.
   */
  checkCurrent?: boolean;
}

/** A summary of what will be created. */
export function ListingPlanOverview({ item, stores = [], check, checkCurrent = false }: Props) {
  const { form } = item;
  // The sections need a list, so null becomes an empty one here. The store row below still gets
  // the original value, because there null and empty read differently.
  const { summary, sections } = ListingCheckSections(item, stores ?? [], { check, checkCurrent });
  const formal = sections.find(({ key }) => key === 'formal');
  const rows = [
    ['商品标题', form.title || '待填写'],
    ['目标店铺', storesText(targetStores(form), stores)],
    ['发布日期', form.publish_date || '未填写'],
    ['类目', categoryNames(form).filter(Boolean).join(' / ') || '待填写'],
    ['图片', `主图 ${summary.main} · 详情图 ${summary.detail} 张 · SKU ${form.skus?.length ?? 0} 条`],
    ['价格', pricesText(item)],
  ];
  return (
    <section className="plan-overview" aria-label="商品方案总览">
      <h4>商品方案总览</h4>
      <dl>
        {rows.map(([term, value]) => (
          <div key={term}>
            <dt>{term}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {formal && (
        <p role="status" data-status={formal.status}>
          <CheckStatusTag status={formal.status} />
          {/* What is still to do is in the list of hints, each with its way out. Its number stands above. */}
          {formal.status === 'blocked' ? (
            <span className="visually-hidden">{formal.issues.join('；')}</span>
          ) : (
            <Lines texts={formal.issues} />
          )}
        </p>
      )}
      {checkCurrent && check && check.warnings.length > 0 && (
        <p className="plan-overview-warnings">
          {check.requires_confirmation ? (
            <span title={check.warnings.join('\n')}>待你确认的预警：{check.warnings.length} 条</span>
          ) : (
            <>
              已按当前检查放行的预警：
              <Lines texts={check.warnings} />
            </>
          )}
        </p>
      )}
      <small>此处汇总当前方案。创建时仍按原流程正式检查；检查通过不代表平台已发布。</small>
    </section>
  );
}

function Lines({ texts }: { texts: string[] }) {
  const text = texts.join('；');
  return <span title={text}>{text}</span>;
}

/**
 * With null stores, two ids give just "2 家店铺". With a loaded list, an id that is not in it is
 * shown itself, marked as not loaded. Without ids the text is "0 家店铺：未选择", whether or not the
 * stores have been read.
 */
function storesText(ids: string[], stores: StoreRecord[] | null): string {
  if (!stores && ids.length > 0) return `${ids.length} 家店铺`;
  const names = ids.map(id => {
    const store = stores?.find(({ record_id }) => record_id === id);
    // A line ends between two stores, not inside a name.
    return store ? storeLabel(store).replaceAll(' ', '\u00a0') : `${id}（配置未加载）`;
  });
  return `${ids.length} 家店铺：${names.join('、') || '未选择'}`;
}

function pricesText({ form }: Draft): string {
  const range = priceRange(form) || '待填写';
  // One row without a price is enough for the remark, also when no range exists: the text is then
  // "待填写（有SKU还没有填价格）". Without any rows the remark is left out.
  return form.skus?.some(sku => !hasPrice(sku)) ? `${range}（有SKU还没有填价格）` : range;
}

/**
 * Number turns null and an empty text into 0, and other text into NaN, so all of these count as no
 * price, as do zero and negative numbers.
 */
function hasPrice({ price }: DraftSku): boolean {
  return Number.isFinite(Number(price)) && Number(price) > 0;
}
