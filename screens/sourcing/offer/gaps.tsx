import { Alert } from 'antd';
import { memo } from 'react';
import { UNREAD } from '../../../contract/recognized-messages.ts';
import { sellerText } from '../../../contract/seller-texts/index.ts';
import { RowButton } from '../../kit/page/index.ts';

/** More would take the place of the SKUs. */
const MOST_SHOWN = 3;

interface Props {
  errors: string[];
  /** The one that the notice on top tells; empty when it tells none. */
  told: string;
}

/** What no field can fill. Such an offer can only be skipped. */
export function unreadIn(errors: string[]): string[] {
  const unread: readonly string[] = Object.values(UNREAD);
  return errors.filter(error => unread.includes(error));
}

/** What an offer lacks for a plan. Its fields are marked. */
export const Gaps = memo(function Gaps({ errors, told }: Props) {
  const unread = unreadIn(errors);
  if (unread.length > 0)
    return (
      <Alert
        className="alert-line offer-gaps"
        type="warning"
        showIcon
        title="不能生成方案"
        description={unread.join('；')}
      />
    );
  const gaps = countedGaps(errors.filter(error => error !== told));
  if (gaps.length === 0) return null;
  return (
    <Alert
      className="alert-line offer-gaps"
      type="warning"
      showIcon
      title={`还差 ${gaps.length} 项`}
      description={firstOf(gaps)}
      action={<RowButton onClick={({ currentTarget }) => goToGap(currentTarget)}>定位</RowButton>}
    />
  );
});

/** The first of several texts, and how many there are besides. */
export function firstOf(texts: string[]): string {
  const rest = texts.length - MOST_SHOWN;
  return [...texts.slice(0, MOST_SHOWN), ...(rest > 0 ? [`还有 ${rest} 项`] : [])].join('；');
}

/** Reasons of single SKUs begin with the SKU. Equal ones are told once, with their number. */
export function countedGaps(errors: string[]): string[] {
  const gaps = Map.groupBy(errors.map(sellerText), error => error.slice(error.lastIndexOf('：') + 1));
  return [...gaps].map(([reason, [first = reason, ...others]]) => {
    if (others.length > 0) return `${others.length + 1} 个SKU${reason}`;
    return first;
  });
}

/** The first field that is marked: first what holds for the whole offer, then the SKUs. */
function goToGap(button: HTMLElement): void {
  const dialog = button.closest('[role=dialog]');
  const marked = ['.offer-side', '.offer-table'].map(part =>
    dialog?.querySelector(`${part} [data-marked]:not([data-advice])`),
  );
  const gap = marked.find(Boolean) ?? dialog?.querySelector('.offer-table .sku-field');
  const control = gap?.matches('input, textarea') ? gap : gap?.querySelector('input, textarea, button');
  gap?.scrollIntoView({ block: 'center' });
  if (control instanceof HTMLElement) control.focus({ preventScroll: true });
}
