/*
 * Shows a status line and the buttons at the lower edge of the dialog. Nothing is kept here: both
 * are worked out on each render from the intake state and from the photos' own store, which needs
 * a subscription of its own. Clicks go to `intake` or to the product, and what comes of them
 * returns as new state.
 */
import { useSyncExternalStore } from 'react';
import { ActionButton } from '../../kit/actions/index.ts';
import type { Navigate } from '../../kit/navigate.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { useProduct } from '../open-product/open-products.ts';
import { missingParts, type NewProduct, type NewProductState } from './new-product/index.ts';

interface Props {
  intake: NewProduct;
  state: NewProductState;
  navigate: Navigate;
}

/** What is missing, and the step that comes next. It always stays in sight. */
export function DialogFooter({ intake, state, navigate }: Props) {
  const { busy, product, inDoubt, failures } = state;
  const { waitsFor, photos } = useSyncExternalStore(intake.photos.subscribe, intake.photos.state);
  // Once there is a product, nothing counts as missing, so the line falls through to the failure
  // of the creation or to `readyText`.
  const missing = product ? [] : missingParts(state);
  const blocked = blockedBy(state, missing, waitsFor);
  return (
    <div className="intake-footer">
      <div className="intake-footer-text" role="status">
        {missing.length > 0 ? (
          <span className="intake-open">还差：{missing.join('、')}</span>
        ) : failures.creation ? (
          <span className={inDoubt ? 'intake-open' : 'intake-failure'}>{failures.creation}</span>
        ) : (
          <span>{readyText(state, photos.length, waitsFor)}</span>
        )}
      </div>
      <div className="controls">
        {product && busy === 'generating' && (
          <StopButton product={product} leave={() => intake.leaveGeneration(navigate)} />
        )}
        <ActionButton disabled={busy === 'creating'} onClick={() => void intake.close()}>
          {product ? '关闭' : '取消'}
        </ActionButton>
        <ActionButton
          type="primary"
          uiRole="primary"
          loading={busy === 'creating' || busy === 'generating'}
          disabled={blocked !== ''}
          disabledReason={blocked}
          onClick={() => void intake.create(navigate)}
        >
          {product ? '生成商品方案' : '创建并生成方案'}
        </ActionButton>
      </div>
    </div>
  );
}

/**
 * The order matters: being busy hides what is missing, and that hides the wait for photos. With
 * only the name missing it gives “还差：商品名称”. An empty `waitsFor` comes back as it is, and the empty
 * result is what enables the main button.
 */
function blockedBy({ busy }: NewProductState, missing: string[], waitsFor: string): string {
  if (busy) return '正在处理，请稍候';
  if (missing.length > 0) return `还差：${missing.join('、')}`;
  return waitsFor && `${waitsFor}，完成后就能创建`;
}

/**
 * Having no photos changes only the words here; it doesn't block the creation.
 */
function readyText({ busy, product }: NewProductState, photos: number, waitsFor: string): string {
  if (busy === 'creating') return '正在创建商品…';
  if (product)
    return busy ? '' : '已建立本款任务。失败重试沿用同一任务；关闭窗口保留资料，不代表取消后台业务。';
  if (waitsFor) return `${waitsFor}，完成后就能创建。`;
  return photos > 0 ? '资料齐了，生成方案约需两分钟。' : '还没有照片，也可以创建后再添加。';
}

/**
 * A component of its own, because `useProduct` needs a product and a hook can't be called
 * conditionally. After a refused stop, the seller can only stop waiting.
 */
function StopButton({ product, leave }: { product: OpenProduct; leave(): Promise<void> }) {
  const { work } = useProduct(product);
  if (!work) return null;
  if (work.stop === 'refused') return <ActionButton onClick={() => void leave()}>不再等待</ActionButton>;
  return (
    <ActionButton loading={work.stop === 'asked'} onClick={() => void product.stopWork()}>
      停止生成
    </ActionButton>
  );
}
