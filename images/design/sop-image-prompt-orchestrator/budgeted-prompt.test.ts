/*
 * Tests the prompts of images that weren't designed, from the stored product to the finished text.
 * `promptFor` takes the same path for all of them: it normalises the product, builds the context
 * for a service and then the prompt, with an earlier bundle as the base when a retry is tested.
 * The cases cover what is left out when room is short, what a second attempt keeps, which texts
 * are filtered and how odd stored values are read.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import type { ImageProtocol } from '../../../contract/images/capabilities.ts';
import type { PromptBundle } from '../../../contract/images/model-prompts.ts';
import type { ImageFact, ImageInProduction, PlanningSource } from '../../../contract/images/planned-image.ts';
import { capabilityFor } from '../../providers/sop-image-capabilities.ts';
import { buildContext, buildPrompt, type PromptInput, promptProduct } from './index.ts';

const FACTS = [
  { id: 'material', field: '材质', value: 'PP塑料', status: 'confirmed' },
  { id: 'use', field: '用途', value: '收纳衣物、玩具', status: 'confirmed' },
  { id: 'guess', field: '颜色', value: '粉色', status: 'pending' },
] as ImageFact[];
/**
 * Two pieces per SKU, counted in `个`. The test of misleading texts relies on this number.
 */
const SKU = { id: 's1', value1: '米白', value2: '大号', source_quantity: 2, source_unit: '个' };
const BOX: PromptInput = { name: '折叠收纳箱', facts: FACTS, form: { skus: [SKU as never] } };

const SLOT: Partial<ImageInProduction> = {
  kind: 'main',
  image_type: 'marketing_hero',
  fact_ids: ['use'],
  scene: '',
};
const PHOTO = { asset_id: 'p1', role: 'product_primary', sha256: 'a' } as PlanningSource;

interface Request {
  input?: PromptInput;
  protocol?: ImageProtocol;
  references?: PlanningSource[];
  base?: PromptBundle;
}

/**
 * A test names just what differs from the folding box, its main slot and its one photo. Without
 * `base` it is a first attempt.
 */
function promptFor(slot: Partial<ImageInProduction>, { input, protocol, references, base }: Request = {}) {
  const context = buildContext({
    input: promptProduct({ ...BOX, ...input }),
    slot: { ...SLOT, ...slot } as ImageInProduction,
    references: references ?? [PHOTO],
    capability: capabilityFor(protocol ?? 'jimeng46_cv'),
  });
  return buildPrompt({ ...context, base_prompt_bundle: base });
}

test('a wish that is too long is left out whole, and facts come before it', () => {
  const fitting = promptFor({ manual_theme: '傍晚的儿童房，不要地毯' });
  // The comma inside the wish has to survive. Other texts are split at commas, a wish isn't.
  assert.match(fitting.prompt, /主题和构图：傍晚的儿童房，不要地毯/);
  assert.notEqual(fitting.prompt_digest, promptFor({}).prompt_digest);
  assert.deepEqual(fitting.visible_text, []);

  // Repeating the four characters 200 times gives 800, too many for the room that is left. The
  // wish is dropped whole, while the copy and the fact stay, in that order.
  const long = promptFor({ manual_theme: '木地板，'.repeat(200), copy: '三秒打开' });
  assert.doesNotMatch(long.prompt, /木地板/);
  assert.match(long.prompt, /“三秒打开”.*收纳衣物、玩具/);
  assert.deepEqual(long.provider_budget.omitted_copy_refs, [
    { id: 'manual-theme', part: 0, reason: 'over_budget' },
  ]);
});

test('the first attempt leaves room for a correction, and the second one changes nothing else', () => {
  const description = Array.from({ length: 200 }, (_, n) => `这是第${n}句介绍`).join('。');
  const first = promptFor({ copy: '三秒打开' }, { input: { description } });
  // 560 is what a limit of 800 leaves when 240 characters are kept for a correction. The lower
  // bound shows that the long description fills the room rather than being dropped as a whole.
  assert.ok([...first.prompt].length <= 560 && [...first.prompt].length > 540);

  // The changed copy must have no effect: the second prompt begins with the first one, character
  // by character, and adds only the correction.
  const retry = { copy: '改过的文字', retry_issues: ['箱盖画反了'] };
  const second = promptFor(retry, { base: first });
  assert.ok(second.prompt.startsWith(first.prompt));
  assert.match(second.prompt, /箱盖画反了。$/);
  assert.equal(second.base_prompt_digest, first.prompt_digest);
  assert.notEqual(second.prompt_digest, first.prompt_digest);

  const long = '歪'.repeat(300);
  // The issue of 300 characters doesn't fit and is skipped, and the one that comes twice is
  // written once. If the long one is all there is, the attempt is refused, as nothing would be
  // corrected.
  const third = promptFor({ retry_issues: [long, '箱盖画反了', '箱盖画反了'] }, { base: first });
  assert.match(third.retry_correction, /^[^歪]*：箱盖画反了。$/);
  assert.throws(() => promptFor({ retry_issues: [long] }, { base: first }), {
    code: 'prompt_budget_insufficient',
  });
});

test('a setting is painted anew, however much was said about the last one', () => {
  const change_contract = { allowed_changes: ['构图'], forbidden_changes: ['文字、字母和数字'] };
  // A slot with a scene card asks for a setting without the product. Its retries follow other
  // rules than those of a product image.
  const scene = { scene_card: { parent_slot_id: 'main-1' } as never, scene: '收纳衣物', change_contract };
  const base = promptFor(scene);
  const second = promptFor({ ...scene, retry_issues: ['窗边有字'] }, { base });
  assert.match(second.prompt, /本次修正：窗边有字。$/);
  const third = promptFor({ ...scene, retry_issues: ['暗'.repeat(700)] }, { base });
  // An issue that doesn't fit isn't an error here. The attempt runs again with the prompt
  // unchanged.
  assert.equal(third.prompt, base.prompt);
});

test('a name that leaves no room is refused only where the service has a limit', () => {
  // The name is part of the header, which can't be shortened, so 600 characters overrun the room
  // before any text is chosen.
  const input = { name: '箱'.repeat(600) };
  assert.throws(() => promptFor({}, { input }), { code: 'prompt_budget_insufficient' });
  assert.match(promptFor({}, { input, protocol: 'ark_seedream_5_flash' }).prompt, /箱{600}/);
});

test('texts that would mislead buyers are left out and recorded', () => {
  // Split at the commas into parts 0 to 4. Part 0 is nothing but a forbidden word and disappears,
  // part 1 keeps `做工`, and part 3 says 3 where the SKU has 2 pieces. Part 4 stays because its 3
  // counts layers, not pieces.
  const copy = '顶级，顶级做工，2个装，3个装，3层加厚';
  const { visible_text, provider_budget } = promptFor({ kind: 'sku', sku_ids: ['s1'], fact_ids: [], copy });
  assert.deepEqual(visible_text, ['做工', '2个装', '3层加厚']);
  assert.deepEqual(provider_budget.filtered_copy_refs, [
    { id: 'slot-copy', part: 0, reason: 'extreme_claim' },
    { id: 'slot-copy', part: 1, reason: 'extreme_claim' },
    { id: 'slot-copy', part: 3, reason: 'sku_quantity_mismatch' },
  ]);
});

test('no line contradicts what the image is for', () => {
  const background = promptFor({
    kind: 'detail',
    detail_background: { parent_slot_id: 'detail-1', visual: undefined },
    scene: '收纳衣物',
  });
  assert.deepEqual(background.visible_text, []);
  // What a model reads of the product here, it would paint or write.
  assert.match(background.prompt, /让人想到：收纳衣物。/);
  // Neither the rules about the product nor its material may appear, although the product input
  // still has them.
  assert.doesNotMatch(background.prompt, /保持真实主体|外观以此为准|画面上只写|已知身份|PP塑料/);

  const shown = promptFor({ copy: '三秒打开' }).prompt;
  assert.match(shown, /画面上只写这些文字：“三秒打开”/);
  assert.doesNotMatch(shown, /不新增文字/);
  // A scene that is just a template's name isn't a text for the model. Texts are written after the
  // header with this sentence, so looking behind it is enough to find a leak.
  assert.match(promptFor({ scene: 'marketing_v2_scene' }).prompt, /不新增文字(?!.*marketing_v2)/);
});

test('whatever a seller or a client has stored, the prompt stays readable', () => {
  const facts = [
    { id: 'a', field: '材质', value: 304, status: 'confirmed' },
    { id: 'b', field: '颜色', value: ['白', { odd: true }, '灰'], status: 'confirmed' },
    { id: 'c', field: 7, value: null, status: 'confirmed' },
    { id: 'd', field: '品牌', value: { odd: true }, status: 'confirmed' },
  ] as unknown as ImageFact[];
  const input = { name: 55, facts, form: { skus: [{ id: 's1', value1: ['白'], value2: 3 }] } };
  const { prompt } = promptFor(
    { kind: 'sku', sku_ids: ['s1'], fact_ids: ['c'] },
    { input: input as unknown as PromptInput },
  );
  // The number 304 is read as text, the object inside the list is skipped, and the brand that is
  // only an object vanishes. The fact with the value null is asked for by the slot and still adds
  // nothing.
  assert.match(prompt, /为「55」.*本规格：白 \/ 3。.*材质=304；颜色=白；灰。/);
  assert.doesNotMatch(prompt, /object|null|undefined/);
});
