import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { DRAFT_IMAGES } from '../../contract/drafts.ts';
import { BUILTIN_IMAGE_PROFILE } from '../../contract/image-profiles.ts';
import type { RoundImageRequest } from '../../contract/rounds/images.ts';
import { IMAGES_OF_LINK } from '../../contract/rounds/state.ts';
import { NOTHING_ASKED, type StoredLink, type StoredRound, type StoredSlot } from './records.ts';

/** What the ten main images of a link show, in their first order. Nothing in them holds only for some products. */
const SUBJECTS: readonly { label: string; shows: string; point?: true }[] = [
  { label: '白底首图', shows: '整个商品，纯白背景，居中，占画面八成，没有文字' },
  { label: '使用场景', shows: '商品在它日常使用的地方，自然光，没有文字' },
  { label: '核心卖点', shows: '商品近景，上方写一行短标题', point: true },
  { label: '搭配展示', shows: '商品和两三件常见的搭配物品，商品最显眼，没有文字' },
  { label: '侧面展示', shows: '商品的侧面或另一个角度，浅色背景，没有文字' },
  { label: '细节特写', shows: '商品最能看出做工的一处，特写，没有文字' },
  { label: '使用方法', shows: '一双手正在使用商品，没有文字' },
  { label: '卖点海报', shows: '商品在深色背景前，打侧光，上方写一行短标题', point: true },
  { label: '开箱展示', shows: '商品放在打开的素色纸盒旁，纸盒上没有文字' },
  { label: '材质说明', shows: '商品表面的质感，微距，没有文字' },
];

/** Each link has colours of its own, so that its images differ from those of the others. */
const COLOURS = [
  '暖白和原木色',
  '浅灰蓝色',
  '奶油色',
  '浅绿色',
  '深灰色',
  '浅粉色',
  '米黄色',
  '天蓝色',
  '砖红色',
  '淡紫色',
];

const SIDE = 2048;
const TRUE_TO_PHOTOS =
  '商品的外形、颜色、图案、配件和数量与参考图完全一致。不画参考图里没有的配件、标志、认证或价格。';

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
  { plan_id, link_id, display_index, title }: StoredLink,
  { slot_id, display_index: place, label }: StoredSlot,
  root: string,
): RoundImageRequest {
  const { shows = '', point } = SUBJECTS[place - 1] ?? {};
  const { selling_points: points } = source;
  const told = point && points.length > 0 ? points[(display_index + place) % points.length] : '';
  const prompt = [
    `电商主图：${title.current_title || source.title}。`,
    `${label}：${shows}${told ? `：“${told}”` : ''}。`,
    `整套图以${COLOURS[(display_index - 1) % COLOURS.length]}为主色。`,
    TRUE_TO_PHOTOS,
  ].join('');
  const paths = source.references.map(
    ({ asset_id, draft_id, file }) => [asset_id, join(root, DRAFT_IMAGES, draft_id, file)] as const,
  );
  const reference_paths = Object.fromEntries(paths);
  return {
    request_id: `round-${randomUUID()}`,
    profile_id: BUILTIN_IMAGE_PROFILE,
    ...{ plan_id, link_id, slot_id },
    source_digest: source.source_digest,
    prompt,
    kind: 'main',
    width: SIDE,
    height: SIDE,
    references: source.references.map(({ asset_id, sha256, name }) => ({
      ...{ asset_id, sha256, name },
      path: reference_paths[asset_id] as string,
    })),
    reference_paths,
  };
}
