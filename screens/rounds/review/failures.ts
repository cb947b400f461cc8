import { KEY_REFUSED, QUOTA_USED_UP, SERVICE_BUSY } from '../../../contract/images/single-image.ts';
import { IMAGES_OF_LINK } from '../../../contract/limits.ts';
import type {
  ImageSlot,
  ImageSlotRequest,
  MultiLinkPlanState,
  SkuEntry,
  TitleEntry,
} from '../../../contract/rounds/state.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { BUILTIN_REFUSALS } from '../../kit/payer.ts';
import { serviceCode, withoutServiceCode } from '../../kit/service-code.ts';

/** Something that is missing in a link, and what the seller can do. */
export interface LinkFailure {
  linkId: string;
  /** The number by which the seller knows the link. */
  link: number;
  /** Such as "主图（图片4）". */
  place: string;
  reason: string;
  /** How many images it is about; 0 for a text. */
  images: number;
  /** Nobody knows how it ended. */
  isUnclear: boolean;
}

type Failure = Omit<LinkFailure, 'linkId' | 'link'>;

/** What has failed in the links that are switched on. The same failure of several images of a link is told once. */
export function collectLinkFailures(round: MultiLinkPlanState): LinkFailure[] {
  return round.links
    .filter(({ active }) => active)
    .flatMap(({ link_id, display_index }) =>
      [
        ...titleFailures(round.title.links[link_id] as TitleEntry),
        ...imageFailures(round.images.links[link_id]?.slots ?? []),
        ...textFailures(round.sku.links[link_id] as SkuEntry),
      ].map(failure => ({ linkId: link_id, link: display_index, ...failure })),
    );
}

function titleFailures({ status: { status, error }, current_title }: TitleEntry): Failure[] {
  if (status !== 'failed') return [];
  const way = current_title
    ? '原来的标题还在。可以再试一次，或在“高级”里保留它。'
    : '可以再试一次，或在“高级”里自己填写。';
  return [textFailure('标题', sentence(error) + way)];
}

function textFailures({ status: { status, error }, failures }: SkuEntry): Failure[] {
  const columns = failures.map(({ dimension, error }) => ({
    name: `SKU文案（${dimension === 'value2' ? '规格二' : '规格一'}）`,
    error,
  }));
  const whole = status === 'failed' ? [{ name: 'SKU文案', error }] : [];
  return (columns.length > 0 ? columns : whole).map(({ name, error }) =>
    textFailure(name, `${sentence(error)}可以重试，或在“高级”里自己修改。`),
  );
}

function textFailure(place: string, reason: string): Failure {
  return { place, reason: `失败：${reason}`, images: 0, isUnclear: false };
}

function imageFailures(slots: readonly ImageSlot[]): Failure[] {
  const failed = slots.filter(slot => !slot.current_version_id && reasonOf(slot));
  return [...Map.groupBy(failed, reasonOf)].map(([reason, same]) => ({
    place: `主图（${namesOf(same)}）`,
    reason,
    images: same.length,
    isUnclear: same.some(({ request }) => request.state !== 'failed'),
  }));
}

function reasonOf({ request }: ImageSlot): string {
  return imageFailureText(request);
}

function namesOf(slots: readonly ImageSlot[]): string {
  if (slots.length === IMAGES_OF_LINK) return `全部 ${slots.length} 张`;
  return slots.map(({ display_index }) => `图片${display_index}`).join('、');
}

/** Why there is no image, and the way out. Empty when nothing has failed. */
export function imageFailureText(request: ImageSlotRequest): string {
  switch (request.state) {
    case 'failed':
      return `失败：${refusalText(request.error)}没有收费，可以重画，或在“高级”里换成自己的图片。`;
    case 'unknown':
      return '结果未知：图片可能已经收费，还没有取回来。软件过几分钟会再取，也可以点“查询”，不会再收费。';
    case 'not_found':
      return '没有找到：图片服务没有上次的结果，上次可能已经收费。可以再画一张，或在“高级”里换成自己的图片。';
    default:
      return '';
  }
}

/** The images come from the channel that is built in. */
function refusalText(error: string): string {
  if (error.includes(KEY_REFUSED)) return BUILTIN_REFUSALS.key;
  if (error.includes(QUOTA_USED_UP)) return BUILTIN_REFUSALS.quota;
  return error.includes(SERVICE_BUSY) ? BUILTIN_REFUSALS.busy : sentence(error);
}

function sentence(error: string): string {
  const text = userErrorText(withoutServiceCode(error)).replace(/[。；，\s]+$/, '');
  const refused = serviceCode(error) && !text.includes('图片服务') ? '图片服务没有接受这张图，' : '';
  return text && `${refused}${text}。`;
}
