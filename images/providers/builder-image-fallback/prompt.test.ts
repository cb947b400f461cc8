/*
 * Checks how prompts are made from a listing's form: filling placeholders, choosing texts by
 * category or option, and cutting to a length. Most tests pass small templates of their own to
 * `promptFor`. The last one reads the real ones from the resources folder, so editing those can
 * make it fail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { lacksHeadline, type PatternKind } from '../../../contract/images/single-image.ts';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { promptFor, readTemplates } from './prompt.ts';

/**
 * The blank value must count as missing. The last attribute never shows up among the selling
 * points.
 */
const ATTRIBUTES = [
  { name: '品牌', value: ' ' },
  { name: '面料材质', value: '棉' },
  { name: '主要颜色', value: '红' },
  { name: '风格', value: '休闲' },
  { name: '产地', value: '浙江' },
];

test('values fill a template, and leave no punctuation behind when they are missing', () => {
  const all = { title: ' 短袖T恤 ', category1: '服饰', category2: '男装', attributes: ATTRIBUTES };
  // Missing values take their separators with them: with only a title,
  // `{{color}}、{{material_desc}}，` vanishes completely. A title that looks like a placeholder or a
  // replacement pattern such as `$&` must come out unchanged.
  const cases: [template: string, form: DraftForm, prompt: string][] = [
    ['{{color}}、{{material_desc}}，{{product_name}}', all, '红、棉质感，短袖T恤'],
    ['{{color}}、{{material_desc}}，{{product_name}}', { title: '短袖T恤' }, '短袖T恤'],
    ['{{category}}：{{selling_points_quoted}}。', all, '男装：“棉”、“红”、“休闲”。'],
    ['“{{headline}}”、{{selling_points_quoted}}。', { title: '短袖' }, '“短袖”。'],
    ['写“{{headline}}，{{color}}”', { title: '短袖' }, '写“短袖”'],
    ['{{headline}} ， {{unknown}} ，{{headline}}，', { title: '短袖' }, '短袖，短袖'],
    ['{{product_name}}', { title: '$& {{color}}', attributes: ATTRIBUTES }, '$& {{color}}'],
    // Both will stand on the image: no half words, and no promises that the law forbids.
    ['{{headline}}', { title: '北欧风陶瓷马克杯带盖勺办公室咖啡杯' }, '北欧风陶瓷马克杯带盖勺'],
    ['{{headline}}', { title: '全网最低价国家级顶级置物架' }, '置物架'],
    ['{{selling_points_quoted}}', { attributes: [{ name: '品质', value: '最佳' }] }, ''],
  ];
  for (const [template, form, prompt] of cases) {
    const templates = { scenes: { marketing_poster: { template } } };
    assert.equal(promptFor(form, 'marketing_poster', undefined, templates), prompt, template);
  }
});

test('only a poster needs a title, and one with something to show', () => {
  // The last two consist only of forbidden promises and punctuation, so nothing is left to show.
  for (const title of [undefined, ' ', '最高级', '【全网最低价】！'])
    assert.ok(lacksHeadline('marketing_poster', { title }), title);
  assert.ok(!lacksHeadline('marketing_poster', { title: '顶级马克杯' }));
  assert.ok(!lacksHeadline('white_bg_product', {}));
});

test('a category or an option can decide on the text, and only a filled template is cut', () => {
  // A key lists alternatives. `茶壶` fits both `杯|壶` and `壶`, and the first gives `餐桌`. The text for
  // `碗` is empty, so the default is used.
  const byCategory = { '杯|壶': '餐桌', 壶: '茶室', 碗: '', default: '家中' };
  const scenes = {
    white_bg_product: { fixed_options_by_category_keyword: byCategory, max_chars: 1 },
    scene_background: {
      template: '😀{{scene_style}}',
      scene_style_by_category_keyword: byCategory,
      max_chars: 2,
    },
    sku_pattern: { options: { logo: '标志特写' }, max_chars: 1 },
  };
  // Fixed texts stay whole despite `max_chars: 1`. The filled one is cut to two characters, and
  // the emoji counts as one although it takes two UTF-16 units: `😀餐桌` becomes `😀餐`.
  const cases = [
    [{ category1: '碗', category3: '茶壶' }, '餐桌', '😀餐'],
    [{ category1: '碗' }, '家中', '😀家'],
    [{}, '家中', '😀家'],
  ] as const;
  for (const [form, fixed, filled] of cases) {
    assert.equal(promptFor(form, 'white_bg_product', undefined, { scenes }), fixed);
    assert.equal(promptFor(form, 'scene_background', undefined, { scenes }), filled);
  }
  assert.equal(promptFor({}, 'sku_pattern', 'logo', { scenes }), '标志特写');
  // `constructor` exists on every plain object by inheritance, so only the template's own options
  // may count.
  for (const option of [undefined, 'packaging', 'constructor'] as (PatternKind | undefined)[])
    assert.throws(() => promptFor({}, 'sku_pattern', option, { scenes }), /请选择图片要展示的内容/);
  for (const scene of ['marketing_poster', 'video_ad'] as const)
    assert.throws(() => promptFor({}, scene, undefined, { scenes }), /没有这种图片/);
});

test('the longest title takes no instruction from a prompt', async () => {
  const templates = await readTemplates(fileURLToPath(new URL('../../../resources', import.meta.url)));
  const form = { title: '长'.repeat(200), category3: '马克杯' };
  for (const scene of ['white_bg_product', 'scene_background', 'marketing_poster'] as const) {
    const prompt = promptFor(form, scene, undefined, templates);
    // What stands before the title in the prompt for a one-character title. The prompt for 200
    // characters must begin with the same text.
    const [instructions = ''] = promptFor({ ...form, title: '短' }, scene, undefined, templates).split('短');
    assert.ok(prompt.startsWith(instructions), prompt);
    assert.doesNotMatch(prompt, /\{\{|undefined/);
  }
  for (const option of ['pattern', 'packaging', 'logo', 'texture'] as const)
    assert.ok(promptFor(form, 'sku_pattern', option, templates));
});
