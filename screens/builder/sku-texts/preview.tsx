/*
 * Shows in a dialog what a preview would change, and lets the seller apply it or close it. The
 * rows are derived from the preview, the job and the form in each render. The only state kept here
 * is the token for which the seller has confirmed the claims. Applying and closing are left to the
 * editing object, and the dialog is open exactly as long as there is a preview.
 */
import { Alert, Checkbox, Table, type TableProps } from 'antd';
import { type RefObject, useState } from 'react';
import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import { entryOf } from '../../../contract/skus/original-texts.ts';
import type { SkuCopyPreview, SkuCopyRow } from '../../../contract/skus/texts.ts';
import { ActionModal } from '../../kit/actions/index.ts';
import type { SkuCopyEditing } from './editing.ts';
import { pairText, SkuIdentity } from './original-texts.tsx';
import type { SkuCopyJob } from './product.ts';
import { type LongestText, longestOf } from './words.ts';
import { TextLength } from './words-fields.tsx';

interface Props {
  /** Null while there is nothing to decide. */
  preview: SkuCopyPreview | null;
  job: SkuCopyJob;
  form: DraftForm;
  /** The preview can be used although the product has a newer revision. */
  keepsCurrent: boolean;
  applying: boolean;
  closed: boolean;
  okText: string;
  editing: SkuCopyEditing;
  /** The button with which the seller has asked for the preview. */
  opener: RefObject<HTMLButtonElement | null>;
}

interface Row {
  id: string;
  number: number;
  /**
   * Undefined when the form has no SKU with the id of the row. Its identity cell is then empty.
   */
  sku?: DraftSku;
  original: string;
  before: string;
  after: string;
  longest?: LongestText;
}

const COLUMNS: TableProps<Row>['columns'] = [
  {
    title: 'SKU身份',
    width: 90,
    render: (_, { sku, number }) => sku && <SkuIdentity sku={sku} number={number} />,
  },
  { title: '原规格', width: 160, dataIndex: 'original' },
  { title: '现在', width: 160, dataIndex: 'before' },
  { title: '改后', dataIndex: 'after', className: 'sku-copy-after' },
  { title: '字数', width: 116, render: (_, { longest }) => longest && <TextLength {...longest} /> },
];

/** Shows the new texts before the seller decides. They answer for words that nobody has confirmed yet. */
export function Preview(props: Props) {
  const { preview, job, form, keepsCurrent, applying, closed, okText, editing, opener } = props;
  /** The token of the preview whose words the seller answers for. */
  const [accepted, accept] = useState('');
  // This component stays mounted without a preview, so everything derived from it has to cope with
  // null.
  const rows = preview ? rowsOf(preview, job, form) : [];
  const changed = rows.filter(isChanged);
  // A row is wrong when its tightest text is too long, such as 31 of 30, or when one of its texts
  // has prohibited content. An unchanged row can be wrong as well.
  const wrong = rows.filter(({ longest }) => longest && (longest.used > longest.max || !longest.allowed));
  // Wrong rows come first, and the set drops the second mention of a row that is both. With 10
  // rows, 4 of them changed, and 2 wrong of which 1 is changed, the table has 5 rows, while
  // `others` is 6.
  const shown = [...new Set([...wrong, ...changed])];
  const others = rows.length - changed.length;
  // Claims that were confirmed before are not asked about again.
  const claims = preview?.claims.filter(({ confirmed }) => !confirmed) ?? [];
  const fits = preview?.length_check.can_apply ?? false;
  // While the preview is being applied, the job may already get its new revision. That must not
  // bring up the warning about changes made since the preview.
  const current = keepsCurrent || applying || !preview || !isOlder(preview, job);
  // The tick belongs to one token, so a preview with another token has to be confirmed anew.
  // Without open claims, there is nothing to answer for.
  const answered = claims.length === 0 || accepted === preview?.token;
  // All five conditions must hold. A preview that changes nothing can't be applied, even if its
  // lengths fit.
  const usable = !closed && fits && current && answered && changed.length > 0;
  // Several warnings can have the same message. Each is shown once, which also keeps the React
  // keys below unique.
  const conflicts = new Set(preview?.fact_conflict_warnings.map(({ message }) => message));

  return (
    <ActionModal
      title={preview?.restore ? '恢复原规格' : '使用新的规格文字'}
      width={800}
      open={preview !== null}
      okText={okText}
      cancelText="取消"
      okButtonProps={{ disabled: !usable }}
      confirmLoading={applying}
      cancelButtonProps={{ disabled: applying }}
      onOk={() => void editing.apply()}
      onCancel={editing.closePreview}
      // The texts have changed meanwhile, and the button is a new element. So the dialog doesn't find it.
      afterClose={() =>
        document.activeElement === document.body && opener.current?.focus({ preventScroll: true })
      }
    >
      <div className="sku-copy-preview">
        <p>
          {changed.length === 0
            ? '规格文字和现在一样，没有要修改的。'
            : `将${preview?.restore ? '恢复' : '修改'} ${changed.length} 个SKU的规格文字${others > 0 ? `，其余 ${others} 个不变` : ''}。`}
        </p>
        {!current && <Alert type="warning" showIcon title="预览后商品资料有改动，请取消后重新预览。" />}
        {!fits && <Alert type="error" showIcon title="文案超出适用字数或包含禁止内容，请关闭预览后修改。" />}
        {[...conflicts].map(conflict => (
          <Alert key={conflict} type="warning" showIcon title={conflict} />
        ))}
        <Table
          size="small"
          rowKey="id"
          pagination={false}
          scroll={shown.length > 3 ? { y: 'max(120px, calc(100vh - 480px))' } : undefined}
          columns={COLUMNS}
          dataSource={shown}
        />
        {claims.length > 0 && (
          <div className="sku-copy-claims">
            {claims.map(({ key, text, conditions }) => (
              <p key={key}>
                {text}：{conditions}
              </p>
            ))}
            <Checkbox
              checked={answered}
              disabled={closed}
              onChange={event => accept(event.target.checked ? (preview?.token ?? '') : '')}
            >
              我确认以上文字与实物相符
            </Checkbox>
          </div>
        )}
      </div>
    </ActionModal>
  );
}

function isChanged({ before, after }: Row): boolean {
  return before !== after;
}

/** Whether the product has changed since the preview. */
function isOlder({ revision, preparation_revision }: SkuCopyPreview, job: SkuCopyJob): boolean {
  // Only a lower revision counts as older. A preview of revision 5 is older than a job of revision
  // 6, but one of revision 7 is not, as the job may still lag behind. A preparation without a
  // revision counts as 0.
  return revision < job.revision || preparation_revision < (job.preparation.revision ?? 0);
}

function rowsOf(
  { rows, originals, length_check }: SkuCopyPreview,
  { preparation }: SkuCopyJob,
  form: DraftForm,
): Row[] {
  const { skus = [] } = form;
  const { replaced } = preparation.sku_copy ?? {};
  // Keeps the order of the preview. For the original text, an entry in `replaced` wins over the
  // preview's originals, and the row itself serves when it has none. The length shown is the one
  // with the least room among the checks of this SKU: of 12/30 and 20/24, it is 20/24.
  return rows.map((row: SkuCopyRow) => {
    // For a SKU that is gone, the index is -1, which makes the number 0 and leaves `sku`
    // undefined.
    const index = skus.findIndex(({ id }) => id === row.id);
    return {
      id: row.id,
      number: index + 1,
      sku: skus[index],
      original: pairText({ ...(originals[row.id] ?? row), ...entryOf(replaced, row.id) }),
      before: pairText({ value1: row.before1, value2: row.before2 }),
      after: pairText(row),
      longest: longestOf(
        length_check.checks.filter(({ id }) => id === row.id),
        form,
      ),
    };
  });
}
