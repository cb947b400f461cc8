/*
 * Shows the image prompt generator for the subject of the open brief: a planned product, with the
 * photos of its plan, or the independent draft, with its own materials. Subject, brief, preview
 * and read failure come from the shared open-brief state. The product list serves only to notice
 * that a chosen product is gone. Until a brief has been read, a panel shows loading, or the
 * failure with a retry.
 */
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { RunButton } from '../kit/actions/index.ts';
import { EmptyState, FailedState, LoadingState } from '../kit/page/index.ts';
import { openProduct, useProduct } from '../plan/open-product/open-products.ts';
import { closedReason } from '../plan/sections/closed-reason.ts';
import { DraftMaterials } from './draft-materials.tsx';
import { ImagePromptGenerator } from './image-prompt-generator.tsx';
import { OWN_DRAFT, productState } from './open-brief.ts';
import { useOpenBrief, useOpenBriefPart } from './open-brief-context.ts';
import { ProductMaterials } from './product-materials.tsx';

/** The brief of the chosen product or draft, or why there is none. */
export function OpenedBrief({ products }: { products: JobView[] | undefined }) {
  const subject = useOpenBriefPart(state => state.subject);
  const isRead = useOpenBriefPart(state => state.brief !== null);
  if (subject !== OWN_DRAFT) {
    // While `products` is undefined the optional call gives undefined, so a product isn't called
    // gone before the list has arrived. An empty list does count as gone, because `every` is true
    // for it.
    if (products?.every(({ id }) => id !== subject)) return <GoneProduct />;
    // The key gives each product a fresh component, so no local state passes from one product to
    // the next.
    return isRead ? <ProductBrief key={subject} id={subject} /> : <Unread name="商品资料" />;
  }
  return isRead ? <DraftBrief /> : <Unread name="独立草稿" retryText="重试独立使用" />;
}

function Unread({ name, retryText }: { name: string; retryText?: string }) {
  const { read } = useOpenBrief();
  // An empty failure text means that the read is still under way. Otherwise its text is the reason
  // shown, and `read` tries again.
  const failure = useOpenBriefPart(state => state.readFailure);
  return (
    <section className="panel">
      {failure ? (
        <FailedState title={`没能读到${name}`} reason={failure} retry={read} retryText={retryText} />
      ) : (
        <LoadingState text={`正在读取${name}`} />
      )}
    </section>
  );
}

function GoneProduct() {
  const { select } = useOpenBrief();
  return (
    <section className="panel">
      <EmptyState
        title="找不到这个商品方案"
        text="它可能已经删除。请在上方选择其他方案，或独立使用。"
        actions={<RunButton run={() => select(OWN_DRAFT)}>独立使用</RunButton>}
      />
    </section>
  );
}

const CLOSED =
  '这个商品的资料和制作要求不能修改，仍可生成和导出指令。要另写要求或添加照片，请在上方选“独立使用”。';

function ProductBrief({ id }: { id: string }) {
  const product = openProduct(id);
  const state = useProduct(product);
  const preview = useOpenBriefPart(({ preview }) => preview);
  const { job, editable, work } = state;
  // Everything below reads from the job, so nothing is drawn until the product has one.
  if (!job) return null;
  // Whatever the reason, the seller reads the one `CLOSED` text. A closed product shows neither
  // the warning about old selling points nor the busy text, as both depend on `closed` being
  // empty.
  const closed = closedReason(state) && CLOSED;
  // The empty object lets a plan without copy information pass: both values are then undefined and
  // no warning appears.
  const { adopted, reason } = job.preparation.copy_info?.skills.selling_points ?? {};
  return (
    <ImagePromptGenerator
      note={`使用已保存方案资料。${closed ? '' : '图上的文字和商品资料有误时，到“商品方案”修改。'}`}
      closed={closed}
      doubt={
        adopted && reason && !closed
          ? '商品资料改过，核心卖点还没有更新，图上会写旧文字。请先到“商品方案”的“商品文案”处理。'
          : ''
      }
      changing={closed || editable ? '' : `${work?.label ?? '商品正在处理'}，请稍候`}
      // What was made of an earlier state of the product would tell something else.
      preview={preview?.product === productState(id) ? preview : null}
      materials={<ProductMaterials product={product} state={state} job={job} />}
    />
  );
}

function DraftBrief() {
  // No product state stands behind the draft, so its preview is passed on without the comparison
  // that `ProductBrief` makes.
  const preview = useOpenBriefPart(state => state.preview);
  return (
    <ImagePromptGenerator note="独立草稿，无需商品方案。" preview={preview} materials={<DraftMaterials />} />
  );
}
