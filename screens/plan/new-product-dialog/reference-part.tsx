/*
 * Builds the fold in which the seller links a marketplace product and sees what was read from it.
 * Typing goes to `intake.enter` and reading to `intake.readReference`; the results come back
 * through `state`, so nothing is stored here. As long as there is no `reference`, `News` tells the
 * purpose, the progress or the failure; afterwards `ReferenceResult` takes its place with the
 * title, issues, buyers' tags and prices.
 */
import { DownloadOutlined } from '@ant-design/icons';
import { Alert, Input, Table, type TableColumnsType } from 'antd';
import { useEffect, useId, useRef } from 'react';
import { isComplaint, REVIEW_FILTERS, type ReviewTag } from '../../../contract/products/buyer-complaints.ts';
import type {
  ReferencePreview,
  ReferenceSpecification,
} from '../../../contract/products/marketplace-product.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { helpWhileReading, unreadNews } from '../../kit/product-page-texts.ts';
import type { Fold } from './folds.tsx';
import type { NewProduct, NewProductState } from './new-product/index.ts';

const COLUMNS: TableColumnsType<ReferenceSpecification> = [
  {
    title: '参考规格',
    dataIndex: 'values',
    // A colour and a size become “颜色：红，尺寸：M”. A specification without values gives an empty text
    // and falls back to the label of a SKU without details.
    render: (values: ReferenceSpecification['values']) =>
      values.map(({ name, value }) => `${name}：${value}`).join('，') || skuLabel({}),
  },
  {
    title: '参考价（元）',
    dataIndex: 'reference_price_yuan',
    align: 'right',
    // 12.5 shows as 12.50 and 0 as 0.00; a price that is missing or not a finite number shows as a
    // dash.
    render: yuan => (Number.isFinite(yuan) ? yuan.toFixed(2) : '—'),
  },
];

/**
 * Also the name by which the help texts refer to the button, so the label and the texts change
 * together.
 */
const READ = '读取参考商品';
const PURPOSE =
  '只参考它的结构和差评，不带入规格、价格和图片。想照样上架，请到“商品填写”粘贴链接，资料会一起带入。';
const READING = `正在读取，可以接着填写。${helpWhileReading(READ)}`;
const WITHOUT = '不参考它，就清空链接。';
/**
 * Class names by type of news. `info` has none and keeps the normal text style.
 */
const TONES = { warning: 'intake-open', info: undefined, error: 'intake-failure' };

interface Props {
  intake: NewProduct;
  state: NewProductState;
  disabled: boolean;
}

/** Another product of the marketplace, from which the plan learns. */
export function referenceFold(props: Props): Fold {
  // The fold counts as open once a link is entered, and its note stays empty until a product has
  // been read.
  const { link, reference } = props.state;
  return {
    title: '参考拼多多商品',
    note: reference?.reference.title,
    isOpen: link !== '',
    content: <ReferencePart {...props} />,
  };
}

function ReferencePart({ intake, state, disabled }: Props) {
  const { link, isReading, reference, failures } = state;
  // Ties the label to the input, with an id that stays unique on the page.
  const id = useId();
  return (
    <div className="intake-field">
      <label htmlFor={id}>参考商品链接</label>
      <div className="intake-link">
        <Input
          className="intake-wide"
          id={id}
          placeholder="粘贴拼多多参考商品链接"
          allowClear
          value={link}
          disabled={disabled}
          onChange={({ target }) => intake.enter({ link: target.value })}
          onPressEnter={() => void intake.readReference()}
        />
        <ActionButton
          icon={<DownloadOutlined />}
          loading={isReading}
          disabled={disabled || link.trim() === ''}
          disabledReason={link.trim() === '' ? '请先粘贴链接' : undefined}
          onClick={() => void intake.readReference()}
        >
          {READ}
        </ActionButton>
      </div>
      {reference ? (
        <ReferenceResult {...reference} />
      ) : (
        <News isReading={isReading} failure={failures.reference} />
      )}
    </div>
  );
}

/** What the page is read for, how far that is, or why it has brought nothing. */
function News({ isReading, failure }: { isReading: boolean; failure: string }) {
  const place = useRef<HTMLParagraphElement>(null);
  // It is the last line of the dialog, and may be longer than the one before.
  useEffect(() => {
    // The purpose text doesn't scroll, so the dialog stays where it is until reading begins or
    // fails. `nearest` moves it no further than needed, and not at all if the line is in view.
    if (isReading || failure) place.current?.scrollIntoView({ block: 'nearest' });
  }, [isReading, failure]);
  // Reading goes before a failure, so an old failure is hidden during a new attempt. `READING`
  // comes without a tone, which leaves the class unset.
  const [text, tone] = isReading ? [READING] : failure ? explained(failure) : [PURPOSE, 'hint'];
  return (
    <p ref={place} className={tone} role="status">
      {text}
    </p>
  );
}

/** Says how the seller goes on. */
function explained(failure: string): [text: string, tone?: string] {
  const { type, title, description = '' } = unreadNews(failure, READ);
  // The advice to clear the link is added for every type but a warning.
  return [`${title}。${description}${type === 'warning' ? '' : WITHOUT}`, TONES[type]];
}

/**
 * A tag “偏小” with the count text “12” becomes “偏小（12）”; without a count text only the label
 * remains.
 */
function tagsText(tags: ReviewTag[]): string {
  return tags.map(({ label, count_text }) => label + (count_text ? `（${count_text}）` : '')).join('、');
}

/**
 * Shows a reading even when it isn't `valid`: the box then turns into a warning that lists the
 * issues, and the rest still follows.
 */
function ReferenceResult({ valid, issues, coverage, reference }: ReferencePreview) {
  const { title, specifications, negative_reviews: reviews } = reference;
  // Splits the tags in two, and leaves the page's own filters, such as “全部”, out of the second
  // list. The notice about missing reviews looks at all tags instead, so it doesn't appear when
  // there are only filters.
  const complaints = reviews.tags.filter(isComplaint);
  // Only the seller can tell whether “偏小” is a fault.
  const others = reviews.tags.filter(
    tag => !isComplaint(tag) && !['全部', ...REVIEW_FILTERS].includes(tag.label),
  );
  return (
    <div className="intake-result">
      <Alert
        type={valid ? 'info' : 'warning'}
        showIcon
        title={title}
        description={issues.map(({ message }) => message).join('；')}
      />
      {complaints.length > 0 && <p>买家常说的不足：{tagsText(complaints)}。</p>}
      {others.length > 0 && <p className="hint">买家的评价：{tagsText(others)}。</p>}
      {reviews.tags.length === 0 && (
        <p className="intake-open">没有读到买家的评价，可能还没有人评价。要再试一次，请点“{READ}”。</p>
      )}
      {coverage && (
        <p className="hint">
          已提取 {coverage.sku_count} 个SKU，其中 {coverage.priced_sku_count} 个有价格；主图{' '}
          {coverage.main_images} 张，详情图 {coverage.detail_images} 张；属性 {coverage.attribute_count}{' '}
          项。图片内容尚待生成方案时全量分批分析。
        </p>
      )}
      <Table
        className="intake-table"
        size="small"
        rowKey={specification => specifications.indexOf(specification)}
        columns={COLUMNS}
        dataSource={specifications}
        pagination={{ pageSize: 6, size: 'small', hideOnSinglePage: true, showSizeChanger: false }}
      />
      <p className="hint">
        价格按本次页面数据中的组合对应；未折算多件优惠，不作为本款售价。库存、视频和全部评论未读取；差评读取状态：
        {reviews.status || '未知'}。
      </p>
    </div>
  );
}
