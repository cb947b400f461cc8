import { targetStores } from '../../../contract/drafts.ts';
import { writeStored } from '../../kit/storage.ts';
import { SELECTED_DRAFT } from '../../kit/task-handoff.ts';
import { planStep } from '../plan-steps.ts';
import {
  adopt,
  checkPlan,
  continueListing,
  generate,
  readRules,
  savePolicy,
  verifyStore,
} from './actions.ts';
import type { Editor } from './editor.ts';
import { isImageField, listingSteps } from './listing-progress.ts';
import { isOrderedElsewhere } from './plan-facts.ts';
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
export const TITLE_FIELD = 'plan-editor-title';
export const HITS_FIELD = 'plan-editor-hits';

export function takeWay(editor: Editor, way: WayOut): unknown {
  const { product, job, open, navigate } = editor;
  if ('part' in way) return open(way.part, way.field);
  if ('action' in way) return way.action === 'read_rules' ? readRules(product) : verifyStore(product);
  if (way.page === 'builder') writeStored(SELECTED_DRAFT, job.builder_id ?? null);
  return navigate(way.page);
}

export function nextSteps(editor: Editor): Steps {
  const { product, state, facts, part } = editor;
  const { plan, isAdopted, isPolicyChanged, preview, blocking, openHits, isTitleChanged } = facts;
  const save: Step = { label: '保存设置', take: () => savePolicy(product, facts) };
  if (!plan)
    return {
      hint: facts.isOtherStrategy ? '这个方案是按另一种对标方式做的，请按现在的选择重新生成' : '还没有方案',
      main: { label: '生成方案', take: () => generate(product, state.unsaved.instruction ?? '', facts) },
    };
  if (isAdopted) return stepsAfterAdoption(editor);
  if (part === 'publishing' && isPolicyChanged) return { hint: '保存后再检查方案', main: save };
  const [item] = blocking;
  if (item) {
    const way = wayOut(item, editor.job);
    return { hint: item.reason, main: { label: way.label, take: () => takeWay(editor, way) } };
  }
  if (isPolicyChanged)
    return {
      hint: '还没有决定图片从哪里来、怎么发布',
      main: { label: '设置发布', take: () => editor.open('publishing') },
    };
  if (!preview)
    return { hint: '资料齐了，检查后就能采用', main: { label: CHECK, take: () => checkPlan(product) } };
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

function adoptionSteps({ product, job, facts: { policy } }: Editor): Steps {
  const adoptOnly: Step = { label: '只采用方案', take: () => adopt(product, { goes_on: false }) };
  const goOn = () => adopt(product, { goes_on: true });
  if (isOrderedElsewhere(policy))
    return { hint: '采用后为制图方建好图片订单', main: { label: '采用方案', take: goOn } };
  if (policy.ai_image_generation)
    return {
      hint: '采用后开始制作图片',
      main: { label: '采用并制图', take: goOn },
      second: adoptOnly,
    };
  const { issues = [] } = job.preparation;
  if (issues.some(({ field }) => isImageField(field)))
    return { hint: '图片还没有齐。采用后先添加图片，再继续上架', main: adoptOnly };
  const count = targetStores(job.form).length;
  return {
    hint: `采用后为 ${count} 家店铺生成上架任务，不会马上发布`,
    main: { label: '采用并建任务', take: goOn },
    second: adoptOnly,
  };
}

function stepsAfterAdoption(editor: Editor): Steps {
  const { product, job } = editor;
  const { adopted_version: version } = job.preparation.operation_plan ?? {};
  const goOn: Step = { label: '继续上架', take: () => continueListing(product) };
  if (!version || version.product_plan_only) {
    const { label, take } = planStep(job);
    return {
      hint: '方案已采用，店铺在商品填写页选择',
      main: { label, take: () => take(product, editor.navigate) },
      second: goOn,
    };
  }
  const steps = listingSteps(job);
  const open = steps.find(({ kind }) => kind !== 'success');
  const last = steps.at(-1);
  const step = open ?? last;
  const way = step?.way && { label: step.way.label, take: () => takeWay(editor, step.way as WayOut) };
  if (!open) return { hint: '上架任务已经生成', main: way ?? goOn };
  if (way && open.kind !== 'neutral') return { hint: open.text, main: way, second: goOn };
  return { hint: '方案已采用，可以继续上架', main: goOn };
}
