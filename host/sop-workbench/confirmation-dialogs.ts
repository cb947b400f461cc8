/*
 * Builds the questions that the seller answers before a listing, a repeated import or an action on
 * pending tasks, and tells whether the second button was pressed. `questionFor` picks the builder
 * by `mode`, and each builder puts the way back first. Titles, names and warnings pass through
 * `plain` before they join the lines, because the line breaks separate the facts that the seller
 * checks.
 */
import { localDay } from '../../contract/days.ts';
import { categoryNames, type DraftForm, storeOffer } from '../../contract/listings/drafts.ts';
import { rangeText } from '../../contract/money.ts';
import { skuLabel } from '../../contract/skus/shown-name.ts';
import type { Desktop, Question } from '../../platform/desktop/index.ts';
import type {
  Confirm,
  Confirmation,
  ListingConfirmation,
  PendingActionConfirmation,
  RepeatConfirmation,
} from '../collaborators.ts';

const BACK = '返回检查';

/**
 * `listingQuestion` looks up its `mode` here without a fallback, so a new listing mode needs an
 * entry.
 */
const LISTING_TEXTS = {
  execute: {
    purpose: '确认后，商品会在这家店铺上架。',
    agree: '资料及低价已核对，执行上架',
  },
  prepare_bind: {
    purpose: '确认后只创建商品记录，用来生成多个链接，不会上架。之后商品资料不能再修改。',
    agree: '资料已核对，创建记录',
  },
  plan_record: {
    purpose: '其他程序请求创建商品记录，不会上架。',
    agree: '资料已核对，创建记录',
  },
  plan_tasks: {
    purpose: '其他程序请求生成上架任务，不会马上发布。',
    agree: '资料已核对，生成任务',
  },
};

/**
 * The key type makes the compiler demand a text for each action. An update without a time doesn't
 * use its entry.
 */
const PENDING_ACTIONS: Record<PendingActionConfirmation['action'], string> = {
  v2_pending_start: '启动上架',
  v2_pending_retry: '重新上架失败的链接',
  v2_pending_update: '定时上架',
};

/** Asks the seller in windows of the host, so that no page can answer. */
export function confirmationDialogs(desktop: Pick<Desktop, 'ask'>): Confirm {
  return async request => {
    // Any answer but index 1 counts as a refusal.
    return (await desktop.ask(questionFor(request))) === 1;
  };
}

function questionFor(request: Confirmation): Question {
  switch (request.mode) {
    case 'pending-action':
      return pendingQuestion(request);
    case 'import_again':
      return repeatQuestion(request);
    // Listing requests have several modes, which differ only in their purpose and button, so they
    // share one builder.
    default:
      return listingQuestion(request);
  }
}

function repeatQuestion({ code }: RepeatConfirmation): Question {
  return {
    title: '再次导入',
    message: '这份清单以前导入过，要再次导入吗？',
    detail: `上一次的填写记录是 ${plain(code)}。如果那件商品已经上架，再次导入并上架就会重复。`,
    buttons: [BACK, '再次导入'],
  };
}

function listingQuestion(request: ListingConfirmation): Question {
  const { mode, title, store_name, store_ids, form, assets, warnings } = request;
  const { purpose, agree } = LISTING_TEXTS[mode];
  return {
    title: '核对商品资料',
    message: `${plain(store_name)} · ${plain(title)}\n${purpose}`,
    detail: [
      `店铺编号：${store_ids.join(', ')}`,
      `发布日期：${plain(form.publish_date) || '未填写'}`,
      `类目：${plain(categoryNames(form).filter(Boolean).join(' → ')) || '未选择'}`,
      ...skuLines(form, store_ids[0] ?? ''),
      '',
      `素材${assets.length}张；请先在现有商品资料预览中核对图片。`,
      ...warnings.map(plain),
      '同意只对以上资料有效。资料有改动时，会再问你一次。',
    ].join('\n'),
    buttons: [BACK, agree],
  };
}

/** The price and the stock of each SKU in this store. The first line has the price range, which shows a wrong price. */
function skuLines(form: DraftForm, store: string): string[] {
  // `storeOffer` gives the values for this store: a SKU at 21 with an override of 18.5 is shown at
  // 18.5.
  const offers = (form.skus ?? []).map(sku => ({ sku, ...storeOffer(sku, form, store) }));
  // A missing price counts as 0 in the range, which makes the gap stand out at the top, while the
  // SKU's own line says that it isn't filled in.
  return [
    `共 ${offers.length} 个SKU，售价 ${rangeText(offers.map(({ price }) => price ?? 0))}`,
    ...offers.map(
      ({ sku, price, stock }) => `${plain(skuLabel(sku))}：¥${price ?? '未填写'} · 库存 ${stock}`,
    ),
  ];
}

/** Makes a text from outside safe to show: it can't begin a new line or change the direction of the text after it. */
function plain(text: unknown): string {
  // `\p{C}` takes in control and format characters, such as U+202E, and `\s` takes in line breaks.
  // A whole run becomes one space, so `吸水\n浴室地垫` turns into `吸水 浴室地垫`. Null and undefined give an
  // empty text, which lets the `||` fallbacks of the callers apply.
  return String(text ?? '')
    .replace(/[\p{C}\s]+/gu, ' ')
    .trim();
}

function pendingQuestion(request: PendingActionConfirmation): Question {
  const { action, product, parts, scheduled_at } = request;
  // An update without a time cancels the schedule, so the heading, the time line and the button
  // all need other words. A start or a retry without a time begins at once.
  const isUnplanned = action === 'v2_pending_update' && !scheduled_at;
  const purpose = isUnplanned ? '取消定时' : PENDING_ACTIONS[action];
  return {
    title: '核对上架安排',
    message: `其他程序请求${purpose}\n${plain(product)}`,
    detail: [
      `时间：${scheduled_at ? minute(scheduled_at) : isUnplanned ? '不再自动开始' : '马上开始'}`,
      ...parts.flatMap(({ store_names, links }) => [
        `店铺：${store_names.map(plain).join('、') || '无'}`,
        ...links.map(({ display_index, title }) => `链接 ${display_index}：${plain(title) || '还没有标题'}`),
      ]),
      '',
      '同意只对以上安排有效。安排有改动时，会再问你一次。',
    ].join('\n'),
    buttons: [BACK, `同意${purpose}`],
  };
}

function minute(iso: string): string {
  const time = new Date(iso);
  // `toTimeString` begins with hours, minutes and seconds in local time, so the first five
  // characters of `20:05:00` give `20:05`.
  return `${localDay(time)} ${time.toTimeString().slice(0, 5)} 自动开始`;
}
