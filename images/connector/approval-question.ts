import {
  type CostRange,
  countUnchecked,
  isDrawnHere,
  isLost,
  isPaidFor,
  rangeText,
  retriesText,
  timesMade,
} from '../../contract/images/costs.ts';
import { onlyParts, partsText, withParts } from '../../contract/images/painted-parts.ts';
import { IMAGE_KINDS, KIND_NAMES } from '../../contract/images/planned-image.ts';
import type { Question } from '../../platform/desktop/page-messages.ts';
import { expectedCosts } from './expected-costs.ts';
import { hasPassed, isPart, isPassthrough } from './image-state.ts';
import type { ConnectorPlan, ConnectorSlot } from './plan-fields.ts';

interface Known {
  simulated?: boolean;
  modelPrice: string;
  /** There are main images already that can take the place of the planned ones in the listing. */
  hasOthers: boolean;
}

/**
 * The seller agrees to what the images and their checks can cost. `others` are the product's other plans. Several products can
 * ask at the same time, so the question has the product's name. In a simulation, they only agree to the work.
 */
export function approvalQuestion(
  plan: ConnectorPlan,
  others: readonly ConnectorPlan[],
  name: string,
  { simulated: isSimulated, modelPrice, hasOthers }: Known,
): Question {
  const { slots, profile, cost_notice } = plan;
  const { images, paid, checks } = expectedCosts(plan);
  const isPainted = (slot: ConnectorSlot) => timesMade(slot)[0] > 0;
  const pictures = withParts(slots).filter(slot => !(slot.asset || isLost(slot)) || isPainted(slot));
  const parts = pictures.filter(isPart);
  const { length: painted } = parts.filter(isPainted);
  const received = parts.length - painted;
  const wanted = pictures.filter(slot => !isPart(slot));
  const ways = [
    ['模型生成', images - painted],
    ['本机绘制', wanted.filter(({ production }) => isDrawnHere(production)).length],
    ['原图直用', wanted.filter(isPassthrough).length],
    [
      isSimulated ? '只收取' : '只收取已付费的',
      wanted.filter(({ asset, state }) => !asset && state === 'received').length,
    ],
  ] as const;
  const made = others.flatMap(({ slots }) => withParts(slots).filter(({ asset }) => asset));
  const known = new Set(made.map(({ content_digest }) => content_digest));
  const anew = pictures.filter(slot => isPainted(slot) && !slot.asset);
  const { length: twice } = anew.filter(mayBePaidTwice);
  const { length: repeated } = anew.filter(
    slot => !mayBePaidTwice(slot) && (known.has(slot.content_digest) || isGivenUp(slot)),
  );
  const unit = slots.some(({ production }) => isPaidFor(production)) ? '张' : '个';
  // They can cost much more than the few that are missing.
  const unchecked = images > 0 ? countUnchecked(slots) : 0;
  const again = [againText(paid, unit), unchecked > 0 && `做好的 ${unchecked} ${unit}还没检查完，也可能重做`];
  const againLine = again.filter(Boolean).join('。');
  const checked = `检查图片共 ${rangeText(checks)} 次，${modelPrice}`;
  const costs = isSimulated
    ? [received > 0 && `另有 ${received} 个场景或背景只要收取`, paid[1] > 0 && againLine, checked]
    : [
        received > 0 && `另有 ${received} 个场景或背景已付费，只收取，不再付费`,
        paid[1] > 0 ? `做图付费 ${rangeText(paid)} 次：${againLine}` : '不付费做图',
        twice > 0 && `其中 ${twice} 张以前发送过请求，可能重复扣费`,
        repeated > 0 && `其中 ${repeated} 张以前做过，没有通过检查，这次会重新制作、再次付费`,
        paid[1] > 0 && `费用说明：${profile.name}，${plain(cost_notice)}`,
        checked,
      ];
  const [subject, no, yes] =
    pictures.length > 0
      ? ['制作商品图片', '暂不制作', '开始模拟做图']
      : ['检查商品图片', '暂不检查', '开始检查'];
  return {
    title: [subject, name].filter(Boolean).join(' · '),
    message: '图片生成与质量复核确认',
    detail: [
      wanted.length > 0 ? `这次制作 ${wanted.length} 张：${kindsOf(wanted)}` : leftToCheck(slots),
      wanted.length > 0 &&
        `其中${ways
          .filter(([, count]) => count > 0)
          .map(([way, count]) => `${way} ${count} 张`)
          .join('，')}`,
      hasOthers && wanted.some(({ kind }) => kind === 'main') && '有一键主图做好了，先放进商品就不用另做主图',
      painted > 0 && `模型另画 ${partsText(onlyParts(slots, isPainted))}，用在这些图片里。商品仍用你的照片`,
      ...costs,
      '',
      '本次确认仅限当前计划；已有确认的恢复或未知结果只查询原请求，不重复弹框或发送。',
    ]
      .filter(line => line !== false)
      .join('\n'),
    buttons: [no, isSimulated ? yes : '同意付费并开始'],
  };
}

/** What happens to images that fail their check. */
function againText([least, most]: CostRange, unit: string): string {
  return least < most ? retriesText(unit) : '没通过检查也不会自动重做';
}

/** Only a person has said that an earlier call never ran, or gave nothing. The service may have refused others since. */
function mayBePaidTwice(slot: ConnectorSlot): boolean {
  const { settled } = slot;
  return settled !== undefined && settled.settlement !== 'review_again' && !isGivenUp(slot);
}

/** Its last picture had come, and the seller has given it up. */
function isGivenUp({ settled, made_before = [] }: ConnectorSlot): boolean {
  return settled !== undefined && made_before.at(-1)?.attempt?.id === settled.call_id;
}

function leftToCheck(slots: ConnectorSlot[]): string {
  const count = slots.filter(slot => !hasPassed(slot) && !isLost(slot)).length;
  return count > 0 ? `做好的图片还有 ${count} 张要检查` : '图片都做好了，还要检查整套图片';
}

function kindsOf(slots: ConnectorSlot[]): string {
  const names = { ...KIND_NAMES, detail: '详情', sku: 'SKU' };
  return IMAGE_KINDS.map(kind => [names[kind], slots.filter(slot => slot.kind === kind).length] as const)
    .filter(([, count]) => count > 0)
    .map(([name, count]) => `${name} ${count}`)
    .join(' + ');
}

/** The seller has typed it, perhaps with line breaks. */
function plain(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
