/*
 * Shows two steps for a product that exists: its creation, which is ticked, and its plan, which
 * follows `work`. Everything comes from `useProduct`, so the display changes with the product and
 * has no state of its own. While `work` is set the elapsed time is shown; once it is gone, the
 * last outcome or a read failure takes its place.
 */
import { CheckCircleFilled, ClockCircleOutlined, LoadingOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { Duration } from '../../kit/duration.tsx';
import type { OpenProduct } from '../open-product/index.ts';
import { useProduct } from '../open-product/open-products.ts';
import { PLAN_PLACE } from '../plan-steps.ts';

/** The product exists. Shows what it has, and how its plan comes along. */
export function Progress({ product }: { product: OpenProduct }) {
  const { job, work, outcomes, readFailure } = useProduct(product);
  // Until the job is loaded, both fall back to harmless values, and the line with the facts isn't
  // rendered.
  const { name, attachments = [] } = job?.preparation ?? {};
  // Attachments without `dimensions` aren't counted as photos.
  const photos = attachments.filter(({ dimensions }) => dimensions).length;
  const facts = [name, `${job?.form.skus?.length ?? 0} 个SKU`, `${photos} 张照片`];
  // The outcome goes before `readFailure` in the alert. It is shown only when no work runs, so an
  // old result doesn't stand beside a new attempt.
  const outcome = outcomes[PLAN_PLACE];
  return (
    <ol className="intake-steps">
      <li>
        <CheckCircleFilled className="intake-done" />
        <div>
          <strong>商品已创建</strong>
          {job && <p>{facts.join(' · ')}</p>}
        </div>
      </li>
      <li>
        {work ? <LoadingOutlined /> : <ClockCircleOutlined />}
        <div>
          {work ? (
            <>
              <strong>
                正在生成商品方案 · 已用 <Duration since={work.since} />
              </strong>
              <p>
                {work.stop === 'asked'
                  ? '正在等待本次生成停止，商品资料会保留。'
                  : '一般需要两分钟。可以关闭这个窗口，生成不会中断。'}
              </p>
            </>
          ) : (
            <strong>还没有商品方案</strong>
          )}
          {!work && (outcome || readFailure) && (
            <Alert type={outcome?.kind ?? 'error'} showIcon title={outcome?.text ?? readFailure} />
          )}
        </div>
      </li>
    </ol>
  );
}
