import { pageScript } from '../../../platform/page-script.ts';

/**
 * How the page of a product shows its reviews. `&reviews=…` at the end of its link chooses one of these:
 * - `preview`: two reviews, and a link to the page with `arrow`
 * - `shown`, `folded`, `arrow`: all tags, or some of them, with a button or only an arrow for the others
 * - `content`: nobody complains
 * - `wide`: counts in full-width brackets
 * - `covered`: a window of the shop lies over the tags
 * - `slow`: the reviews behind a tag take six seconds
 * - `many`: 150 complaints
 * - `none`: no reviews
 */
export type ReviewArea =
  'preview' | 'shown' | 'folded' | 'arrow' | 'content' | 'wide' | 'covered' | 'slow' | 'many' | 'none';

export interface Review {
  id: string;
  text: string;
  sku: string;
  date: string;
  tags: string[];
}

export interface ReviewSettings {
  area: ReviewArea;
  reviews: Review[];
  tags: { label: string; text: string }[];
}

const play = await pageScript(new URL('./reviews.page.ts', import.meta.url));

const CRACKED = review('盖子第二天就裂了，客服一直不回复', '奶油白 大号 60L', '差评', '破损');
const REVIEWS = [
  review('箱子很厚实，装了两床被子还有空', '奶油白 大号 60L', '容量很大', '有图'),
  review('颜色和图片一样，放在床底刚刚好', '雾霾蓝 中号 45L', '有图'),
  CRACKED,
  review('味道很大，晾了一个星期还是刺鼻', '雾霾蓝 小号 28L', '差评', '有异味'),
  review('第三次回购了，折叠起来不占地方', '奶油白 中号 45L', '追加'),
  review('说是60L，实际比旧的45L更小', '奶油白 大号 60L', '差评'),
  // Some buyers send the same text twice.
  CRACKED,
];

/** With the number of reviews that the shop claims to have. The page has a few of them. */
const TAGS = {
  全部: '1.2万',
  最新: '',
  有图: '2860',
  追加: '312',
  容量很大: '1045',
  差评: '36',
  破损: '12',
  有异味: '9',
};
const COMPLAINTS = ['差评', '破损', '有异味'];

const STYLE = `
  #reviews { width: 420px; font: 14px/20px sans-serif }
  #reviews ul { display: flex; flex-wrap: wrap; gap: 8px; margin: 0; padding: 0; list-style: none }
  #reviews ul.folds:not(.MQQRPV9_) { height: 64px; overflow: hidden }
  #reviews li { padding: 4px 10px; border-radius: 14px; background: #f4f4f4; cursor: pointer }
  #reviews li.dcvwfXli { color: #fff; background: #e02e24 }
  #reviews .mQMJpeQt { display: block; width: 40px; margin: 4px auto; text-align: center; cursor: pointer }
  #reviews article { padding: 12px 0; border-bottom: 1px solid #eee }
  #reviews p { margin: 0 }
  #reviews .cover { position: fixed; inset: 0; background: #0006 }`;

/** The reviews in the page of a product. */
export function reviewArea(wanted: string | null): string {
  const area = (wanted ?? 'preview') as ReviewArea;
  if (area === 'none') return '';
  const settings: ReviewSettings = { area, reviews: reviewsOf(area), tags: tagsOf(area) };
  return `<style>${STYLE}</style><section id="reviews"></section>
    <script>(${play})(${JSON.stringify(settings)})</script>`;
}

function review(text: string, sku: string, ...tags: string[]): Omit<Review, 'id'> {
  return { text, sku, date: '2026-12-18', tags };
}

function reviewsOf(area: ReviewArea): Review[] {
  const more = Array.from({ length: 150 }, (_, index) => ({ ...CRACKED, text: `第${index + 1}个也是裂的` }));
  const reviews = area === 'many' ? [...REVIEWS, ...more] : REVIEWS;
  return reviews.map((review, index) => ({ id: String(9_100_001 + index), ...review }));
}

function tagsOf(area: ReviewArea): ReviewSettings['tags'] {
  const [open, close] = area === 'wide' ? '（）' : '()';
  return Object.entries(TAGS)
    .filter(([label]) => area !== 'content' || !COMPLAINTS.includes(label))
    .map(([label, count]) => ({ label, text: count ? label + open + count + close : label }));
}
