/*
 * Answers the one command for rounds of links by passing each payload to the function that its
 * action names. workOnRound checks the action and refuses changes to a frozen round before the
 * function runs. Most changes are wrapped: withFacts first renews the product's facts, then
 * withState makes the change, lets waiting work go on and answers with the round read afresh.
 * Results from the host take a similar path through thenOn, but are answered with null. Links are
 * loaded, changed and saved one at a time, and a refusal is thrown so that the whole action is
 * given up.
 */
import type { Payload } from '../../contract/commands/index.ts';
import { requiredText } from '../../contract/payload.ts';
import type {
  ImageFlow,
  OfLink,
  OfRound,
  RoundAnswers,
  RoundContent,
  Trusted,
} from '../../contract/rounds/actions.ts';
import {
  type MultiLinkPlanState,
  ROUND_COMPONENTS,
  type RoundComponent,
} from '../../contract/rounds/state.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { readStore } from '../stores.ts';
import { forgetInterrupted } from '../tasks/batches.ts';
import { keepPreview, readPreview, workOnTexts } from './adopt-sku-texts.ts';
import { acceptImages, decideOnImage, replaceByHand, steerImages, workOnImage } from './change-images.ts';
import { roundsOf } from './copyable-rounds.ts';
import { takeProgress, takeResult } from './images-from-host.ts';
import { cloneRound, copyRound, createRound } from './new-round.ts';
import { renewCapture } from './prepared-product.ts';
import { cleanupOf } from './publishing/interrupted-links.ts';
import { cancelStart, pauseStart, reconcile, retryLink } from './publishing/retry-pause-cancel.ts';
import { listRounds } from './publishing/rounds-of-a-day.ts';
import { startLinks } from './publishing/start-now-or-later.ts';
import {
  clonePending,
  createPending,
  listPending,
  readPending,
  retryPending,
  reviewPending,
  startPending,
  updatePending,
} from './publishing/starts-by-programs.ts';
import { begin, findLink, findRound, linksOf, readRound, type StoredLink, saveLink } from './records.ts';
import { storeOf, storesOf } from './round-stores.ts';
import { stateOf } from './shown-round.ts';
import { takeSkuResult } from './sku-words.ts';
import { confirmSource, currentSource, readSource } from './source-listing.ts';
import { thumbnail } from './thumbnails.ts';
import { decideOnTitle, workOnTitle } from './title-versions.ts';
import { goOn, retry } from './work-at-once.ts';

export { prepareStarts } from './publishing/start-now-or-later.ts';
export { prepareRounds } from './work-at-once.ts';

/**
 * These operations steer the images of a link or of the whole round. With another operation,
 * v2_image works on a single link through workOnImage.
 */
const IMAGE_FLOW = ['generate', 'pause', 'resume', 'stop'];

export const roundsCommands = { 'tasks.multi_link': workOnRound } satisfies Answers;

/**
 * Three actions share this answer. It has to stand above ACTIONS, which reads it while the module
 * loads, whereas the wrappers are function declarations and can be used before their place in the
 * file.
 */
const acceptAll = withState((content: OfRound, sidecar) => changeLinks(content, sidecar, acceptImages));

const ACTIONS: RoundAnswers<Sidecar> = {
  v2_round_list: (content, { records }) => ({ rounds: roundsOf(content, records) }),
  v2_source: readSource,
  v2_source_reextract: currentSource,
  v2_source_confirm: confirmSource,
  // One store that is gone refuses the whole round before any of it is created.
  v2_create(content, sidecar) {
    // Its images are paid for: another program may name a store that isn't there.
    const gone = storesOf(content).find(id => !readStore(sidecar.records, id));
    if (gone !== undefined) {
      const { store_name } = storeOf(gone, sidecar.records);
      throw refuse(`“${store_name}”已不在店铺列表中，请在“目标店铺”里去掉它`, 'not_found');
    }
    return createRound(content, sidecar);
  },
  v2_clone_editable: copyRound,
  // Unlike the answers made by withState, this one doesn't call goOn, so looking at a round sets
  // no work going.
  v2_state: (content, { records }) => ({ state: stateOf(findRound(records, content), records) }),
  v2_generate: withState((content, sidecar) =>
    'link_id' in content
      ? changeLink(content, sidecar, link => retry(link, knownComponent(content.component), sidecar.records))
      : changeLinks(content, sidecar, link =>
          begin(link, (content.components ?? ROUND_COMPONENTS).map(knownComponent)),
        ),
  ),
  v2_title: withFacts(changesLink((link, content) => workOnTitle(link, content))),
  v2_image: withState((content, sidecar) => {
    if (!isFlow(content)) return changeLink(content, sidecar, link => workOnImage(link, content, sidecar));
    // The presence of link_id alone decides the reach: with it one link is steered, without it all
    // links of the round.
    const change = 'link_id' in content ? changeLink : changeLinks;
    change(content, sidecar, link => steerImages(link, content));
  }),
  v2_image_manual_replace: changesLink(replaceByHand),
  v2_manual_changes: changesLink((link, content, sidecar) => {
    if (content.component === 'images') return decideOnImage(link, content);
    if (content.component === 'title') return decideOnTitle(link, content, sidecar);
    // Texts of the SKUs have no branch here; they are changed through v2_sku_shared and v2_sku.
    throw refuse('不支持的修改内容', 'invalid_payload');
  }),
  v2_sku_shared: workOnTexts,
  v2_thumbnail: thumbnail,
  v2_link_disable: changesLink(link => ({ ...link, active: false })),
  v2_link_restore: changesLink(link => ({ ...link, active: true })),

  v2_task_list: (content, { records }) => ({
    rows: listRounds(content, records),
    cleanup_summary: cleanupOf(records),
  }),
  v2_cleanup_ack(_, { records }) {
    forgetInterrupted(records);
    return null;
  },
  v2_task_start: startLinks,
  v2_task_retry: retryLink,
  // Pausing and resuming are the same call, told apart by the flag.
  v2_task_pause: (content, sidecar) => pauseStart(content, true, sidecar),
  v2_task_resume: (content, sidecar) => pauseStart(content, false, sidecar),
  v2_task_cancel: cancelStart,
  v2_task_reconcile: reconcile,
  v2_pending_create: createPending,
  v2_pending_list: listPending,
  v2_pending_state: readPending,
  v2_pending_clone: clonePending,
  v2_pending_update: updatePending,
  v2_pending_start: startPending,
  v2_pending_retry: retryPending,
  v2_pending_review: reviewPending,

  v2_binding_identity: (content, { records }) => {
    // A round whose source has no prepared product answers content_only: true with an empty
    // source_job_id. Otherwise the job id comes from the prepared product.
    const { prepared } = findRound(records, content).source;
    return { content_only: !prepared, source_job_id: prepared?.job_id ?? '' };
  },
  v2_bind: withFacts(withState(() => {})),
  v2_clone_frozen: cloneRound,
  v2_review: acceptAll,
  v2_confirm_images: acceptAll,
  v2_next_gate: acceptAll,
  v2_sku: withFacts((content, sidecar) => ({
    ...withState(workOnWords)(content, sidecar),
    preview: readPreview(content, sidecar.records),
  })),
  v2_provider_progress: takeProgress,
  v2_image_result: thenOn(takeResult),
  v2_provider_result: thenOn(takeSkuResult),
};

/** They are refused once the round was started, except for the operations that only read. */
const CHANGES: Partial<Record<string, readonly unknown[]>> = {
  v2_generate: [],
  v2_title: [],
  v2_image: [],
  v2_image_manual_replace: [],
  v2_manual_changes: [],
  v2_sku_shared: [undefined, 'get'],
  v2_sku: ['get', 'query'],
  v2_link_disable: [],
  v2_link_restore: [],
  v2_bind: [],
  v2_review: [],
  v2_confirm_images: [],
  v2_next_gate: [],
} satisfies Partial<Record<keyof typeof ACTIONS, unknown[]>>;

/** Not asynchronous: what is refused half-way must throw, so that nothing of it is stored. */
function workOnRound(payload: Payload, sidecar: Sidecar): unknown {
  const action = requiredText(payload, 'action');
  // Only own keys count. With a plain lookup, an action such as "toString" would find a function
  // inherited from Object.
  if (!Object.hasOwn(ACTIONS, action)) throw refuse('不支持的多链接操作', 'invalid_payload');
  const reads = CHANGES[action];
  // An action missing from CHANGES is never held back here. For a listed one, the operations in
  // its list are let through: v2_sku with "get" only reads, v2_sku with "generate" is a change,
  // and v2_title with its empty list is a change whatever the operation. The undefined in the list
  // of v2_sku_shared stands for a payload without an operation.
  const isChange = reads !== undefined && !reads.includes(payload.operation);
  // A round that isn't found isn't refused at this point; the answer itself has to deal with it.
  if (isChange && readRound(sidecar.records, String(payload.plan_id))?.frozen)
    throw refuse('这些链接已经启动，内容不能再改。要修改，请点“复制后修改”', 'frozen');
  // Each answer expects its own content, so the union of them can't be called with a plain
  // payload. Beyond the action and the frozen round, nothing of the payload has been checked yet.
  const answer = ACTIONS[action as keyof typeof ACTIONS] as (payload: Payload, sidecar: Sidecar) => unknown;
  return answer(payload, sidecar);
}

/** Answers with the round as it is after the change, and with what follows from it. */
function withState<Content extends OfRound>(change: (content: Content, sidecar: Sidecar) => unknown) {
  return (content: Content, sidecar: Sidecar): { state: MultiLinkPlanState } => {
    // What the change returns is dropped. It counts only through what it has stored.
    change(content, sidecar);
    // This has to come between the change and the reading of the state: it needs the stored
    // change, and the answer should already show what it has set going.
    goOn(sidecar);
    return { state: stateOf(findRound(sidecar.records, content), sidecar.records) };
  };
}

/** The same for a change of one link. */
function changesLink<Content extends OfLink>(
  change: (link: StoredLink, content: Content, sidecar: Sidecar) => StoredLink,
) {
  // The change gets the stored link and returns the new one; changeLink does the loading and
  // saving.
  return withState((content: Content, sidecar) =>
    changeLink(content, sidecar, link => change(link, content, sidecar)),
  );
}

/** Local programs have words made, or look what the host has made of their own. */
function workOnWords(content: RoundContent<'v2_sku'>, sidecar: Sidecar): unknown {
  switch (content.operation) {
    case 'generate':
      // The component is fixed here, so it needs no check by knownComponent as in v2_generate.
      return changeLink(content, sidecar, link => retry(link, 'sku', sidecar.records));
    case 'preview':
      return keepPreview(content, sidecar.records);
    case 'get':
    case 'query':
      // Nothing is changed. The link is only looked up, and the caller gets its answer from the
      // state and the preview that v2_sku puts together.
      return findLink(sidecar.records, content);
    default:
      throw refuse('不支持的规格文案操作', 'invalid_payload');
  }
}

/** The host can lend the product's present facts with it. */
function withFacts<Content extends OfRound & Partial<Trusted>, Answer>(
  answer: (content: Content, sidecar: Sidecar) => Answer,
) {
  return (content: Content, sidecar: Sidecar): Answer => {
    // The facts are renewed first, so that the answer already works with them.
    renewCapture(content, sidecar);
    return answer(content, sidecar);
  };
}

/** With each answer of the host, there is room for the next request. */
function thenOn<Content>(take: (content: Content, sidecar: Sidecar) => void) {
  // Progress isn't wrapped in this, since it only notes when the host was last heard and finishes
  // no request.
  return (content: Content, sidecar: Sidecar): null => {
    take(content, sidecar);
    goOn(sidecar);
    return null;
  };
}

function changeLink(content: OfRound, { records }: Sidecar, change: (link: StoredLink) => StoredLink): void {
  // The link is saved only when the change has returned, so a refusal inside it leaves the stored
  // link as it was.
  saveLink(records, change(findLink(records, content)));
}

function changeLinks(content: OfRound, { records }: Sidecar, change: (link: StoredLink) => StoredLink): void {
  // Links before a refused one have been saved by then. The error has to reach the caller of
  // workOnRound, so that they aren't kept either.
  for (const link of linksOf(records, findRound(records, content))) saveLink(records, change(link));
}

function knownComponent(component: RoundComponent): RoundComponent {
  // The type is only a promise about a payload from outside, so the name is checked while running.
  // In v2_generate for a whole round, the list is checked before begin gets the link.
  if (!ROUND_COMPONENTS.includes(component)) throw refuse('不支持的生成内容', 'invalid_payload');
  return component;
}

function isFlow(content: object): content is ImageFlow {
  // A missing operation becomes the text "undefined", which isn't in the list, so the content is
  // treated as work on one image.
  return IMAGE_FLOW.includes(String(Object(content).operation));
}
