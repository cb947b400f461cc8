/*
 * Checks how texts are fitted and broken into lines, using a pen that computes widths instead of a
 * browser canvas. The fitting code sets the pen's font before it measures, and the fake reads the
 * size back from there, so the expected lines follow from arithmetic and not from installed fonts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import textTools, { type TextPlace } from './fonts-and-line-breaks.page.ts';

const { fitText } = textTools();

/** Chinese characters are as wide as they are high, and all others half as wide. */
const PEN = {
  font: '',
  measureText(this: { font: string }, text: string) {
    const size = Number(/(\d+)px/.exec(this.font)?.[1]);
    const ems = [...text].reduce((sum, letter) => sum + (letter < '\u0100' ? 0.5 : 1), 0);
    return { width: ems * size };
  },
} as unknown as CanvasRenderingContext2D;

/**
 * With equal sizes only 40 px is tried, so `width` alone decides the breaks: 400 holds ten Chinese
 * characters.
 */
function fit(text: string, place: Partial<TextPlace>) {
  return fitText(PEN, text, { width: 400, height: 1000, sizes: [40, 40], ...place });
}

test('a line ends where a reader would pause, and never inside what belongs together', () => {
  const texts: [text: string, width: number, lines: string[]][] = [
    ['一体成型，不用安装即可使用', 400, ['一体成型，', '不用安装即可使用']],
    ['棉80% 聚酯纤维17% 氨纶3%', 400, ['棉80% 聚酯纤维17%', '氨纶3%']],
    ['尺寸45 × 45 cm，可放进所有书包', 360, ['尺寸45 × 45 cm，', '可放进所有书包']],
    ['Type-C口，5V/1A，约4小时充满', 320, ['Type-C口，', '5V/1A，', '约4小时充满']],
    ['每3个月换一次滤芯，2.5L大容量', 280, ['每3个月换', '一次滤芯，', '2.5L大容量']],
    ['《旅行》收纳（大号）可装30件衣服', 320, ['《旅行》', '收纳（大号）', '可装30件衣服']],
    ['售价¥19.9起，“轻”到忘记它。', 320, ['售价¥19.9起，', '“轻”到忘记它。']],
    ['1.擦净柜底 2.撕膜贴牢 3.通电', 400, ['1.擦净柜底', '2.撕膜贴牢 3.通电']],
    ['新手练抛投够用,翘嘴鲈鱼都能打得到', 340, ['新手练抛投够用,', '翘嘴鲈鱼', '都能打得到']],
    ['水少了会自动停,不会干烧', 280, ['水少了会', '自动停,', '不会干烧']],
    ['镶嵌托帕石六爪经典款女士订婚戒指', 360, ['镶嵌托帕石六爪', '经典款女士订婚戒指']],
    ['第一行\n第二行', 400, ['第一行', '第二行']],
  ];
  for (const [text, width, lines] of texts) assert.deepEqual(fit(text, { width })?.lines, lines);
});

test('letters get smaller until a text fits, and a bit more when that saves a line', () => {
  const sizes = [60, 24] as const;
  assert.equal(fit('跑步不掉', { sizes })?.size, 60);
  // Seven characters take 420 px at size 60, which means two lines. At 56 they take 392, still
  // above the limit of 0.85 × 60 = 51.
  assert.deepEqual(fit('跑步不掉不压头', { sizes })?.lines, ['跑步不掉不压头']);
  // Even at 24, 200 characters need 12 lines: 11 × 34 + 24 = 398 px, more than 300.
  assert.equal(fit('跑步不掉'.repeat(50), { sizes, height: 300 }), undefined);
});

test('a word is cut only when it is too long for the smallest letters', () => {
  const sizes = [40, 20] as const;
  // Its hyphens don't split it, so it shrinks to 36, where 11 × 36 = 396.
  assert.equal(fit('HANDMADE-CERAMICS-2026', { sizes })?.lines.length, 1);
  assert.equal(fit('x'.repeat(100), { sizes })?.lines.join(''), 'x'.repeat(100));
});
