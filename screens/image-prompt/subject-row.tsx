/*
 * Lets the seller choose what the images are for: the independent draft or one of the planned
 * products. The choice goes to the shared open brief through `select`, and the row reads the
 * subject back from there, keeping no copy of its own. Beside the choice stands a short count of
 * the draft's materials or of the product's contents. When the product list can't be read, a
 * notice with a retry appears below, and the draft can still be chosen.
 */
import { PlusOutlined } from '@ant-design/icons';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { photosOf } from '../../contract/products/photos.ts';
import { RunButton } from '../kit/actions/index.ts';
import { OpeningSelect } from '../kit/opening-select.tsx';
import { FailedNotice } from '../kit/page/index.ts';
import type { useAnswer } from '../kit/use-answer.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { openProduct, useProduct } from '../plan/open-product/open-products.ts';
import { productOptions } from '../plan/product-picker.tsx';
import { OWN_DRAFT } from './open-brief.ts';
import { useOpenBrief, useOpenBriefPart } from './open-brief-context.ts';

const OWN_LABEL = '独立使用（无需商品方案）';

/** What the images are of: a planned product, or a draft that needs none. */
export function SubjectRow({
  content = [],
  failure,
  reading,
  read,
}: ReturnType<typeof useAnswer<JobView[]>>) {
  const brief = useOpenBrief();
  const subject = useOpenBriefPart(state => state.subject);
  // An empty `work` means that nothing is going on. Otherwise both the choice and the button for a
  // new draft are held back.
  const isBusy = useOpenBriefPart(state => state.work !== '');
  // The draft comes first and doesn't depend on the list, so it is offered even while `content` is
  // empty. Products without a form are left out. A subject that isn't among these options gives
  // the select the value undefined, which shows the placeholder instead of a bare id.
  const options = [
    { value: OWN_DRAFT, label: OWN_LABEL, title: OWN_LABEL },
    ...productOptions(content.filter(({ form }) => form)).map(({ value, label }) => {
      const text = `使用方案：${label}`;
      return { value, label: text, title: text };
    }),
  ];
  return (
    <section className="panel page-bar">
      <div className="controls">
        <OpeningSelect
          className="image-brief-subject"
          aria-label="商品"
          placeholder="独立使用或选用商品方案"
          notFoundContent="没有找到，换个词试试"
          options={options}
          isBusy={isBusy}
          value={options.some(({ value }) => value === subject) ? subject : undefined}
          choose={brief.select}
        />
        {subject === OWN_DRAFT ? <OwnDraft isBusy={isBusy} /> : <PlannedProduct key={subject} id={subject} />}
      </div>
      {failure && (
        <FailedNotice inForm title="没能读到商品方案" reason={failure} retry={read} reading={reading} />
      )}
    </section>
  );
}

function OwnDraft({ isBusy }: { isBusy: boolean }) {
  const brief = useOpenBrief();
  // Undefined without a draft, which hides the hint. A draft with no attachments gives 0, and the
  // hint is shown.
  const materials = useOpenBriefPart(state => state.draft?.preparation.attachments.length);
  // A missing brief counts as reading only while there is no failure. After a failed read the
  // button works again, so the seller can start a new draft.
  const isReading = useOpenBriefPart(state => state.brief === null && state.readFailure === '');
  return (
    <>
      <RunButton icon={<PlusOutlined />} disabled={isBusy || isReading} run={brief.startDraft}>
        新建草稿
      </RunButton>
      {materials !== undefined && <span className="hint">{materials} 份素材</span>}
    </>
  );
}

function PlannedProduct({ id }: { id: string }) {
  // The hint stays away until the product has a job.
  const { job } = useProduct(openProduct(id));
  return job && <span className="hint">{contentText(job)}</span>;
}

function contentText(job: PlannedJob): string {
  // Photos marked as unused aren't counted as materials. With five photos, two of them unused, the
  // text says 3 份素材. The count of product images beside it takes all of `job.assets`.
  const used = photosOf(job).filter(({ role }) => role !== 'unused');
  return `${job.form.skus?.length ?? 0} 个SKU · ${job.assets.length} 张商品图片、${used.length} 份素材`;
}
