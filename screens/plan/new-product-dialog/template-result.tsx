/*
 * Shows the outcome of reading a template: a request to correct it when it is invalid, a line on
 * reference data, the issues, and a paged table of the SKUs. Errors are listed one by one, because
 * each has its own place to correct. Lesser issues with the same message share one line, and
 * warnings come last. In the table, gaps are filled with words whose look tells a needed value
 * from an optional one.
 */
import { Table, type TableColumnsType, Tooltip } from 'antd';
import { isRecord } from '../../../contract/payload.ts';
import type { TemplatePreview } from '../../../contract/products/plan-start.ts';
import type { TemplateIssue, TemplateSku } from '../../../contract/products/template.ts';

/**
 * Reads the same as `OPTIONAL` but has the look of open work. It stands for a missing
 * specification or selling price.
 */
const TO_ADD = <span className="intake-open">待补</span>;
/** The listing doesn't need it. */
const OPTIONAL = <span className="intake-optional">待补</span>;

/**
 * The layout is fixed, so the specification, the one column without a width, gets the space that
 * the others leave.
 */
const COLUMNS: TableColumnsType<TemplateSku> = [
  { title: '规格', dataIndex: 'specification', render: text => text || TO_ADD },
  { title: '单位', dataIndex: 'unit', width: 42 },
  { title: '装数', dataIndex: 'quantity', width: 42, align: 'right' },
  { title: '产品成本', dataIndex: 'cost', width: 66, align: 'right', render: yuan => money(yuan) },
  { title: '运费', dataIndex: 'shipping_fee', width: 52, align: 'right', render: yuan => money(yuan) },
  {
    title: '加价系数',
    dataIndex: 'pricing_factor',
    width: 66,
    align: 'right',
    render: text => text || OPTIONAL,
  },
  { title: '售价', dataIndex: 'price', width: 60, align: 'right', render: yuan => money(yuan, TO_ADD) },
  {
    title: '库存',
    dataIndex: 'stock',
    width: 50,
    align: 'right',
    // Only a stock that is null or undefined is to be checked. With `||`, a stock of 0 would be
    // shown as unknown, too.
    render: (stock, { stock_source }) => <Tooltip title={stock_source}>{stock ?? '待核对'}</Tooltip>,
  },
];

/**
 * Null means missing, while zero is an amount: 0 gives “0.00”, and 12.5 gives “12.50”.
 */
function money(yuan: number | null, missing = OPTIONAL) {
  return yuan === null ? missing : yuan.toFixed(2);
}

/** What was read from the seller's template, and what has to be changed in it. */
export function TemplateResult({ template }: { template: TemplatePreview }) {
  const { valid, skus, issues, warnings, reference } = template;
  const errors = issues.filter(({ level }) => level === 'error');
  return (
    <div className="intake-result">
      {!valid && <p className="intake-open">请在表格里改好并保存，再点“换一份”上传。</p>}
      {isRecord(reference) && <p className="hint">{referenceText(reference)}</p>}
      {issues.length + warnings.length > 0 && (
        <ul className="intake-issues">
          {errors.map(({ field, message }) => (
            <li key={field + message} className="intake-failure">
              {field}：{message}
            </li>
          ))}
          {[...alike(issues)].map(([message, fields]) => (
            <li key={message} className="intake-open">
              {fields[0]}
              {fields.length > 1 && `等 ${fields.length} 处`}：{message}
            </li>
          ))}
          {warnings.map(warning => (
            <li key={warning}>{warning}</li>
          ))}
        </ul>
      )}
      {skus.length > 0 && (
        <Table
          className="intake-table"
          size="small"
          tableLayout="fixed"
          rowKey="row"
          columns={COLUMNS}
          dataSource={skus}
          pagination={{ pageSize: 8, size: 'small', hideOnSinglePage: true, showSizeChanger: false }}
        />
      )}
    </div>
  );
}

/** What can wait. Most rows lack the same. */
function alike(issues: TemplateIssue[]): Map<string, string[]> {
  // Errors are left out because they already have lines of their own.
  const open = issues.filter(({ level }) => level !== 'error');
  // Groups keep the order in which their messages first occur. Two issues with one message for the
  // fields A and B become [A, B], shown as “A 等 2 处”.
  const groups = Map.groupBy(open, ({ message }) => message);
  return new Map([...groups].map(([message, group]) => [message, group.map(({ field }) => field)]));
}

function referenceText({ title, specifications }: Record<string, unknown>): string {
  // The reference is only known to be a record, so a list that is absent or of another type counts
  // as 0.
  const count = Array.isArray(specifications) ? specifications.length : 0;
  return `${title} · ${count} 条参考SKU（未采用为本款规格）`;
}
