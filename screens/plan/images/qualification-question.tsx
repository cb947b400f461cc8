import { Alert } from 'antd';
import type { ProductData } from '../../../contract/preparation.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import type { Editor } from '../plan-editor/editor.ts';

/** Images are made for the answer, so it is asked before they are ordered. */
export function QualificationQuestion({ editor }: { editor: Editor }) {
  const { product, job, state, open } = editor;
  const { qualification, platform_qualification: found } = job.preparation;
  const isKnown = qualification && qualification.status !== 'unknown';
  if (isKnown || found?.status === 'clear' || !state.editable) return null;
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
          <ActionButton size="small" onClick={() => product.editData(refuse)}>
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
