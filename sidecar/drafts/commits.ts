import { type ApprovedDraft, type Draft, type DraftState, productCode } from '../../contract/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { TASK_WAITING } from '../../contract/tasks.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { Refusal, revisionConflict } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { addTasks } from '../tasks/rows.ts';
import { findDraft, keepDraft } from './records.ts';

export const commitCommands = {
  'builder.commit': (request, sidecar) => finishCommit(makeProduct(request, sidecar), sidecar),
  'builder.sop_commit': commitApproved,
  'builder.sop_prepare_commit': commitApproved,
  'builder.authorize': authorizeDraft,
} satisfies Answers;

/** What a commit has done when it stops half-way. */
export const halfCommits = {
  'builder.commit': makeProduct,
  'builder.sop_commit': makeApprovedProduct,
  'builder.sop_prepare_commit': makeApprovedProduct,
} satisfies Answers;

function commitApproved(request: ApprovedDraft, sidecar: Sidecar): Draft {
  return finishCommit(makeApprovedProduct(request, sidecar), sidecar);
}

/** An approval holds for exactly what was shown to the user. */
function makeApprovedProduct(request: ApprovedDraft, sidecar: Sidecar): Draft {
  const { revision, form, assets } = findDraft(sidecar.records, requiredText(request, 'id'));
  if (request.revision !== revision) throw revisionConflict();
  const approved = { form: request.approved_form, assets: request.approved_assets };
  if (canonicalDigest(approved) !== canonicalDigest({ form, assets }))
    throw new Refusal('资料在确认后有变化，请重新检查并确认', 'approval_outdated');
  return makeProduct(request, sidecar);
}

/** Makes the one product record that a draft ever has. A draft that has it is answered as it is. */
function makeProduct(request: { id: string }, { records }: Sidecar): Draft {
  const draft = findDraft(records, requiredText(request, 'id'));
  if (draft.state !== 'editing') return draft;
  return keepDraft(records, {
    ...draft,
    ...inState('syncing'),
    code: productCode(draft),
    steps: { product: { id: records.nextId('rec') } },
    task_record: { 任务编号: records.nextId('RW-'), status: '创建中' },
  });
}

function finishCommit(draft: Draft, { records }: Sidecar): Draft {
  if (draft.state !== 'syncing') return draft;
  return keepDraft(records, { ...draft, ...inState('created'), ...taskStatus(draft, '待授权') });
}

/** Lets the stores have the product: from here on it has its publish tasks. */
function authorizeDraft(request: { id: string }, sidecar: Sidecar): Draft {
  const draft = findDraft(sidecar.records, requiredText(request, 'id'));
  if (draft.state === 'ready') return draft;
  if (draft.state !== 'created')
    throw new Refusal('商品记录尚未创建完成，请先创建，再授权上架', 'not_created');
  addTasks(draft, sidecar);
  return keepDraft(sidecar.records, { ...draft, ...inState('ready'), ...taskStatus(draft, TASK_WAITING) });
}

function inState(state: DraftState): Pick<Draft, 'state' | 'phase'> {
  return { state, phase: state };
}

function taskStatus({ task_record }: Draft, status: string): Pick<Draft, 'task_record'> {
  return { task_record: task_record && { ...task_record, status } };
}
