import type { Tone } from '../../kit/tones.tsx';
import { planCompletion } from '../completion.ts';
import type { Editor, EditorPart } from './editor.ts';
import { unsavedPlace } from './unsaved.ts';

interface PartState {
  part: EditorPart;
  text: string;
  kind: Tone;
}

type State = [text: string, kind: Tone];

/** How far each part of the plan editor is, in the order in which they are listed. */
export function partStates(editor: Pick<Editor, 'job' | 'facts' | 'state'>): PartState[] {
  const states: Record<EditorPart, State> = {
    contents: contentsState(editor),
    images: imagesState(editor),
    sku: skuState(editor),
    style: editor.facts.plan?.style_profiles?.length ? ['已绑定', 'success'] : ['未绑定', 'neutral'],
    publishing: policyState(editor),
    check: checkState(editor),
  };
  const unsaved = unsavedPlace({ job: editor.job, unsaved: editor.state.unsaved });
  if (unsaved) states[unsaved.part] = ['未保存', 'warning'];
  return Object.entries(states).map(([part, [text, kind]]) => ({ part: part as EditorPart, text, kind }));
}

type Shown = Pick<Editor, 'job' | 'facts'>;

function contentsState({ facts: { plan, isOtherStrategy } }: Shown): State {
  if (isOtherStrategy) return ['待重做', 'warning'];
  if (!plan) return ['未生成', 'neutral'];
  return ['已生成', 'success'];
}

function imagesState({ job, facts }: Shown): State {
  const { image_layers: layers } = job.preparation;
  if (layers?.output.state === 'accepted') return ['已验收', 'success'];
  return facts.plan?.images?.length ? ['已规划', 'success'] : ['未规划', 'neutral'];
}

function skuState({ facts: { plan, isAdopted, policy, preview, blocking } }: Shown): State {
  if (!plan) return ['未生成', 'neutral'];
  if (isAdopted) return ['已采用', 'success'];
  // The names can also be chosen in the listing builder.
  if (!policy.auto_task_generation)
    return plan.sku_plan?.dimensions.length ? ['已选择', 'success'] : ['可选', 'neutral'];
  if (blocking.some(({ section }) => section === 'sku')) return ['待处理', 'warning'];
  return preview ? ['通过', 'success'] : ['待检查', 'neutral'];
}

function policyState({ facts: { plan, isAdopted, record } }: Shown): State {
  if (!plan) return ['未设置', 'neutral'];
  if (isAdopted) return ['已采用', 'success'];
  return record.proposed?.execution_policy ? ['已保存', 'success'] : ['默认', 'neutral'];
}

function checkState({ job, facts }: Shown): State {
  const { plan, isAdopted, policy, preview, blocking, openHits } = facts;
  if (!plan) return ['未开始', 'neutral'];
  if (isAdopted) return ['已采用', 'success'];
  if (!policy.auto_task_generation)
    return planCompletion(job).canCreateTask ? ['通过', 'success'] : ['待处理', 'warning'];
  if (blocking.length > 0) return ['待处理', 'warning'];
  if (!preview) return ['待检查', 'warning'];
  return openHits.length > 0 ? ['待确认', 'warning'] : ['通过', 'success'];
}
