/*
 * Draws the rows with which the seller settles what a plan check has found: the reasons of a
 * blocked section, the requirements of the store and the certificate of the category. What they
 * show is derived from the job, and what the seller does goes out through the product or the
 * editor. The last two rows belong together, because the store can be confirmed by hand only after
 * the certificate question has an answer. Having the store checked doesn't wait for that answer.
 */
import { Input, Select } from 'antd';
import type { BlockingItem } from '../../../../contract/products/plan-readiness.ts';
import type { ProductData, Qualification } from '../../../../contract/products/preparation.ts';
import { RowButton } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import type { Editor } from '../editor.ts';
import { confirmStore, storeVerdict, verifyStore } from '../store-requirements.ts';
import { takeWay, wayOut } from '../where-to-settle.ts';

/** The rows of a check that the seller can settle. */

interface BlockingProps {
  name: string;
  /** At least one. The button leads to where the first is settled. */
  items: BlockingItem[];
  editor: Editor;
}

/** What stands in the way of the plan, and what the seller does about it. */
export function BlockingRow({ name, items, editor }: BlockingProps) {
  // All items show their reasons, but only the first decides where the button leads. If wayOut
  // finds nothing for it, the row has no button.
  const [first] = items;
  const way = first && wayOut(first, editor.job);
  return (
    <li>
      <span>{name}</span>
      <StatusTag kind="warning">待处理</StatusTag>
      <div className="plan-editor-reasons">
        {items.map(({ code, field, reason, user_action }) => (
          <p key={`${code} ${field}`}>
            {reason}
            <small>{user_action}</small>
          </p>
        ))}
      </div>
      {way && (
        <RowButton disabled={editor.state.work !== null} onClick={() => void takeWay(editor, way)}>
          {way.label}
        </RowButton>
      )}
    </li>
  );
}

interface RowProps {
  product: OpenProduct;
  job: PlannedJob;
  editable: boolean;
}

/** Whether the store takes the product as it is. The listing needs that, the adoption doesn't. */
export function StoreRow({ product, job, editable }: RowProps) {
  // canAsk gates both buttons: without it, confirming by hand is hidden and the check is disabled
  // with the reason beside it. Confirming also needs a problem, so it isn't offered for a store
  // that simply hasn't been checked yet.
  const { isVerified, problem, canAsk } = storeVerdict(job);
  // They are on the same page of the store. The row below asks for them.
  const isCertificateKnown = (job.preparation.qualification?.status ?? 'unknown') !== 'unknown';
  return (
    <li>
      <span>店铺要求</span>
      <StatusTag kind={isVerified ? 'success' : 'warning'}>{isVerified ? '已核对' : '待核对'}</StatusTag>
      <span>{!isVerified && (problem || '到店铺后台核对类目、规格和资质，上架前必须完成')}</span>
      <div className="controls">
        {problem && canAsk && (
          <RowButton
            disabled={!editable || !isCertificateKnown}
            disabledReason={isCertificateKnown ? undefined : '先回答类目资质'}
            onClick={() => void confirmStore(product)}
          >
            自己确认
          </RowButton>
        )}
        <RowButton
          disabled={!editable || !canAsk}
          disabledReason={canAsk ? undefined : '先选择店铺和三级类目，再更新SKU规格'}
          onClick={() => void verifyStore(product)}
        >
          {isVerified ? '重新核对' : '核对店铺要求'}
        </RowButton>
      </div>
    </li>
  );
}

const ANSWERS = [
  { value: 'not_applicable', label: '不需要资质' },
  { value: 'required', label: '需要资质' },
] as const;

/**
 * Saved as the source when no certificate is needed. A change to 'required' empties the source
 * instead, so this wording can't pass for evidence and the row stays open until something is
 * typed.
 */
const SELLER = '卖家在方案检查中确认';

/** Whether the category needs a certificate. The listing needs that, the adoption and the images don't. */
export function QualificationRow({ product, job, editable }: RowProps) {
  // A platform finding of clear or blocked goes before the seller's answer and takes the controls
  // away. With any other status, the question stays with the seller.
  const { qualification, platform_qualification: found, issues = [] } = job.preparation;
  const { status = 'unknown', source = '' } = qualification ?? {};
  // Starts from the earlier qualification, so a change of the source alone keeps the chosen
  // status.
  const answer = (next: Partial<Qualification>) =>
    product.editData(
      ({ qualification: earlier }): ProductData => ({
        qualification: { status: 'unknown', source: '', ...earlier, ...next },
      }),
    );
  // Must stay above the early return below: a finding that arrives later would otherwise change
  // the number of hooks between renders.
  const reason = useTypedText({ value: source, send: text => answer({ source: text }) });
  if (found?.status === 'clear' || found?.status === 'blocked')
    return (
      <li>
        <span>类目资质</span>
        <StatusTag status={found.status === 'clear' ? '已完成' : '需要处理'} />
        <span>{found.issues.join('；') || '已按店铺后台的要求核对'}</span>
      </li>
    );
  // 'required' with a blank source is not yet an answer, so the tag stays 待确认.
  const isAnswered = status === 'not_applicable' || (status === 'required' && source.trim() !== '');
  // Matters only once the question is answered. 'required' with the source 质检报告 shows 待补齐 while an
  // issue names the qualification field, and 已完成 when none does.
  const lacksImage = issues.some(({ field }) => field === 'qualification');
  return (
    <li>
      <span>类目资质</span>
      <StatusTag status={!isAnswered ? '待确认' : lacksImage ? '待补齐' : '已完成'} />
      <span className="controls">
        <Select
          aria-label="类目资质"
          placeholder="这个类目需要资质吗？"
          disabled={!editable}
          options={[...ANSWERS]}
          value={status === 'unknown' ? undefined : status}
          onChange={next => answer({ status: next, source: next === 'required' ? '' : SELLER })}
        />
        {status === 'required' && (
          <Input
            aria-label="资质依据"
            placeholder="依据，如：类目要求质检报告"
            disabled={!editable}
            {...reason}
          />
        )}
      </span>
    </li>
  );
}
