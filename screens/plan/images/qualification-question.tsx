import { Alert } from 'antd';
import { categoryNames } from '../../../contract/drafts.ts';
import type { ProductData } from '../../../contract/preparation.ts';
import { ActionButton, changeAround } from '../../kit/actions/index.ts';
import type { Editor } from '../plan-editor/editor.ts';

/**
 * Nobody has said yet whether the category demands certificates. Images are made for the answer. Without a category, there is
 * none.
 */
export function isQualificationOpen({ job, state }: Editor): boolean {
  const { qualification, platform_qualification: found } = job.preparation;
  const isKnown = qualification && qualification.status !== 'unknown';
  const hasCategory = categoryNames(job.form).every(Boolean);
  return hasCategory && !isKnown && found?.status !== 'clear' && state.editable;
}

export function QualificationQuestion({ editor }: { editor: Editor }) {
  const { product, job, open } = editor;
  const { qualification } = job.preparation;
  if (!isQualificationOpen(editor)) return null;
  const refuse = (): ProductData => ({
    qualification: { ...qualification, status: 'not_applicable', source: '卖家在商品图片中确认' },
  });
  return (
    <Alert
      className="alert-line"
      type="warning"
      showIcon
      title="这个类目需要资质吗？"
      description="证书和图片一起交给店铺，所以要先确认。"
      action={
        <div className="controls">
          <ActionButton
            size="small"
            onClick={({ currentTarget }) => changeAround(currentTarget, () => product.editData(refuse))}
          >
            不需要资质
          </ActionButton>
          <ActionButton size="small" onClick={() => open('check')}>
            需要资质
          </ActionButton>
        </div>
      }
    />
  );
}
