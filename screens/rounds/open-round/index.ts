import type { RoundAction, RoundAnswer, RoundContent } from '../../../contract/rounds/actions.ts';
import type { MultiLinkPlanState, SkuEntry } from '../../../contract/rounds/state.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { type Followed, followedState } from '../../kit/followed-state.ts';
import { keepEqual } from '../../kit/keep-equal.ts';
import { oneAtATime } from '../../kit/one-at-a-time.ts';
import { startPolling } from '../../kit/polling.ts';
import { NO_LIMIT, READ_LIMIT, STEP_LIMIT, type TimeLimit } from '../../kit/time-limit.ts';
import { copyRound } from '../copy-round.ts';
import { sendAction } from '../send-action.ts';
import { createLinkTexts, type LinkTexts } from './link-texts.ts';

export interface OpenRoundState {
  /** Null until it is read. Parts without news stay the same objects. */
  round: MultiLinkPlanState | null;
  /** Why the last read has failed. What was read before stays. */
  readFailure: string;
  /** What runs for the seller, or was clicked last. What is clicked meanwhile has its turn after it. */
  running: RoundAction | null;
  /** Why the last action has failed. It stays until the next one. */
  failure: string;
}

/** Names an image of a link: a version of a main image, or another one that a frozen round publishes. */
export type LinkImage = { slot_id: string; version_id: string } | { source_path: string };

/** What an action needs beside the round itself. */
type ActionContent<A extends RoundAction> =
  RoundContent<A> extends infer C ? (C extends unknown ? Omit<C, 'plan_id'> : never) : never;

/**
 * A round while the seller looks at it. It is read again and again, and changed by one action after the other. Nothing here
 * throws, unless it says so: the state tells what has failed.
 */
export interface OpenRound extends Followed<OpenRoundState> {
  readonly planId: string;
  /** Follows the round as long as its page is open. Returns the function that ends this. */
  open(): () => void;
  read(): Promise<void>;
  /** Answers undefined when it has failed. Content that depends on the round is asked for when its turn comes. */
  act<A extends RoundAction>(
    action: A,
    content: ActionContent<A> | (() => ActionContent<A>),
  ): Promise<RoundAnswer<A> | undefined>;
  /** Keeps a typed title beside the present one, until the seller adopts it. Throws with the reason when it is refused. */
  stageTitle(linkId: string, title: string): Promise<void>;
  /** The SKU texts of a link. */
  texts(linkId: string): LinkTexts;
  /** An image as a data URL. Each is read once. */
  thumbnail(linkId: string, image: LinkImage): Promise<string>;
  /** Makes another round with the same content, which can be changed. Answers undefined when it has failed. */
  copy(): Promise<OpenRound | undefined>;
}

const READ_AGAIN_MS = 2000;
/** A frozen round only changes when its planned start doesn't begin. */
const READ_FROZEN_AGAIN_MS = 30_000;
/** When an answer is lost, the seller sees by then what has become of the click, and goes on. */
const LONGEST_TURN_MS = 5000;
/** An image that is drawn once more costs money once more, so the seller looks first. */
const ACTION_LIMIT = {
  unanswered: '结果未知：这一步可能已经完成。请先看链接有没有变化，没有再试一次。',
};

/** Tells the images of a link apart. */
export function imageKey(image: LinkImage): string {
  return 'source_path' in image ? image.source_path : `${image.slot_id} ${image.version_id}`;
}

export function createOpenRound(planId: string, known: MultiLinkPlanState | null = null): OpenRound {
  const { state, subscribe, change } = followedState<OpenRoundState>({
    round: known,
    readFailure: '',
    running: null,
    failure: '',
  });
  const texts = new Map<string, LinkTexts>();
  const thumbnails = new Map<string, Promise<string>>();
  /** Actions are sent one after the other: a click that leaves a field comes after what was typed there. */
  const inTurn = oneAtATime(LONGEST_TURN_MS);
  let openActions = 0;

  function send<A extends RoundAction>(
    action: A,
    content: ActionContent<A>,
    limit: TimeLimit,
  ): Promise<RoundAnswer<A>> {
    return sendAction(action, { plan_id: planId, ...content } as RoundContent<A>, limit);
  }

  /** An answer that is older than what is on screen changes nothing. */
  function accept(answer: unknown): void {
    const { state: round } = Object(answer) as { state?: MultiLinkPlanState };
    const { round: shown } = state();
    if (!round || (shown && round.revision < shown.revision)) return;
    change({ round: keepEqual(shown, round), readFailure: '' });
  }

  async function read(): Promise<void> {
    try {
      accept(await send('v2_state', {}, READ_LIMIT));
    } catch (failure) {
      change({ readFailure: userErrorText(failure) });
    }
  }

  async function changeRound<A extends RoundAction>(
    action: A,
    content: ActionContent<A>,
    limit: TimeLimit,
  ): Promise<RoundAnswer<A>> {
    const answer = await send(action, content, limit);
    accept(answer);
    return answer;
  }

  const round: OpenRound = {
    planId,
    state,
    subscribe,
    open: () =>
      startPolling({
        everyMs: () => (state().round?.frozen ? READ_FROZEN_AGAIN_MS : READ_AGAIN_MS),
        read,
      }),
    read,

    async act(action, content) {
      const choosesFile = action === 'v2_image_manual_replace';
      openActions += 1;
      change({ running: action, failure: '' });
      try {
        const limit = choosesFile ? NO_LIMIT : ACTION_LIMIT;
        const task = () => changeRound(action, typeof content === 'function' ? content() : content, limit);
        // Nothing else waits while the seller looks for a file.
        return await (choosesFile ? task() : inTurn(task));
      } catch (failure) {
        change({ failure: userErrorText(failure) });
        // It may have been done all the same.
        void read();
        return undefined;
      } finally {
        openActions -= 1;
        if (openActions === 0) change({ running: null });
      }
    },

    async stageTitle(link_id, title) {
      await inTurn(() =>
        changeRound(
          'v2_manual_changes',
          { link_id, component: 'title', operation: 'stage', title },
          STEP_LIMIT,
        ),
      );
    },

    texts(link_id) {
      const known = texts.get(link_id);
      if (known) return known;
      const created = createLinkTexts({
        send: (content, limit) => changeRound('v2_sku_shared', { link_id, ...content }, limit),
        decide: content => round.act('v2_sku_shared', { link_id, ...content }),
        shown: () => state().round?.sku.links[link_id] as SkuEntry,
      });
      texts.set(link_id, created);
      return created;
    },

    thumbnail(link_id, image) {
      const key = `${link_id} ${imageKey(image)}`;
      const known = thumbnails.get(key);
      if (known) return known;
      const read = send('v2_thumbnail', { link_id, ...image }, READ_LIMIT).then(({ data_url }) => data_url);
      thumbnails.set(key, read);
      read.catch(() => thumbnails.delete(key));
      return read;
    },

    async copy() {
      change({ failure: '' });
      try {
        const { plan_id, state: copy } = await copyRound(planId);
        return createOpenRound(plan_id, copy);
      } catch (failure) {
        change({ failure: userErrorText(failure) });
        return undefined;
      }
    },
  };
  return round;
}
