/*
 * Works out what the seller should do next with a plan: a hint, a main step and sometimes a second
 * one. `nextSteps` tests the conditions in a fixed order and returns at the first that applies, so
 * each test can rely on the earlier ones being settled. A plan that passes them all ends in
 * `adoptionSteps`, and one that is already adopted goes to `stepsAfterAdoption` instead. Working
 * out the steps changes nothing; the effects lie in `take`, which runs when the step is taken.
 */
import { writeStored } from '../../kit/storage.ts';
import { SELECTED_DRAFT, selectTasks } from '../../kit/task-handoff.ts';
import { unsavedTexts } from '../plan-sections.ts';
import { handOver, planStep, SAVE_TEXTS } from '../plan-steps.ts';
import { checkPlan, generate, readRules, savePolicy } from './actions.ts';
import { adopt, adoptAgain, continueListing } from './adoption.ts';
import { differences } from './differences.ts';
import type { Editor } from './editor.ts';
import { listingSteps, missingImages } from './listing-progress.ts';
import { isOrderedElsewhere } from './plan-facts.ts';
import { storeVerdict, verifyStore } from './store-verdict.ts';
import { unsavedPart } from './unsaved-part.ts';
import { type WayOut, wayOut } from './ways-out.ts';

/** Something that the seller can do next. */
export interface Step {
  label: string;
  take(): unknown;
}

interface Steps {
  /** What follows, for the seller. */
  hint: string;
  /** It brings the product nearer to the stores. */
  main: Step;
  second?: Step;
}

export const CHECK = '检查方案';
/** The ids of the fields that steps lead to. */
export const DATE_FIELD = 'plan-editor-date';
export const TITLE_FIELD = 'plan-editor-title';
export const HITS_FIELD = 'plan-editor-hits';

/**
 * A way leads to a part of the editor, to an action or to another page, told apart by the key it
 * has. For a page, the selection is written before `navigate`, so that it is in place when the
 * page opens.
 */
export function takeWay(editor: Editor, way: WayOut): unknown {
  const { product, job, open, navigate } = editor;
  if ('part' in way) return open(way.part, way.field);
  if ('action' in way) return way.action === 'read_rules' ? readRules(product) : verifyStore(product);
  // A product without a draft writes null, so that the id of a draft selected earlier doesn't stay
  // behind.
  if (way.page === 'builder') writeStored(SELECTED_DRAFT, job.builder_id ?? null);
  if (way.page === 'tasks') selectTasks(job.form, job.record_id);
  return navigate(way.page);
}

export function nextSteps(editor: Editor): Steps {
  const { product, job, state, facts, part } = editor;
  const { plan, isAdopted, isPolicyChanged, preview, blocking, openHits, isTitleChanged } = facts;
  const check: Step = { label: CHECK, take: () => checkPlan(product) };
  if (!plan)
    return {
      hint: facts.isOtherStrategy ? '按现在的对标方式重新生成' : '生成后在这里核对并采用',
      main: { label: '生成方案', take: () => generate(product, state.unsaved.instruction ?? '', facts) },
    };
  if (isAdopted) return stepsAfterAdoption(editor);
  // On the publishing part, saving the settings goes before the blocking items. On the other parts
  // a changed policy waits until those are settled, further down.
  if (part === 'publishing' && isPolicyChanged)
    return {
      hint: '保存后再检查方案',
      main: { label: '保存设置', take: () => savePolicy(product, facts) },
    };
  // One item at a time. When it is settled, the steps are worked out again and the next item takes
  // its place.
  const [item] = blocking;
  if (item) {
    // When the way leads to the open part and names no field, taking it would change nothing on
    // screen. The hint then says what to do, and the main step checks the plan again. A way with a
    // field is still offered, as it leads to a place within the part.
    const way = wayOut(item, job);
    // The seller is there already.
    const isHere = 'part' in way && way.part === part && !way.field;
    if (isHere) return { hint: item.user_action, main: check };
    return { hint: item.reason, main: { label: way.label, take: () => takeWay(editor, way) } };
  }
  if (isPolicyChanged)
    return {
      hint: '还没有决定图片从哪里来、怎么发布',
      main: { label: '设置发布', take: () => editor.open('publishing') },
    };
  // The adopted plan keeps its day.
  if (!job.form.publish_date)
    return {
      hint: '还没有选择发布日期',
      main: { label: '选择日期', take: () => editor.open('check', DATE_FIELD) },
    };
  const store = storeVerdict(job);
  // It is asked once. Then the seller can also go on without it.
  if (!store.isVerified && !store.problem && store.canAsk)
    return {
      hint: '店铺核实后才能上架',
      main: {
        label: '核实店铺',
        take() {
          editor.open('check');
          return verifyStore(product);
        },
      },
    };
  const texts = unsavedTexts(state.unsaved);
  if (texts)
    return {
      hint: texts,
      main: { label: SAVE_TEXTS.label, take: () => SAVE_TEXTS.take(product, editor.navigate) },
    };
  const unsaved = unsavedPart({ job, unsaved: state.unsaved });
  if (unsaved)
    return {
      hint: '有选好的内容还没有保存',
      main: { label: '去保存', take: () => editor.open(unsaved.part, unsaved.field) },
    };
  // Without a preview, the forbidden words, the title and the adoption below aren't reached.
  if (!preview) return { hint: '检查后就能采用', main: check };
  if (openHits.length > 0)
    return {
      hint: `有 ${openHits.length} 处违禁词要确认`,
      main: { label: '确认违禁词', take: () => editor.open('check', HITS_FIELD) },
    };
  if (isTitleChanged)
    return {
      hint: '改过的最终标题还没有保存',
      main: { label: '去存标题', take: () => editor.open('contents', TITLE_FIELD) },
    };
  return adoptionSteps(editor);
}

/**
 * Who provides the images decides the steps: ordered elsewhere, made by AI, or already there.
 * Missing images are looked at only after the first two, where their absence doesn't hold the
 * seller up.
 */
function adoptionSteps({ product, job, facts: { policy }, open, navigate }: Editor): Steps {
  const start = (goes_on: boolean) => {
    // There the seller sees how far the listing is.
    open('check');
    return adopt(product, { goes_on });
  };
  const adoptOnly: Step = { label: '只采用方案', take: () => start(false) };
  const goOn = () => start(true);
  if (isOrderedElsewhere(policy))
    return {
      hint: '采用后到上架页准备内容、安排制图',
      main: {
        label: '采用方案',
        // The handover needs the view that `adopt` answers with. Without one, the seller stays on
        // the part that `start` has opened.
        async take() {
          const view = await goOn();
          if (view) await handOver(view, product, navigate);
        },
      },
    };
  if (policy.ai_image_generation)
    return { hint: '采用后开始制作图片', main: { label: '采用并制图', take: goOn }, second: adoptOnly };
  const missing = missingImages(job.preparation.issues);
  if (missing) return { hint: `还缺${missing}，可以先采用再添加`, main: adoptOnly };
  return {
    hint: '采用后生成上架任务，不会马上发布',
    main: { label: '采用并建任务', take: goOn },
    second: adoptOnly,
  };
}

function stepsAfterAdoption(editor: Editor): Steps {
  const { product, job, state, facts } = editor;
  const { adopted_version: version } = facts.record;
  // Differences count as none while the product can't be edited, so a new adoption isn't offered
  // then.
  const changes = state.editable ? differences(job, String).length : 0;
  if (changes > 0)
    return {
      hint: '商品在采用后有改动',
      main: {
        label: '重新采用',
        take() {
          editor.open('check');
          return adoptAgain(product, changes);
        },
      },
    };
  // A version that holds just the product plan has no listing to continue yet, so the step comes
  // from `planStep`, as it does without a version.
  if (!version || version.product_plan_only) {
    const { label, take } = planStep(job, state.unsaved);
    return {
      hint: '方案已采用，接着选择店铺并上架',
      main: { label, take: () => take(product, editor.navigate) },
    };
  }
  const goOn: Step = { label: '继续上架', take: () => continueListing(product) };
  const steps = listingSteps(job);
  // Takes the first step that hasn't succeeded, or the last one when all have: of success,
  // pending, success it is the second. An empty list gives undefined, hence no `way`, and the
  // seller can simply go on.
  const step = steps.find(({ kind }) => kind !== 'success') ?? steps.at(-1);
  const { way, text = '' } = step ?? {};
  if (!way) return { hint: '方案已采用', main: goOn };
  const isDone = step?.kind === 'success';
  // The hint is the first sentence of the step's text: "甲。乙。" becomes "甲".
  return {
    hint: isDone ? '上架任务已经生成' : (text.split('。')[0] ?? ''),
    main: { label: way.label, take: () => takeWay(editor, way) },
    second: isDone ? undefined : goOn,
  };
}
