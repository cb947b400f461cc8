/*
 * Lets the seller download the product table and bring it back filled in, by the file picker or by
 * a drop. Both ways end in `take`, which sends one file to `intake.uploadTemplate` and the rest to
 * `intake.photos`. What comes of it returns through `state`: the layout shrinks once a template is
 * there or being checked, and a failure or the result appears below the buttons.
 */
import { DownloadOutlined, UploadOutlined } from '@ant-design/icons';
import { useRef } from 'react';
import { ActionButton, RunButton } from '../../kit/actions/index.ts';
import type { NewProduct, NewProductState } from './new-product/index.ts';
import { useDrop } from './photos/use-drop.ts';
import { TemplateResult } from './template-result.tsx';

interface Props {
  intake: NewProduct;
  state: NewProductState;
  disabled: boolean;
}

/** The table with what the product is. The seller gets it here, fills it in, and brings it back. */
export function TemplateField({ intake, state, disabled }: Props) {
  const { source, template, downloadedTo, failures, busy } = state;
  const picker = useRef<HTMLInputElement>(null);
  // Sellers also drop the photos that lie beside the template.
  const take = (files: File[]) => {
    // The first `.xlsx` file is the template, in upper or lower case: of `a.jpg`, `T.XLSX` and
    // `b.png`, the second is taken and the others become photos. Without such a file the first one
    // is uploaded all the same, so a wrong choice is answered under the template and not passed
    // over in silence.
    const template = files.find(({ name }) => /\.xlsx$/i.test(name)) ?? files[0];
    // An empty list has no first file, and nothing is uploaded.
    if (template) void intake.uploadTemplate(template);
    // Compared by identity, so exactly the file taken above is left out, even if another has the
    // same name. Neither call is awaited; the two run side by side.
    void intake.photos.add(files.filter(file => file !== template));
  };
  const dropped = useDrop(take, disabled);
  // A running check already counts as not empty. The small layout thus comes with the upload and
  // not later with the answer; if the check ends without a template, the large one returns.
  const isEmpty = !template && busy !== 'checking';
  const size = isEmpty ? undefined : 'small';
  const label = source === 'reference' ? '本款商品资料模板（可与上方参考商品一起使用）' : '本款商品资料模板';

  return (
    <div className="intake-field" {...dropped}>
      {isEmpty && source === 'reference' && <span>{label}</span>}
      {/* The same elements before and after, so that the focus stays. */}
      <div className={isEmpty ? 'intake-empty' : 'intake-head'}>
        {isEmpty ? (
          <p>
            模板是一张Excel表，写明商品的规格、价格和库存。
            <br />
            下载Excel模板填写后上传。
          </p>
        ) : (
          <p>{label}</p>
        )}
        <div className="controls">
          <RunButton
            size={size}
            icon={<DownloadOutlined />}
            disabled={disabled}
            run={intake.downloadTemplate}
          >
            下载模板
          </RunButton>
          <ActionButton
            size={size}
            autoFocus
            uiRole={isEmpty ? 'functional' : 'normal'}
            icon={<UploadOutlined />}
            loading={busy === 'checking'}
            disabled={disabled}
            onClick={() => picker.current?.click()}
          >
            上传已填写模板
          </ActionButton>
        </div>
        {isEmpty && (
          <p className="hint">
            库存留空使用5000，填写0则保留0；未知价格和规格可留空。
            {downloadedTo && (
              <>
                <br />
                模板已保存到 {downloadedTo}
              </>
            )}
          </p>
        )}
      </div>
      <input
        ref={picker}
        type="file"
        accept=".xlsx"
        hidden
        aria-label="已填写模板"
        onChange={({ target }) => {
          // Copied before the reset, which would empty the input's own list. The picker gives one
          // file, so the photos get an empty list here unless the seller drops files instead.
          take([...(target.files ?? [])]);
          // The same file can be chosen again.
          target.value = '';
        }}
      />
      {failures.template && (
        <p className="intake-failure" role="alert">
          {failures.template}
        </p>
      )}
      {template && <TemplateResult template={template} />}
    </div>
  );
}
