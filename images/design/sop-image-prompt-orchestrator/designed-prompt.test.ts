import assert from 'node:assert/strict';
import test from 'node:test';
import type {
  ImageFact,
  ImageRole,
  ImageSlot,
  PlanningSource,
} from '../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { capabilityFor } from '../../providers/sop-image-capabilities.ts';
import { build, resolveCountContract } from '../sop-image-director/index.ts';
import { buildContext, buildPrompt, promptProduct } from './index.ts';

const FACTS = [
  { id: 'material', field: '材质', value: '亚克力胶', status: 'confirmed' },
  { id: 'use', field: '用途', value: '固定插线板、固定相框', status: 'confirmed' },
  { id: 'steps', field: '使用步骤', value: '可裁剪', status: 'confirmed' },
  { id: 'blue', field: '颜色', value: '蓝色', status: 'confirmed', sku_ids: ['blue'] },
] as ImageFact[];
const SKUS = [
  { id: 'blue', value1: '蓝色', value2: '5米' },
  { id: 'red', value1: '红色', value2: '5米' },
] as DraftSku[];
const PHOTOS = [
  { asset_id: '5f0c1a7e9b3d4c62', role: 'product_primary', sha256: 'a' },
  { asset_id: 'c81e728d9d4c2f63', role: 'product_front', sha256: 'b', sku_ids: ['red'] },
].map(photo => ({ id: photo.asset_id, ...photo })) as PlanningSource[];

const PRODUCT = promptProduct({ name: '纳米双面胶带', facts: FACTS, form: { skus: SKUS } });
const { images } = build({
  facts: FACTS,
  skus: SKUS,
  sources: PHOTOS,
  count_contract: resolveCountContract({
    skus: SKUS,
    source: { kind: 'confirmed_product_plan', current_sku: true },
  }),
});

function imageOf(role: ImageRole, sku?: string): ImageSlot {
  const image = images.find(slot => slot.role === role && (!sku || slot.sku_ids.includes(sku)));
  assert.ok(image);
  return image;
}

function contextOf(slot: ImageSlot, references = PHOTOS) {
  const used = references.filter(({ asset_id }) => slot.reference_ids.includes(asset_id));
  const capability = capabilityFor('ark_seedream_5_flash');
  return buildContext({ input: PRODUCT, slot, references: used, capability });
}

const promptOf = (slot: ImageSlot) => buildPrompt(contextOf(slot));

test('every finished image of a suite gets a prompt of its own, with its texts and without ids', () => {
  const finished = images.filter(({ needs_input }) => !needs_input);
  const bundles = finished.map(promptOf);
  assert.equal(new Set(bundles.map(({ prompt }) => prompt)).size, finished.length);
  for (const [index, { prompt, visible_text, planned }] of bundles.entries()) {
    const { design } = finished[index]?.recipe ?? {};
    assert.deepEqual([visible_text, planned], [design?.allowed_text_exact, design]);
    for (const text of visible_text) assert.ok(prompt.includes(JSON.stringify(text)));
    assert.doesNotMatch(prompt, /[0-9a-f]{12}|undefined|null|\[object/);
  }
});

test('an image without texts is asked for none', () => {
  const { prompt, visible_text } = promptOf(imageOf('hero'));
  assert.deepEqual(visible_text, []);
  assert.match(prompt, /无新增文字的纯商品图/);
  assert.doesNotMatch(prompt, /text_region|font_hierarchy|typography|文字层级/);
});

test('a wish changes the picture, but neither texts nor facts', () => {
  const slot = imageOf('usage');
  const plain = promptOf(slot);
  const wished = promptOf({ ...slot, manual_theme: '放在窗边，写上"包邮"' });
  assert.match(wished.prompt, /卖家希望的主题和构图："放在窗边，写上\\"包邮\\""/);
  assert.notEqual(wished.prompt_digest, plain.prompt_digest);
  assert.deepEqual(
    [wished.visible_text, wished.hard_constraints],
    [plain.visible_text, plain.hard_constraints],
  );
});

test('a SKU image follows its own photo and no facts about other SKUs', () => {
  const red = promptOf(imageOf('sku', 'red')).prompt;
  assert.match(red, /参考图\d是本规格的实拍，商品外观以此为准。参考图\d是商品实拍，只用来看清结构/);
  assert.doesNotMatch(red, /蓝色/);
  assert.match(promptOf(imageOf('sku', 'blue')).prompt, /"field":"颜色","value":"蓝色"/);
});

test('a second attempt keeps the first prompt and says what has to be better', () => {
  const slot = imageOf('steps');
  const first = promptOf(slot);
  assert.match(first.prompt, /展示真实操作步骤：可裁剪.*裁切动作/);

  const retry = { ...slot, retry_issues: [{ reason: '构图和目录照一样' }, '标题太小'] };
  const second = buildPrompt({ ...contextOf(retry), base_prompt_bundle: first });
  assert.ok(second.prompt.startsWith(`${first.prompt}\n`));
  assert.match(second.prompt.slice(first.prompt.length), /构图和目录照一样；标题太小/);
  assert.equal(second.base_prompt_digest, first.prompt_digest);
  assert.deepEqual((second.repair_contract as Record<string, unknown>).required_design_changes, [
    'framework',
    'camera',
    'pte',
    'evidence',
    'text_hierarchy',
  ]);
});

test('only tape is shown as tape', () => {
  const facts = [
    { id: 'steps', field: '使用步骤', value: '装好后用胶带封口', status: 'confirmed' },
  ] as ImageFact[];
  for (const [name, expected] of [
    ['纳米双面胶带', true],
    ['折叠纸箱', false],
    ['胶带切割器', false],
  ] as const)
    assert.equal(promptProduct({ name, facts }).is_adhesive, expected, name);
});

test('an image without texts is never asked for better ones', () => {
  const slot = { ...imageOf('hero'), retry_issues: ['画面多了标题“新品”'] };
  const { repair_contract } = buildPrompt({ ...contextOf(slot), base_prompt_bundle: promptOf(slot) });
  assert.doesNotMatch(JSON.stringify(repair_contract), /text_hierarchy/);
});

test('an incomplete design is never paid for', () => {
  const slot = imageOf('usage');
  const { design } = slot.recipe ?? {};
  assert.ok(design);
  const faults: [change: object, message: RegExp][] = [
    [{ framework: undefined }, /设计不完整/],
    [{ role_label: null, visual_goal: undefined }, /缺少：role_label、visual_goal/],
    [{ pte: { ...design.pte, text: 'UNKNOWN ' } }, /缺少：pte.text/],
    [{ marketing_copy: [null] }, /文案字段无效：marketing_copy/],
    [{ visual_dna: { ...design.visual_dna, id: 'unknown' } }, /Visual DNA缺少字段：id/],
    [{ evidence_binding: [] }, /evidence_binding不能为空/],
  ];
  for (const [change, message] of faults) {
    const changed = { ...design, ...change } as typeof design;
    const recipe = { ...slot.recipe, design: changed, design_digest: canonicalDigest(changed) };
    assert.throws(() => promptOf({ ...slot, recipe }), message);
  }
  assert.throws(() => buildPrompt(contextOf(slot, [])), /V2图片缺少真实商品锚点/);
  const capability = capabilityFor('jimeng46_cv');
  assert.throws(() => buildPrompt({ ...contextOf(slot), capability }), /超过渠道Prompt预算/);
});
