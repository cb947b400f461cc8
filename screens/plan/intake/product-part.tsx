import { Input } from 'antd';
import { type FocusEvent, useId } from 'react';
import { RunButton } from '../../kit/actions/index.ts';
import type { NewProduct, NewProductState } from './new-product/index.ts';
import { ReferencePart } from './reference-part.tsx';
import { TemplateField } from './template-field.tsx';

interface Props {
  intake: NewProduct;
  state: NewProductState;
  /** The product is being created. */
  locked: boolean;
}

/** What the product is: its template, its name and the seller's own words. */
export function ProductPart({ intake, state, locked }: Props) {
  const { source, name, nameFrom, materials, failures, busy } = state;
  const id = useId();
  const fromReference = source === 'reference';
  const disabled = locked || busy !== null;

  return (
    <section className="intake-part" aria-labelledby={`${id}-title`}>
      <header className="intake-head">
        <h3 id={`${id}-title`}>商品资料</h3>
        <RunButton
          type="text"
          size="small"
          disabled={disabled}
          run={() => intake.chooseSource(fromReference ? 'materials' : 'reference')}
        >
          {fromReference ? '直接提供产品资料' : '参考拼多多商品'}
        </RunButton>
      </header>
      {fromReference ? (
        <ReferencePart intake={intake} state={state} disabled={disabled} />
      ) : (
        failures.reference && <p className="hint">{failures.reference}</p>
      )}

      <TemplateField intake={intake} state={state} disabled={disabled} />
      <details className="intake-more">
        <summary>方案怎样使用这些资料</summary>
        <p className="hint">
          正常流程默认采用更优方案：参考商品只用于结构、差评和场景分析，本款标题、价格、库存、品牌、资质、SKU及性能只使用本款已确认资料。可在下方补充本款事实，生成方案时一次落位到商品基础信息、文案信息、图片素材和方案检查。
        </p>
      </details>
      <div className="intake-words">
        <div className="intake-field">
          <div className="intake-head">
            <label htmlFor={`${id}-name`}>商品名称</label>
            {nameFrom === 'selected' && <p className="hint">带入了已选商品的名称，新商品请修改。</p>}
          </div>
          <Input
            id={`${id}-name`}
            placeholder="已选商品自动带入，也可填写新商品"
            value={name}
            disabled={locked}
            onChange={({ target }) => intake.enter({ name: target.value })}
            onBlur={event => leave(event, intake)}
          />
        </div>
        <div className="intake-field">
          <label htmlFor={`${id}-materials`}>补充商品资料</label>
          <Input.TextArea
            id={`${id}-materials`}
            rows={3}
            placeholder="模板里没有的卖点、材质或用法，可以不填"
            value={materials}
            disabled={locked}
            onChange={({ target }) => intake.enter({ materials: target.value })}
            onBlur={event => leave(event, intake)}
          />
        </div>
      </div>
    </section>
  );
}

/** Photos are recognised once more with the new text, which is paid for. So it isn't done for nothing. */
function leave({ target, relatedTarget }: FocusEvent, intake: NewProduct): void {
  // Another window has the focus now, and the cursor is still in the field.
  if (document.activeElement === target) return;
  // Whoever creates the product or closes the dialog doesn't wait for it.
  if (!relatedTarget?.closest('.ant-modal-footer, .ant-modal-close')) intake.leaveField();
}
