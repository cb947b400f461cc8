import { isDrawnHere, isLost } from '../../contract/images/costs.ts';
import type { Unsettled } from '../../contract/images/decisions.ts';
import { partsText, withParts } from '../../contract/images/painted-parts.ts';
import { imageNumbers, KIND_NAMES } from '../../contract/images/planned-image.ts';
import { linesOf } from '../../contract/images/texts.ts';
import { isPart } from './image-state.ts';
import type { ConnectorSlot } from './plan-fields.ts';
import { partName } from './scenes-and-backgrounds/plan-parts.ts';

/** What is wrong with an image, which the seller knows by its place. */
export interface Problem {
  number: number;
  /** The name of a part of it, if only that has the problem. */
  part?: string;
  error: string;
}

/** The place of an image among all of its plan, as the seller sees it. A part has that of its image. */
export function numberOf({ id }: Pick<ConnectorSlot, 'id'>, slots: readonly ConnectorSlot[]): number {
  return slots.findIndex(slot => withParts([slot]).some(picture => picture.id === id)) + 1;
}

export function problemOf(slot: ConnectorSlot, slots: readonly ConnectorSlot[], error: string): Problem {
  return { number: numberOf(slot, slots), part: partName(slot), error };
}

/** What an image shows. Among the planned images, it may have another number: those that lack facts stand there, too. */
export function nameOf(slot: ConnectorSlot): string {
  const { kind, role_label = '', copy } = slot;
  const part = partName(slot);
  if (part) return `${KIND_NAMES[kind]}里${part}`;
  const purpose = kind === 'sku' ? '' : role_label;
  return `${KIND_NAMES[kind]}“${[purpose, linesOf(copy).join(' ')].filter(Boolean).join('：')}”`;
}

/** A request or a check as the seller can look it up. Without a slot, it is the check of the whole set. */
export function callText(
  { call_id, at, provider_request_id }: Pick<Unsettled, 'call_id' | 'at' | 'provider_request_id'>,
  slot: ConnectorSlot | undefined,
  slots: readonly ConnectorSlot[],
): string {
  return [
    slot ? `第 ${numberOf(slot, slots)} 张：${nameOf(slot)}` : '整套图片的检查',
    `发送时间：${new Date(at).toLocaleString('zh-CN', { hour12: false })}`,
    `请求编号：${provider_request_id || call_id}`,
  ].join('\n');
}

/** Images with the same problem share a sentence. */
export function problemText(problems: Problem[]): string {
  return [...Map.groupBy(problems, ({ error }) => error)]
    .map(([error, same]) => `${placesOf(same)}：${error}`)
    .join('；');
}

function placesOf(problems: Problem[]): string {
  const whole = problems.filter(({ part }) => !part);
  const parts = problems.filter(({ part }) => part);
  const numbers = whole.length > 0 ? [`第 ${imageNumbers(whole.map(({ number }) => number))} 张`] : [];
  return [...numbers, ...parts.map(({ number, part }) => `第 ${number} 张里${part}`)].join('、');
}

/** How the problem of an image begins that doesn't fit the others. */
export const ODD = '和整套图片不一致';

/** Of images that are only made again when the seller agrees. Most of them don't fit one that has changed. */
export function oddText(odd: ConnectorSlot[], slots: readonly ConnectorSlot[]): string {
  const isOdd = odd.every(({ review }) => review?.checks.issues.some(issue => issue.startsWith(ODD)));
  const fault = isOdd ? '和新的图片不一致' : '没有通过检查';
  return `第 ${numbersOf(odd, slots)} 张${fault}。继续做图会重做这些图片，开始前会再问费用`;
}

/** Of those that are still wrong after all their tries, and of those that were paid for nothing. */
export function failedText(failed: ConnectorSlot[], slots: readonly ConnectorSlot[]): string {
  const lost = withParts(slots)
    .filter(isLost)
    .map(slot => problemOf(slot, slots, slot.error ?? ''));
  const drawn = failed.filter(({ production }) => isDrawnHere(production));
  const parts = failed.filter(isPart);
  const painted = failed.filter(slot => !drawn.includes(slot) && !parts.includes(slot));
  const settings = partsText(drawn).replace(/^\d+ 个/, '');
  const reasons = [
    ...[...Map.groupBy(painted, ({ quality_retries = 0 }) => quality_retries)].map(
      ([times, same]) =>
        `第 ${numbersOf(same, slots)} 张${times > 0 ? `重做 ${times} 次后仍` : ''}没有通过检查`,
    ),
    problemText(
      parts.map(part => problemOf(part, slots, `重画 ${part.made_before?.length} 次后仍没有通过检查`)),
    ),
    drawn.length > 0 &&
      `第 ${numbersOf(drawn, slots)} 张没有通过检查。由本机绘制，再做也一样，请换照片或改文字${settings && `，或者重画里面的${settings}`}`,
    problemText(lost),
  ];
  return `${reasons.filter(Boolean).join('；')}。其余图片都已保留`;
}

/** The places of images, such as "2、5". */
export function numbersOf(some: ConnectorSlot[], slots: readonly ConnectorSlot[]): string {
  return imageNumbers(some.map(slot => numberOf(slot, slots)));
}
