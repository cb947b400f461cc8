import type { Tone } from '../../kit/tones.tsx';
import type { Editor, EditorPart } from './editor.ts';
import { unsavedPart } from './unsaved-part.ts';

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
  const unsaved = unsavedPart({ job: editor.job, unsaved: editor.state.unsaved });
  if (unsaved) states[unsaved.part] = ['未保存', 'warning'];
  return Object.entries(states).map(([part, [text, kind]]) => ({ part: part as EditorPart, text, kind }));
}

type Shown = Pick<Editor, 'job' | 'facts'>;

function contentsState({ facts: { plan, isOtherStrategy, isTitleChanged } }: Shown): State {
  if (isOtherStrategy) return ['待重做', 'warning'];
  if (!plan) return ['未生成', 'neutral'];
  return isTitleChanged ? ['未保存', 'warning'] : ['已生成', 'success'];
}

function imagesState({ job, facts }: Shown): State {
  const { image_layers: layers } = job.preparation;
  if (layers?.output.state === 'accepted') return ['已验收', 'success'];
  return facts.plan?.images?.length ? ['已规划', 'success'] : ['未规划', 'neutral'];
}

function skuState({ facts: { plan, isAdopted, preview, blocking } }: Shown): State {
  if (!plan) return ['未生成', 'neutral'];
  if (isAdopted) return ['已采用', 'success'];
  if (blocking.some(({ section }) => section === 'sku')) return ['待处理', 'warning'];
  return preview ? ['通过', 'success'] : ['待检查', 'neutral'];
}

function policyState({ facts: { plan, isAdopted, isPolicyChanged } }: Shown): State {
  if (!plan) return ['未设置', 'neutral'];
  if (isAdopted) return ['已采用', 'success'];
  return isPolicyChanged ? ['未保存', 'warning'] : ['已保存', 'success'];
}

function checkState({ facts: { plan, isAdopted, preview, blocking, openHits } }: Shown): State {
  if (!plan) return ['未开始', 'neutral'];
  if (isAdopted) return ['已采用', 'success'];
  if (blocking.length > 0) return ['待处理', 'warning'];
  if (!preview) return ['待检查', 'warning'];
  return openHits.length > 0 ? ['待确认', 'warning'] : ['通过', 'success'];
}
