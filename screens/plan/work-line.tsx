/*
 * Renders the line that stands for running work: its label, the time used so far, a hint and one
 * button. The value of `stop` picks the button: 'refused' and 'impossible' offer to leave the work
 * through `leaveWork`, while other values offer `stopWork`, with a loading button once `stop` is
 * 'asked'.
 */
import { LoadingOutlined } from '@ant-design/icons';
import { ActionButton } from '../kit/actions/index.ts';
import { Duration } from '../kit/duration.tsx';
import type { LongWork, OpenProduct } from './open-product/index.ts';

/** What runs for a product, since when, and how to end it. */
export function WorkLine({ product, work }: { product: OpenProduct; work: LongWork }) {
  // 'refused' alone changes the hint. 'impossible' keeps the hint for ordinary work, although it
  // gets the same button as 'refused'.
  const { label, since, stop } = work;
  return (
    <div className="work-line">
      <LoadingOutlined aria-hidden />
      <span>
        <span role="status">{label}</span> · 已用 <Duration since={since} />
      </span>
      <small>
        {stop === 'refused'
          ? '还没有停下来。可以不再等待，结果出来后会自动显示。'
          : '可以先去其他页面，不会中断。'}
      </small>
      {stop === 'refused' || stop === 'impossible' ? (
        <ActionButton size="small" onClick={() => product.leaveWork()}>
          不再等待
        </ActionButton>
      ) : (
        <ActionButton size="small" loading={stop === 'asked'} onClick={() => void product.stopWork()}>
          停止生成
        </ActionButton>
      )}
    </div>
  );
}
