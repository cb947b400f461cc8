/*
 * Takes a draft from 'editing' through 'syncing' and 'created' to 'ready', saving it at each step.
 * A commit has two halves: the first gives the draft its code, product id and task number, and the
 * second marks it as created. Each half acts on a single state and hands back a draft in another
 * state unchanged, so an interrupted commit can be sent again. Authorizing comes last and adds the
 * publish tasks.
 */
import type { ApprovedDraft, Draft, DraftState } from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { productCode } from '../../contract/skus/codes.ts';
import { TASK_WAITING } from '../../contract/tasks.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { refuse, revisionConflict } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { addTasks } from '../tasks/task-records.ts';
import { findDraft, saveDraft } from './records.ts';

export const commitCommands = {
  'builder.commit': (request, sidecar) => finishCommit(makeProduct(request, sidecar), sidecar),
  'builder.sop_commit': commitApproved,
  'builder.sop_prepare_commit': commitApproved,
  'builder.authorize': authorizeDraft,
} satisfies Answers;

/** The first half of each commit: what it has done when it stops half-way. */
export const halfCommits = {
  'builder.commit': makeProduct,
  'builder.sop_commit': makeApprovedProduct,
  'builder.sop_prepare_commit': makeApprovedProduct,
} satisfies Answers;

function commitApproved(request: ApprovedDraft, sidecar: Sidecar): Draft {
  return finishCommit(makeApprovedProduct(request, sidecar), sidecar);
}

/** The approval counts only for the content that was shown to the user. */
function makeApprovedProduct(request: ApprovedDraft, sidecar: Sidecar): Draft {
  const { revision, form, assets } = findDraft(sidecar.records, requiredText(request, 'id'));
  if (request.revision !== revision) throw revisionConflict();
  const approved = { form: request.approved_form, assets: request.approved_assets };
  // The digests cover form and assets together, so one image fewer in the request is enough for a
  // refusal, even when the revision matches.
  if (canonicalDigest(approved) !== canonicalDigest({ form, assets }))
    throw refuse('资料在确认后有变化，请重新检查并确认', 'approval_outdated');
  return makeProduct(request, sidecar);
}

/** Makes the draft's product record, unless it has one already. A draft never gets a second one. */
function makeProduct(request: { id: string }, { records }: Sidecar): Draft {
  const draft = findDraft(records, requiredText(request, 'id'));
  // A retry after a stop in 'syncing' leaves here, before nextId is called, so the code, the
  // product id and the task number stay those of the first attempt.
  if (draft.state !== 'editing') return draft;
  return saveDraft(records, {
    ...draft,
    ...inState('syncing'),
    code: productCode(draft),
    steps: { product: { id: records.nextId('rec') } },
    task_record: { 任务编号: records.nextId('RW-'), status: '创建中' },
  });
}

function finishCommit(draft: Draft, { records }: Sidecar): Draft {
  if (draft.state !== 'syncing') return draft;
  return saveDraft(records, { ...draft, ...inState('created'), ...taskStatus(draft, '待加入列表') });
}

/** Allows the product to be published. This makes its publish tasks, one for each store. */
function authorizeDraft(request: { id: string }, sidecar: Sidecar): Draft {
  const draft = findDraft(sidecar.records, requiredText(request, 'id'));
  if (draft.state === 'ready') return draft;
  if (draft.state !== 'created')
    throw refuse('商品记录还没有创建完成，请先创建，再加入上架列表', 'not_created');
  // Adding the tasks comes before the new state: if it throws, the draft isn't saved as 'ready',
  // and the early return above doesn't swallow the next attempt.
  addTasks(draft, sidecar);
  return saveDraft(sidecar.records, { ...draft, ...inState('ready'), ...taskStatus(draft, TASK_WAITING) });
}

function inState(state: DraftState): Pick<Draft, 'state' | 'phase'> {
  return { state, phase: state };
}

function taskStatus({ task_record }: Draft, status: string): Pick<Draft, 'task_record'> {
  // Only the status changes, and 任务编号 stays. A draft without a task record gets undefined, not a
  // record that holds nothing but a status.
  return { task_record: task_record && { ...task_record, status } };
}
