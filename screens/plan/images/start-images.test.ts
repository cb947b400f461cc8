/*
 * Runs `startImages` and `continueImages` against a host that is played by `open`. That host keeps
 * its data in plain objects which its steps change, and `view` puts them together anew for each
 * answer, so what an order leaves behind is there at the next click. The tests compare `done`, the
 * steps the host has carried out, with what each click should add, and look at the outcome the
 * seller is shown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import type { ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { ProductData } from '../../../contract/products/preparation.ts';
import { SIDECAR_ENDED } from '../../../contract/recognized-messages.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import { createOpenProduct } from '../open-product/index.ts';
import { SUITE_PLACE } from './edit-planned-images.ts';
import { continueImages, startImages } from './start-images.ts';

interface Payload {
  operation?: string;
  profile_id?: string;
  confirmed_rule_hits?: string[];
  rejected_slots?: object[];
  data?: ProductData;
}

/** What goes wrong with a step once: it isn't done, or it is done and the answer is lost. */
type Mishap = [step: string, does: 'refuse' | 'lose'];

const OWN = { id: 'own', protocol: 'ark_seedream_5_flash', model: 'image-1' } as const;
const PLAN = { id: 'plan', approval_digest: 'digest', slots: [] };
let count = 0;

/** A product with one planned image, and the host as far as it orders and makes that. */
async function open(...mishaps: Mishap[]) {
  // The tests change some of these objects directly. Answers are clones, so the product learns of
  // such a change only with a later answer, such as that of `read`.
  const data: ProductData = {};
  const form: DraftForm = {};
  const id = `start-${count++}`;
  const done: string[] = [];
  const image = { id: 'i', kind: 'main', copy: '加厚', scene: '', reference_ids: [] };
  const draft: { revision: number; images: object[]; state?: string } = { revision: 1, images: [image] };
  const plan: Pick<ProductPlanRecord, 'image_request_id' | 'adopted_version'> = {};
  const requests: Record<string, object> = {};
  const words: object[] = [];
  let confirmed: string[] | undefined;
  let revision = 1;
  const view = () => ({
    id,
    state: 'editing',
    revision: 1,
    form,
    assets: [],
    preparation: {
      ...data,
      revision,
      requests,
      operation_plan: { revision: 1, image_draft: draft, ...plan },
    },
  });
  const steps: Record<string, (payload: Payload) => object> = {
    start({ confirmed_rule_hits, profile_id }) {
      // An accepted order leaves the chosen channel and a request behind. `orderImages` compares
      // that channel with the one of the next click, and starts no second order while they match
      // and the order is current.
      confirmed = confirmed_rule_hits;
      revision += 1;
      draft.state = 'promoted';
      plan.image_request_id = 'r';
      plan.adopted_version = { image_profile: { ...OWN, id: profile_id } } as never;
      requests.r = { id: 'r', state: 'pending' };
      return { ...view(), image_request_id: 'r' };
    },
    image_plan: () => PLAN,
    image_run: () => ({}),
  };
  const invoke = async (type: string, payload: Payload) => {
    // Operations of the workbench go by their own name, other commands by theirs: `sop.image_plan`
    // becomes `image_plan`.
    const step = payload.operation ?? type.replace('sop.', '');
    Object.assign(data, payload.data);
    // Only the first mishap in the list can strike, and it is removed when it does, so the same
    // step succeeds on the next click.
    const [, mishap] = mishaps[0]?.[0] === step ? (mishaps.shift() as Mishap) : [];
    if (mishap === 'refuse') throw new Error('现在不行');
    // Whatever has no handler, such as `get`, is answered with the view and isn't noted in `done`.
    const answer = steps[step]?.(payload) ?? { ...view(), words_to_confirm: words };
    if (steps[step]) done.push(step);
    // Thrown after the step was carried out and noted: the host has done it, and only the answer
    // is missing.
    if (mishap === 'lose') throw new Error(`${SIDECAR_ENDED}(1)`);
    return structuredClone(answer);
  };
  Object.assign(window, { listingApp: { invoke } });
  const product = createOpenProduct(id, async () => true);
  await product.read();
  return {
    product,
    done,
    steps,
    words,
    data,
    form,
    confirmed: () => confirmed,
    outcome: () => product.state().outcomes[SUITE_PLACE]?.kind,
  };
}

test('after an interruption, the next click goes on from where the images stand', async () => {
  const all = ['start', 'image_plan', 'image_run'];
  // `done` covers both clicks. A refused step isn't noted, so a refused `image_plan` gives the
  // plain list. A lost one is noted and then repeated, which gives it twice. When `image_run` is
  // refused, the plan had already succeeded, and the second click asks for it again.
  const cases: [mishap: Mishap, outcome: string, done: string[]][] = [
    [['start', 'refuse'], 'error', all],
    // The images are ordered already.
    [['start', 'lose'], 'warning', all],
    [['image_plan', 'refuse'], 'error', all],
    [['image_plan', 'lose'], 'warning', ['start', 'image_plan', 'image_plan', 'image_run']],
    [['image_run', 'refuse'], 'error', ['start', 'image_plan', 'image_plan', 'image_run']],
  ];
  for (const [mishap, expected, steps] of cases) {
    const { product, done, outcome } = await open(mishap);
    await startImages(product, OWN);
    assert.equal(outcome(), expected, mishap.join(' '));
    const isAdvised = product.state().outcomes[SUITE_PLACE]?.text.includes('还没有付费');
    // Only a lost answer leaves the seller in doubt about the costs, so only then must the text
    // say that nothing was paid yet.
    assert.equal(isAdvised, expected === 'warning', mishap.join(' '));
    await startImages(product, OWN);
    assert.deepEqual(done, steps, mishap.join(' '));
    assert.equal(outcome(), undefined);
  }
});

test('what images are made for is settled before they are ordered, so that nothing makes them out of date later', async () => {
  const { product, data, form, steps } = await open();
  form.skus = [{ ...emptySku('s'), value1: '大号' }];
  const source_unit = { value: '个', source: 'model', pending: true };
  const sku_candidates = [{ ref_key: 's', source_quantity: 2, source_unit }];
  data.options = { image_intake: { sku_candidates } } as never;
  await product.read();
  let ordered: ProductData = {};
  const { start } = steps;
  // Copies the data at the moment of the order. Looking at `data` after the run would not show
  // whether the unit was confirmed before `start` or only later.
  steps.start = payload => {
    ordered = structuredClone(data);
    return start?.(payload) ?? {};
  };
  await startImages(product, OWN);
  assert.equal(ordered.options?.image_intake?.sku_candidates[0]?.confirmed, true);
  // Nobody has said anything about certificates yet, and the program doesn't answer for them.
  assert.equal(ordered.qualification, undefined);
});

test('a seller who has declined the costs can choose another channel', async () => {
  const { product, done, outcome } = await open();
  await startImages(product, OWN);
  // The first order is still there, but its channel has another id, so a new `start` is needed
  // before the images are planned again.
  await startImages(product, { ...OWN, id: 'cheaper' });
  assert.deepEqual(done, ['start', 'image_plan', 'image_run', 'start', 'image_plan', 'image_run']);
  assert.equal(outcome(), undefined);
});

test('words that the law forbids on images are confirmed before anything is ordered', async () => {
  const { product, words, done, confirmed } = await open();
  words.push({ id: 'w', label: '主图', word: '国家级', text: '国家级工艺' });
  // Not awaited here: the promise stays open until the dialog is answered, and the click that
  // answers it comes further down.
  const started = startImages(product, OWN);
  const settle = () => act(() => new Promise<void>(next => setTimeout(next, 50)));
  await settle();
  assert.match(document.body.textContent, /“国家级”（国家级工艺）/);
  assert.deepEqual(done, []);
  const agree = document.querySelector<HTMLElement>('.ant-modal-confirm-btns [data-ui-role=primary]');
  await act(async () => agree?.click());
  await settle();
  await started;
  assert.deepEqual(confirmed(), ['w']);
});

test('a second click asks nothing again, and what the seller has sent back is kept when they decline', async () => {
  const { product, done, steps } = await open();
  // Both calls are made before the first has finished, and the steps still run once.
  await Promise.all([startImages(product, OWN), startImages(product, OWN)]);
  assert.deepEqual(done, ['start', 'image_plan', 'image_run']);

  const rejected = [{ id: 'i', asset_sha256: 'a', reason: '字太小' }];
  product.keepInput({ rejected_images: rejected });
  // On `cancelled`, `run` returns before it touches the kept input, so the rejected image is still
  // there for the second call. The empty answer lets it go on and clear the input.
  const answers = [{ cancelled: true }, {}];
  const sent: unknown[] = [];
  steps.image_run = ({ rejected_slots }) => {
    sent.push(rejected_slots);
    return answers.shift() ?? {};
  };

  await continueImages(product, PLAN as never, rejected);
  assert.deepEqual(product.state().unsaved.rejected_images, rejected);
  await continueImages(product, PLAN as never, rejected);
  assert.equal(product.state().unsaved.rejected_images, undefined);
  assert.deepEqual(sent, [rejected, rejected]);
});
