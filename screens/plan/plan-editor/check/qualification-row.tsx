/*
 * Shows one list row that settles whether the category of a product needs a certificate. A
 * platform finding of clear or blocked replaces the controls with its result. Otherwise the seller
 * picks an answer and, where a certificate is required, types what that rests on. Both inputs go
 * through the same edit of the product data.
 */
import { Input, Select } from 'antd';
import type { Qualification } from '../../../../contract/preparation.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';

const ANSWERS = [
  { value: 'not_applicable', label: '不需要资质' },
  { value: 'required', label: '需要资质' },
] as const;

const SELLER = '卖家在方案检查中确认';

interface Props {
  product: OpenProduct;
  job: PlannedJob;
  editable: boolean;
}

/** Whether the category needs a certificate. Images are made for the answer, so it is asked before they are ordered. */
export function QualificationRow({ product, job, editable }: Props) {
  const { qualification, platform_qualification: found } = job.preparation;
  const { status = 'unknown', source = '' } = qualification ?? {};
  // Merges over the qualification that editData hands in, so typing a source leaves the status
  // alone. The defaults count only for what was not yet there.
  const answer = (next: Partial<Qualification>) =>
    product.editData(({ qualification: earlier }) => ({
      qualification: { status: 'unknown', source: '', ...earlier, ...next },
    }));
  // Stands before the early return, since React needs the same hooks in each render.
  const reason = useTypedText({ value: source, send: text => answer({ source: text }) });
  if (found?.status === 'clear' || found?.status === 'blocked')
    return (
      <li>
        <span>类目资质</span>
        <StatusTag status={found.status === 'clear' ? '已完成' : '需要处理'} />
        <span>{found.issues.join('；') || '已按店铺后台的要求核对'}</span>
      </li>
    );
  // A source of two spaces trims to nothing, so 'required' stays 待确认, while 'not_applicable' is
  // settled without looking at the source.
  const isOpen = status === 'unknown' || (status === 'required' && !source.trim());
  return (
    <li>
      <span>类目资质</span>
      <StatusTag status={isOpen ? '待确认' : '已完成'} />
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
