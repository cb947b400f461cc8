import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { BUILTIN_IMAGE_PROFILE } from '../../contract/images/channels.ts';
import { IMAGES_OF_LINK } from '../../contract/limits.ts';
import { DRAFT_IMAGES } from '../../contract/listings/drafts.ts';
import type { RoundImageRequest } from '../../contract/rounds/images.ts';
import {
  type FrozenSource,
  NOTHING_ASKED,
  type StoredLink,
  type StoredRound,
  type StoredSlot,
} from './records.ts';
import { productName } from './unlike-titles.ts';

interface Subject {
  label: string;
  shows: string;
  /** In the colours of the link. The others differ by the view. */
  coloured?: true;
  /** Has a selling point written on it, when there is one: the first or the second of the link. */
  point?: 0 | 1;
}

/**
 * What the ten main images of a link show, in their first order. Each holds for every product, and shows nothing of it that the
 * photos don't.
 */
const SUBJECTS: readonly Subject[] = [
  { label: '白底首图', shows: '完整的商品在画面中央，占画面八成，纯白背景' },
  { label: '使用场景', shows: '商品在日常使用它的地方，自然光', coloured: true },
  { label: '核心卖点', shows: '商品近景', coloured: true, point: 0 },
  { label: '搭配展示', shows: '商品清楚地在前面，后面是虚化的日常物品', coloured: true },
  { label: '浅色棚拍', shows: '完整的商品放在浅色台面上', coloured: true },
  { label: '细节特写', shows: '参考图里看得最清楚的一处细节，特写' },
  { label: '真人展示', shows: '有人自然地拿着、穿着或用着商品，不露脸', coloured: true },
  { label: '卖点海报', shows: '商品在深色背景前', point: 1 },
  { label: '平铺展示', shows: '商品平放在素色桌面上，四周留白', coloured: true },
  { label: '质感展示', shows: '商品表面的近景，看得清材质的纹理' },
];

/** Each link has a look of its own, so that its images differ from those of the others. */
const LOOKS = [
  { colours: '暖白和原木色', view: '平视', light: '光从左边来' },
  { colours: '浅灰蓝色', view: '微微俯视', light: '光从右边来' },
  { colours: '奶油色', view: '微微仰视', light: '柔和的散光' },
  { colours: '浅绿色', view: '平视', light: '光从右边来' },
  { colours: '深灰色', view: '微微俯视', light: '柔和的散光' },
  { colours: '浅粉色', view: '微微仰视', light: '光从左边来' },
  { colours: '米黄色', view: '平视', light: '柔和的散光' },
  { colours: '天蓝色', view: '微微俯视', light: '光从左边来' },
  { colours: '砖红色', view: '微微仰视', light: '光从右边来' },
  { colours: '淡紫色', view: '平视', light: '光从上面来' },
];

const SIDE = 2048;
const WRITTEN = '画面上方只写这一行字：';
const TRUE_TO_PHOTOS =
  '商品的外形、颜色、图案、配件和数量与参考图完全一致，看不见的部分不要编。不画参考图里没有的配件、赠品、标志、认证或价格。';

export function emptySlots(): StoredSlot[] {
  return SUBJECTS.slice(0, IMAGES_OF_LINK).map(({ label }, index) => ({
    slot_id: `image-${index + 1}`,
    display_index: index + 1,
    label,
    versions: [],
    current_version_id: '',
    request: NOTHING_ASKED,
    notice: '',
    accepted: false,
  }));
}

/** A new request for the image of a slot. */
export function imageOrder(
  { source }: StoredRound,
  { plan_id, link_id, display_index }: StoredLink,
  { slot_id, display_index: place }: Pick<StoredSlot, 'slot_id' | 'display_index'>,
  root: string,
): RoundImageRequest {
  const reference_paths = photoPaths(source, root);
  return {
    request_id: `round-${randomUUID()}`,
    profile_id: BUILTIN_IMAGE_PROFILE,
    plan_id,
    link_id,
    slot_id,
    source_digest: source.source_digest,
    prompt: promptFor(source, display_index, place),
    kind: 'main',
    width: SIDE,
    height: SIDE,
    references: source.references.map(({ asset_id, sha256, name }) => ({
      asset_id,
      sha256,
      name,
      path: reference_paths[asset_id] as string,
    })),
    reference_paths,
  };
}

/** Where the photos lie now, by their `asset_id`. */
export function photoPaths({ references }: FrozenSource, root: string): Record<string, string> {
  return Object.fromEntries(
    references.map(({ asset_id, draft_id, file }) => [asset_id, join(root, DRAFT_IMAGES, draft_id, file)]),
  );
}

/** The product's own name says what it is. Titles have words of advertising, too, which would be drawn. */
function promptFor({ title, selling_points, prepared }: FrozenSource, link: number, place: number): string {
  const { label, shows, coloured, point } = SUBJECTS[place - 1] as Subject;
  const { colours, view, light } = LOOKS[(link - 1) % LOOKS.length] as (typeof LOOKS)[number];
  // With a single point, the second image that could show it does without.
  const told =
    point === undefined || point >= selling_points.length
      ? ''
      : selling_points[(2 * (link - 1) + point) % selling_points.length];
  return [
    `电商主图，商品是“${productName(prepared?.names[0] ?? title)}”。`,
    `${label}：${shows}，${coloured ? '' : `${view}，`}${light}。`,
    coloured ? `背景和陪衬以${colours}为主，商品保持原来的颜色。` : '',
    told ? `${WRITTEN}“${told}”。` : '画面上不加任何文字。',
    TRUE_TO_PHOTOS,
  ].join('');
}

/** The selling point that an image was ordered with. */
export function writtenOn(prompt: string): string | undefined {
  return prompt.split(`${WRITTEN}“`)[1]?.split('”。')[0];
}
