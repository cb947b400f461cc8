/*
 * Renders the template step for a new product: a file button, set either in an inviting box or,
 * once a template has been read, in a compact head with a one-line summary. What is shown comes
 * from `state`, and each action goes back through `intake`, so nothing is kept here. A failure is
 * shown below whether or not a template is present, so an earlier template can stand beside the
 * reason why a newer file failed. The details of a read template follow at the end.
 */
import {
  CheckCircleFilled,
  DownloadOutlined,
  ExclamationCircleFilled,
  FormOutlined,
  UploadOutlined,
} from '@ant-design/icons';
import type { TemplatePreview } from '../../../contract/products/plan-start.ts';
import { ActionButton, FilesButton, RunButton } from '../../kit/actions/index.ts';
import type { Navigate } from '../../kit/navigate.ts';
import type { NewProduct, NewProductState } from './new-product/index.ts';
import { EXTENSIONS } from './template-or-photo.ts';
import { TemplateResult } from './template-result.tsx';

interface Props {
  intake: NewProduct;
  state: NewProductState;
  disabled: boolean;
  navigate: Navigate;
}

const EMPTY_CELLS = '库存留空使用5000，填写0则保留0；未知价格和规格可留空。库存是 0 的规格不能上架。';

/** The table with what the product is. The seller gets it here, fills it in, and brings it back. */
export function TemplateField({ intake, state, disabled, navigate }: Props) {
  // Reading again needs both the file in `unread` and `isUnanswered`; the same File then goes to
  // `bring` once more, and the seller needn't choose it again.
  const { template, unread, isUnanswered, downloadedTo, failures, busy } = state;
  // Reading is the one kind of work that the file button shows as loading. While it lasts,
  // `disabled` is overruled for that button, but not for the others.
  const isReading = busy === 'checking';
  return (
    <div className="intake-field">
      {/* The same button before and after, so that it keeps the focus. */}
      <div className={template ? 'intake-head' : 'intake-box'}>
        {template ? <Summary template={template} /> : <h3>商品资料模板</h3>}
        {!template && <p>一张Excel表，写明规格、价格和库存。</p>}
        <FilesButton
          size={template ? 'small' : undefined}
          autoFocus
          uiRole={template ? 'normal' : 'functional'}
          icon={<UploadOutlined />}
          loading={isReading}
          // A disabled button would lose the focus.
          disabled={disabled && !isReading}
          extensions={EXTENSIONS}
          choose={intake.bring}
        >
          {template ? '换一份' : '上传已填写模板'}
        </FilesButton>
        {!template && (
          <div className="controls">
            <RunButton
              type="text"
              size="small"
              icon={<DownloadOutlined />}
              title={`下载Excel模板填写后上传。${EMPTY_CELLS}`}
              disabled={disabled}
              run={intake.downloadTemplate}
            >
              还没有？下载模板
            </RunButton>
            <RunButton
              type="text"
              size="small"
              icon={<FormOutlined />}
              title="在“商品填写”里选照片，标题、规格和价格直接填"
              disabled={disabled}
              run={() => intake.goWithoutTemplate(navigate)}
            >
              不用模板，直接填写
            </RunButton>
          </div>
        )}
        {!template && downloadedTo && (
          <p className="hint">
            模板已保存到 {downloadedTo}
            <br />
            {EMPTY_CELLS}
          </p>
        )}
      </div>
      {failures.template && (
        <div className="intake-head">
          <p className="intake-failure" role="alert">
            {unread && `没能读到“${unread.name}”：`}
            {failures.template}
          </p>
          {unread && isUnanswered && (
            <ActionButton size="small" disabled={disabled} onClick={() => void intake.bring([unread])}>
              再读一次
            </ActionButton>
          )}
        </div>
      )}
      {template && <TemplateResult template={template} />}
    </div>
  );
}

/**
 * A template can be there and still be invalid. The line then tells how much is to be changed
 * instead of how many SKUs were found.
 */
function Summary({ template: { valid, source, skus, issues } }: { template: TemplatePreview }) {
  const name = source.name || '商品资料模板';
  // Other levels don't count: two errors and three lesser issues give “2 处要改”.
  const errors = issues.filter(({ level }) => level === 'error').length;
  const text = valid ? `${name} · ${skus.length} 个SKU · 金额单位：元` : `${name} 有 ${errors} 处要改`;
  return (
    <p className="intake-template" role="status" title={text}>
      {valid ? (
        <CheckCircleFilled className="intake-done" />
      ) : (
        <ExclamationCircleFilled className="intake-open" />
      )}{' '}
      {text}
    </p>
  );
}
