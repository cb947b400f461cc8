/*
 * Shows the product's code, main photo, name, category and attributes in one card, and takes a new
 * name. The card itself keeps no state: it renders the given job, and its fields get the product
 * to send changes to. A typed name goes through useTypedText to rename, which edits the product's
 * data, and the note beside the code tells whether changes are stored.
 */
import { Input } from 'antd';
import type { PlanMaterial } from '../../../../contract/images/plan-draft.ts';
import { PRODUCT_NAME } from '../../../../contract/products/attributes-from-facts.ts';
import type { ProductData, ProductFact } from '../../../../contract/products/preparation.ts';
import { Card } from '../../../kit/page/index.ts';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../../open-product/index.ts';
import { LOST } from '../../photos/roles.ts';
import { ProductPhoto } from '../../photos/small-pictures.tsx';
import { Attributes } from './attributes.tsx';
import { Category } from './category-fields.tsx';
import { SaveNote } from './save-note.tsx';

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
  photos: PlanMaterial[] | undefined;
}

/** Which product this is, where it belongs, and what the marketplace asks about it there. */
export function ProductCard({ product, state, job, photos }: Props) {
  const { editable } = state;
  // Without a main photo the first one takes its place. While the photos are unread, ProductPhoto
  // gets no text for a missing picture; with an empty list it gets '还没有照片', and with a photo it
  // gets LOST.
  const main = photos?.find(({ role }) => role === 'product_primary') ?? photos?.[0];
  return (
    <Card
      title="商品信息"
      note={
        <span title={originOf(job)}>
          {job.code || '还没有编码'}
          {editable && (
            <>
              {' · '}
              <SaveNote {...state} />
            </>
          )}
        </span>
      }
    >
      <div className="basic-product">
        <ProductPhoto photo={main} size={104} missing={photos && (main ? LOST : '还没有照片')} />
        <div className="basic-fields">
          <NameField product={product} name={job.preparation.name ?? ''} editable={editable} />
          <Category product={product} state={state} job={job} />
          <Attributes product={product} state={state} job={job} />
        </div>
      </div>
    </Card>
  );
}

function NameField({ product, name, editable }: { product: OpenProduct; name: string; editable: boolean }) {
  const typed = useTypedText({ value: name, send: text => rename(product, text.trim()), sentence: true });
  return (
    <div className="basic-name">
      <label htmlFor="basic-name">商品名称</label>
      <Input {...typed} id="basic-name" placeholder="例如：玻璃保鲜盒" disabled={!editable} />
    </div>
  );
}

/** The name is also a fact, on which texts can rely. */
function rename(product: OpenProduct, name: string): void {
  // A name of blanks only arrives here as '' after the trim. Throwing before editData leaves the
  // old name and its fact untouched.
  if (!name) throw new Error('请填写商品名称');
  // The fact follows only while it still says the old name. With the name A and the fact A, both
  // become B; a fact that says C keeps C.
  product.editData(
    ({ name: before, facts }): ProductData => ({
      name,
      facts: facts?.map(
        (fact): ProductFact =>
          fact.id === PRODUCT_NAME && fact.value === before ? { ...fact, value: name } : fact,
      ),
    }),
  );
}

/** What the seller doesn't change here. */
function originOf({ preparation }: PlannedJob): string {
  // The lines become the tooltip of the product's code. Without a reference product the last one
  // is undefined, and the filter drops it.
  const { source, operation_plan: plan, product_reference: reference } = preparation;
  return [
    '目标平台：拼多多',
    `计划状态：${plan?.state ?? '还没有方案'}`,
    `来源：${source || '未填写'}`,
    reference && `参考商品：${reference.source.url}`,
  ]
    .filter(Boolean)
    .join('\n');
}
