import { slotState } from '../../../contract/rounds/slots.ts';
import type { ImageSlot, MultiLinkPlanState } from '../../../contract/rounds/state.ts';
import { userErrorText } from '../../kit/error-text.ts';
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

/** What has failed in the links that are switched on. The same failure of several images of a link is told once. */
export function collectLinkFailures({ generation, images, links, sku }: MultiLinkPlanState): LinkFailure[] {
  return links
    .filter(({ active }) => active)
    .flatMap(({ link_id, display_index }) => {
      const failure = (place: string, reason: string): LinkFailure => ({
        ...{ linkId: link_id, link: display_index, place, reason },
        images: 0,
        isUnclear: false,
      });
      const { title, sku: texts } = generation.links[link_id] ?? {};
      const columns = sku.links[link_id]?.failures ?? [];
      return [
        ...(title?.status === 'failed'
          ? [failure('标题', `失败：${sentence(title.error)}可以再写一次，或在“高级”里自己填写。`)]
          : []),
        ...imageFailures(images.links[link_id]?.slots ?? []).map(({ places, ...told }) => ({
          ...failure(`主图（${places.map(place => `图片${place}`).join('、')}）`, told.reason),
          images: places.length,
          isUnclear: told.isUnclear,
        })),
        ...columns.map(({ dimension, error }) =>
          failure(
            `SKU文案（${dimension === 'value2' ? '规格二' : '规格一'}）`,
            `失败：${sentence(error)}可以重试，或在“高级”里自己修改。`,
          ),
        ),
        ...(texts?.status === 'failed' && columns.length === 0
          ? [failure('SKU文案', `失败：${sentence(texts.error)}可以重试，或在“高级”里自己修改。`)]
          : []),
      ];
    });
}

interface ImageFailure {
  places: number[];
  reason: string;
  isUnclear: boolean;
}

function imageFailures(slots: readonly ImageSlot[]): ImageFailure[] {
  const failures = new Map<string, ImageFailure>();
  for (const slot of slots) {
    const reason = slot.request.querying ? '' : imageFailureText(slotState(slot), slot.request.error);
    if (!reason) continue;
    const known = failures.get(reason);
    if (known) known.places.push(slot.display_index);
    else
      failures.set(reason, {
        places: [slot.display_index],
        reason,
        isUnclear: slotState(slot) !== 'failed',
      });
  }
  return [...failures.values()];
}

/** Why there is no image, and the way out. Empty when nothing has failed. */
export function imageFailureText(state: ReturnType<typeof slotState>, error: string): string {
  switch (state) {
    case 'failed':
      return `失败：${sentence(error)}没有收费，可以重画，或换成自己的图片。`;
    case 'unknown':
      return '结果未知：图片服务没有答复，可能已经收费。请点“查询”。';
    case 'not_found':
      return '没有找到：图片服务没有上次的结果，上次可能已经收费。可以再画一张，或换成自己的图片。';
    default:
      return '';
  }
}

function sentence(error: string): string {
  const refused = serviceCode(error) ? '图片服务没有接受这张图，' : '';
  const text = refused + userErrorText(withoutServiceCode(error)).replace(/[。；，\s]+$/, '');
  return text && `${text}。`;
}
