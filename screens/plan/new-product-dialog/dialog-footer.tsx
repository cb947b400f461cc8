/*
 * Says at the foot of the dialog what is still missing, and holds the buttons to stop, to close
 * and to go on. It joins two stores: the product's state comes as a prop, that of the photos by a
 * subscription here. From both, `blockedBy` decides whether the main button works and
 * `progressText` what is said beside it. The same button creates the product and later generates
 * its plan, and both go through `intake.create`.
 */
import { CloseOutlined } from '@ant-design/icons';
import { useSyncExternalStore } from 'react';
import { isMainPhoto } from '../../../contract/products/photos.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { ModelPrice } from '../../kit/page/index.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { useProduct } from '../open-product/open-products.ts';
import { missingParts, type NewProduct, type NewProductState } from './new-product/index.ts';
import type { IntakePhoto } from './photos/index.ts';

interface Props {
  intake: NewProduct;
  state: NewProductState;
  navigate: Navigate;
}

/** What is missing, and the step that comes next. It always stays in sight. */
export function DialogFooter({ intake, state, navigate }: Props) {
  const { busy, product } = state;
  // Subscribed here because the end of a recognition changes `waitsFor` without necessarily
  // changing `state`.
  const { waitsFor, photos } = useSyncExternalStore(intake.photos.subscribe, intake.photos.state);
  // Once the product exists, its entries no longer count as missing, so they can't block another
  // attempt at the plan.
  const missing = product ? [] : missingParts(state);
  const blocked = blockedBy(state, missing, waitsFor);
  const { text, tone } = progressText(state, missing, waitsFor, photos);
  return (
    <div className="intake-footer">
      <div className="intake-footer-text">
        <span role="status" className={tone}>
          {text}
        </span>
        {!product && (
          <p className="hint">
            创建后约 2 分钟写好标题、SKU文案和图片规划。
            <ModelPrice />。
          </p>
        )}
      </div>
      <div className="controls">
        {product && busy === 'generating' && (
          <StopButton product={product} leave={() => intake.leaveGeneration(navigate)} />
        )}
        <ActionButton
          icon={<CloseOutlined />}
          disabled={busy === 'creating'}
          onClick={() => void intake.close()}
        >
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

/** Without a template, the plan begins without SKUs. Some sellers expect those of the other product. */
const ONLY_REFERENCE =
  '参考商品的规格、价格和图片不会带入。想照样上架，请点“不用模板，直接填写”，在那里粘贴链接。';

/**
 * Returns the reason why the main button is disabled; an empty string enables it. Work in progress
 * goes first, then missing parts, then the wait for the photos, so the seller reads the one that
 * matters now.
 */
function blockedBy({ busy }: NewProductState, missing: string[], waitsFor: string): string {
  if (busy) return '正在处理，请稍候';
  if (missing.length > 0) return `还差：${missing.join('、')}`;
  // An empty `waitsFor` is returned as it is, which means that nothing blocks.
  return waitsFor && `${waitsFor}，完成后就能创建`;
}

/**
 * The first case that applies wins, so the order carries the meaning: running work, an existing
 * product, missing parts, a failed creation, the wait for photos, and last the hints that block
 * nothing.
 */
function progressText(
  { busy, product, inDoubt, failures, template }: NewProductState,
  missing: string[],
  waitsFor: string,
  photos: readonly IntakePhoto[],
): { text: string; tone?: string } {
  if (busy === 'creating') return { text: '正在创建商品…' };
  if (busy === 'checking') return { text: '正在读取模板…' };
  // Placed before the tests of the entries, which no longer matter for a product that exists.
  // While busy the text is empty.
  if (product)
    return {
      text: busy ? '' : '已建立本款任务。失败重试沿用同一任务；关闭窗口保留资料，不代表取消后台业务。',
    };
  if (missing.length > 0) return { text: `还差：${missing.join('、')}`, tone: 'intake-open' };
  // When `inDoubt` is set, the failure is shown as an open point and not as an error.
  if (failures.creation) return { text: failures.creation, tone: inDoubt ? 'intake-open' : 'intake-failure' };
  if (waitsFor) return { text: `${waitsFor}，完成后就能创建。` };
  // From here on the product can be created, and the texts just point out what it would lack: a
  // template, photos, or a main photo.
  if (!template) return { text: ONLY_REFERENCE, tone: 'intake-open' };
  if (photos.length === 0) return { text: '还没有照片，也可以创建后再添加。' };
  return photos.some(isMainPhoto)
    ? { text: '可以创建了，缺少的资料以后再补。' }
    : { text: '没有主照片，可继续录入，生成前请确认主照片。', tone: 'intake-open' };
}

/**
 * A component of its own because `useProduct` needs a product, and a hook can't be called under a
 * condition in `DialogFooter`.
 */
function StopButton({ product, leave }: { product: OpenProduct; leave(): Promise<void> }) {
  const { work } = useProduct(product);
  if (!work) return null;
  // After a refused stop, the seller can still leave the generation. Otherwise the button asks for
  // the stop, and shows it as loading while `stop` is `asked`.
  if (work.stop === 'refused') return <ActionButton onClick={() => void leave()}>不再等待</ActionButton>;
  return (
    <ActionButton loading={work.stop === 'asked'} onClick={() => void product.stopWork()}>
      停止生成
    </ActionButton>
  );
}
