/*
 * Shows two steps for a product that has been created: the facts about it, and the state of its
 * plan. Everything comes from `useProduct`, while the caller decides through `isBusy` whether the
 * second step shows a running clock or how the last attempt ended. When not busy, a read failure
 * takes precedence over the recorded outcome.
 */
import { CheckCircleFilled, ClockCircleOutlined, LoadingOutlined } from '@ant-design/icons';
import { Duration } from '../../kit/duration.tsx';
import { PLAN_PLACE } from '../generate-plan.ts';
import type { LongWork, OpenProduct, Outcome } from '../open-product/index.ts';
import { useProduct } from '../open-product/open-products.ts';

/** The product exists. Shows what it has, and how its plan comes along. */
export function PlanProgress({ product, isBusy }: { product: OpenProduct; isBusy: boolean }) {
  const { job, work, outcomes, readFailure } = useProduct(product);
  // `job` may be missing; the defaults then keep the lines below from failing.
  const { name, attachments = [] } = job?.preparation ?? {};
  // Attachments can be other things than photos; only those with dimensions are counted.
  const photos = attachments.filter(({ dimensions }) => dimensions).length;
  // Without a job these would be zeros, so they are shown only once there is one.
  const facts = [name, `${job?.form.skus?.length ?? 0} 个SKU`, `${photos} 张照片`];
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
        {isBusy ? <LoadingOutlined /> : <ClockCircleOutlined />}
        {isBusy ? (
          <div>
            <strong>
              正在生成商品方案
              {work && (
                <>
                  {' '}
                  · 已用 <Duration since={work.since} />
                </>
              )}
            </strong>
            <p>{waitingText(work)}</p>
          </div>
        ) : (
          <div role="status">
            <strong>还没有商品方案</strong>
            {readFailure ? (
              <p className="intake-failure">{readFailure}</p>
            ) : (
              <Ending outcome={outcomes[PLAN_PLACE]} />
            )}
          </div>
        )}
      </li>
    </ol>
  );
}

/**
 * The text depends on whether a stop was requested or refused. Without work, or without a stop, it
 * is the usual waiting text.
 */
function waitingText(work: LongWork | null): string {
  const stop = work?.stop;
  if (stop === 'asked') return '正在等待本次生成停止，商品资料会保留。';
  if (stop === 'refused') return '还没有停下来。可以不再等待，方案生成后会自动出现在商品里。';
  return '约 2 分钟。可以关闭这个窗口，生成不会中断。';
}

/**
 * Nothing is shown before a first outcome. Any kind other than warning and success is treated as a
 * failure, with the added note that the product's data is kept.
 */
function Ending({ outcome }: { outcome?: Outcome }) {
  if (!outcome) return null;
  if (outcome.kind === 'warning') return <p className="intake-open">{outcome.text}</p>;
  if (outcome.kind === 'success') return <p>{outcome.text}</p>;
  return (
    <>
      <p className="intake-failure">{outcome.text}</p>
      <p>商品资料都在，可以稍后重新生成。</p>
    </>
  );
}
