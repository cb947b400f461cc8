import type { ImageStart } from '../../../contract/products/listing-jobs.ts';
import { publishDay } from '../../builder/usual-stores-and-day.ts';
import { ask } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { isTypingTaken } from '../../kit/unsaved-texts.ts';
import { PLAN_PLACE } from '../generate-plan.ts';
import { BEGIN_IMAGES } from '../image-progress.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { differences } from './changes-since-adoption.ts';
import { type Editor, settled } from './editor.ts';
import { listingProgress, missingImages } from './listing-progress.ts';
import type { Step, Steps } from './next-step.ts';
import { policyProblem } from './publishing-settings.ts';
import { planFacts } from './shown-plan.ts';
import { storeVerdict, verifyStore } from './store-requirements.ts';
import { unsavedStep } from './unsaved.ts';
import { readRules, takeWay, wayOut } from './where-to-settle.ts';

/** From a proposed plan to an adoption after which the listing goes to its store by itself. */
export function automaticSteps(editor: Editor): Steps {
  const unsaved = unsavedStep(editor);
  if (unsaved) return unsaved;
  const { job, facts } = editor;
  const adoptOnly: Step = { label: '采用方案', take: showing(editor, () => adopt(editor, false)) };
  const goOn = showing(editor, () => adopt(editor, true));
  const obstacle = obstacleTo(editor);
  if (facts.policy.ai_image_generation)
    return {
      hint: obstacle ?? '做图前会再问费用',
      main: { label: '采用并做图', take: goOn },
      second: adoptOnly,
    };
  // The photos come with the adoption.
  const missing = facts.policy.uses_photos ? '' : missingImages(job.preparation.issues);
  if (missing) return { hint: obstacle ?? `还缺${missing}，可以先采用再添加`, main: adoptOnly };
  return {
    hint: obstacle ?? '采用后生成上架任务，不会马上发布',
    main: { label: '采用方案', take: goOn },
  };
}

/** What the seller has to settle before the adoption. Everything else is done with it. */
function obstacleTo({ facts: { policy, blocking, openHits } }: Pick<Editor, 'facts'>): string | undefined {
  const [item] = blocking;
  if (item) return item.reason;
  return policyProblem(policy) || (openHits.length > 0 ? `有 ${openHits.length} 处违禁词要确认` : undefined);
}

export function stepsAfterAdoption(editor: Editor): Steps {
  const { product, job, state } = editor;
  const changes = state.editable ? differences(job, String).length : 0;
  if (changes > 0)
    return {
      hint: '商品在采用后有改动',
      main: { label: '重新采用', take: showing(editor, () => adoptAgain(product, changes)) },
    };
  const goOn: Step = { label: '继续上架', take: showing(editor, () => continueListing(product)) };
  const progress = listingProgress(job);
  const step = progress.find(({ kind }) => kind !== 'success') ?? progress.at(-1);
  const { way, text = '' } = step ?? {};
  if (!way) return { hint: '方案已采用', main: goOn };
  const isDone = step?.kind === 'success';
  return {
    hint: isDone ? '上架任务已经生成' : (text.split('。')[0] ?? ''),
    main: { label: way.label, take: () => takeWay(editor, way) },
    second: isDone ? undefined : goOn,
  };
}

/** The seller sees there how the step ends, and how far the listing is. */
function showing({ open }: Editor, take: () => Promise<unknown>): () => Promise<unknown> {
  return async () => {
    if (!isTypingTaken()) return;
    open('check');
    await take();
  };
}

/** Reads the marketplace's rules first, when they are all that is missing. */
export async function checkPlan(product: OpenProduct): Promise<void> {
  const check = () => product.act('sop.preparation_plan_readiness_check', {}, { place: PLAN_PLACE });
  if (!(await check())) return;
  const { job, unsaved } = product.state();
  if (!job) return;
  const lacksRules = planFacts({ job, unsaved }).blocking.some(item => 'action' in wayOut(item, job));
  if (lacksRules && (await readRules(product))) await check();
}

/** When it goes on, images are made and the listing gets its publish tasks, as the seller has decided for the plan. */
export async function adopt(opened: Editor, goesOn: boolean): Promise<void> {
  const { product } = opened;
  await completePlan(settled(opened));
  const { facts } = settled(opened);
  const obstacle = obstacleTo({ facts });
  if (obstacle) return product.tell(PLAN_PLACE, { kind: 'warning', text: obstacle });
  // Why it can't be checked is on screen already.
  if (!facts.preview) return;
  const asksForCosts = goesOn && facts.policy.ai_image_generation;
  const view = await product.act(
    'sop.preparation_plan_adopt',
    {
      confirmed_rule_hits: facts.confirmedHits,
      execution_policy: facts.policy,
      ...(!goesOn && { defer_production: true }),
    },
    {
      place: PLAN_PLACE,
      work: `正在采用方案${asksForCosts ? '，做图费用请在弹出的窗口里确认' : ''}`,
      saves: ['rule_hits'],
    },
  );
  if (!view) await followFailure(product);
  const text = view?.image_auto_start && withoutImages(view.image_auto_start);
  if (text) product.tell(PLAN_PLACE, { kind: 'warning', text });
}

/** What the seller reads when the images of an adopted plan weren't begun. */
function withoutImages(start: ImageStart): string | undefined {
  if (start.state === 'cancelled') return `方案已采用，还没有开始做图。${BEGIN_IMAGES}`;
  if (!('error' in start)) return undefined;
  return `方案已采用，图片生产未启动：${userErrorText(start.error).replace(/。$/, '')}。处理后${BEGIN_IMAGES}`;
}

/** Does what needs no decision: the day, the questions to the store, and the check. */
async function completePlan({ product, job }: Editor): Promise<void> {
  const publish_date = publishDay(job.form);
  if (publish_date !== job.form.publish_date) product.editForm({ publish_date });
  const store = storeVerdict(job);
  // It is asked once. Then the seller can also go on without it.
  if (!store.isVerified && !store.problem && store.canAsk) await verifyStore(product);
  const { job: current, unsaved } = product.state();
  if (current && !planFacts({ job: current, unsaved }).preview) await checkPlan(product);
}

/** What follows on an adoption can fail, and the plan stays adopted. The listing's progress shows why it didn't go on. */
async function followFailure(product: OpenProduct): Promise<void> {
  await product.read();
  const { state, error } = product.state().job?.preparation.operation_plan ?? {};
  if (state === '已采用方案' && error) product.tell(PLAN_PLACE, null);
}

async function continueListing(product: OpenProduct): Promise<void> {
  const options = { place: PLAN_PLACE, work: '正在继续上架' };
  if (!(await product.act('sop.preparation_plan_continue', {}, options))) await followFailure(product);
}

/** Makes the draft as it is now the adopted plan. Nothing is made or listed yet. */
async function adoptAgain(product: OpenProduct, changes: number): Promise<void> {
  const agreed = await ask({
    title: '按现在的商品重新采用方案',
    content: `采用后的 ${changes} 处改动会进入新的一版方案。采用后再继续上架。`,
    okText: '重新采用',
    cancelText: '返回',
  });
  if (!agreed) return;
  const { adopted_rule_hits = [] } = product.state().job?.preparation.operation_plan ?? {};
  const confirmed_rule_hits = adopted_rule_hits.map(({ id }) => id);
  await product.act(
    'sop.preparation_plan_adopt',
    { confirmed_rule_hits, defer_production: true },
    { place: PLAN_PLACE, work: '正在重新采用方案' },
  );
}
