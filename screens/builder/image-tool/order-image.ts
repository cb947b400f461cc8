import {
  ALREADY_PAID,
  type ImageScene,
  KEY_REFUSED,
  MAYBE_CHARGED,
  NOT_GIVEN_OUT,
  type PatternKind,
  QUOTA_USED_UP,
  SERVICE_BUSY,
  SINGLE_IMAGE_LIMIT_MS,
  type SingleImageCategory,
  type SingleImageOrder,
  usualCategory,
  type VideoText,
} from '../../../contract/images/single-image.ts';
import type { Draft } from '../../../contract/listings/drafts.ts';
import { REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import type { Ask, Question } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { type Followed, followedState } from '../../kit/followed-state.ts';
import { same } from '../../kit/merge-changes.ts';
import { parseStored, readStored, writeStored } from '../../kit/storage.ts';
import { STEP_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import type { RunAction } from '../draft-editor/index.ts';

/** What the seller wants a new image to show, and where it will stand. */
export interface ImageWish {
  scene: ImageScene;
  /** Only used with the scene `sku_pattern`. */
  option: PatternKind;
  category: SingleImageCategory;
}

/** The new image of one listing: the next one, the one that is being made, or the last one. */
export interface NewImage {
  wish: ImageWish;
  /** Since when it is being made, in milliseconds since the epoch. */
  since?: number;
  /** The channel that pays for it. */
  channel?: string;
  ended?: Ended;
}

/** How the last order has ended. */
export type Ended = Outcome & {
  /** What was ordered, and from which channel. Meanwhile the seller may have chosen something else. */
  wish: ImageWish;
  channel?: string;
};

type Outcome = (
  | {
      kind: 'made';
      /** The id of the new image. */
      asset: string;
    }
  | { kind: 'video'; text: VideoText }
  | NotMade
) & {
  /** The stored listing has at least this revision. */
  revision?: number;
};

export interface NotMade {
  /**
   * "key", "quota" and "busy": the channel makes no image now, and nothing was charged. "doubt": it may have been charged, and
   * nobody knows more. "paid", "missing" and "late": the same order again fetches it, and costs nothing. With "missing", the
   * service doesn't give it out now, so the seller may want another one. "outdated": nothing was ordered, because the listing
   * has changed elsewhere.
   */
  kind: 'key' | 'quota' | 'busy' | 'doubt' | 'paid' | 'missing' | 'late' | 'outdated' | 'failed';
  reason: string;
}

/** An order that the page has no image for yet. This computer keeps it, because the page may be loaded again meanwhile. */
type SentOrder = Required<Pick<NewImage, 'wish' | 'since'>> &
  Pick<NewImage, 'channel'> &
  Pick<SingleImageOrder, 'revision'>;

const UNANSWERED = 'builder.image:';

/** The images that are made for listings. They go on when the seller looks at another page, and nothing here throws. */
export interface ListingImages extends Followed<Readonly<Record<string, NewImage>>> {
  choose(draft: string, wish: Partial<ImageWish>): void;
  /**
   * Saves the open listing, which the seller sees as `shown`, and orders its image. Resolves as soon as the order is on its
   * way. A paid one is fetched, unless it shall be made `anew`. When an image may be charged twice, the seller is asked first.
   */
  make(shown: Draft, act: RunAction, channel?: string, anew?: boolean): Promise<void>;
  /**
   * Goes on with an image that was ordered before the page was loaded again. `follow` shows what has changed in the stored
   * listing.
   */
  resume(draft: string, follow: () => Promise<void>): Promise<void>;
  /** Shows no longer how the last order has ended. */
  dismiss(draft: string): void;
  /** Whether an image for the listing is being made, or is paid and not there yet. */
  isAwaited(draft: string): boolean;
}

export const NOTHING_YET: NewImage = {
  wish: { scene: 'white_bg_product', option: 'pattern', category: 'main' },
};

const LIMIT = { limitMs: SINGLE_IMAGE_LIMIT_MS, unanswered: '图片可能还在制作。继续等待不会重复扣费。' };
const SCRIPT_LIMIT = { ...STEP_LIMIT, unanswered: '软件没有回应，请再试一次。' };

/** In these cases, the same order again brings the image. */
const STILL_TO_COME: (string | undefined)[] = ['paid', 'missing', 'late'];

const FAILURES: [phrase: string, kind: NotMade['kind']][] = [
  [NOT_GIVEN_OUT, 'missing'],
  [ALREADY_PAID, 'paid'],
  [MAYBE_CHARGED, 'doubt'],
  [KEY_REFUSED, 'key'],
  [QUOTA_USED_UP, 'quota'],
  [SERVICE_BUSY, 'busy'],
  [LIMIT.unanswered, 'late'],
  [REVISION_CONFLICT, 'outdated'],
];

const PAY_AGAIN: Question = {
  title: '重新制作这张图片？',
  content: '上一张可能已经扣费，重新制作可能会再扣一次。',
  okText: '重新制作',
  cancelText: '返回',
};
const PAY_FOR_ANOTHER: Question = {
  ...PAY_AGAIN,
  content: '上一张已经扣费，重新制作会再扣一次。以后不能再取回上一张。',
};

export function createListingImages(ask: Ask): ListingImages {
  const { state, subscribe, change } = followedState<Readonly<Record<string, NewImage>>>({});
  const imageOf = (draft: string) => state()[draft] ?? NOTHING_YET;

  /** Shows what becomes of an order. An answer without an outcome means that nothing was made. */
  async function show(draft: string, sent: SentOrder, answer: Promise<Outcome | undefined>): Promise<void> {
    const { wish, since, channel } = sent;
    change({ [draft]: { wish, since, channel } });
    if (wish.scene !== 'video_ad') writeStored(UNANSWERED + draft, JSON.stringify(sent));
    const ended = await answer;
    change({ [draft]: { wish, ended: ended && { ...ended, wish, channel } } });
    if (!isAwaited(draft)) writeStored(UNANSWERED + draft, null);
  }

  function isAwaited(draft: string): boolean {
    const { wish, since, ended } = imageOf(draft);
    const isImage = (ended?.wish ?? wish).scene !== 'video_ad';
    return isImage && (since !== undefined || STILL_TO_COME.includes(ended?.kind));
  }

  return {
    state,
    subscribe,
    choose(draft, chosen) {
      const image = imageOf(draft);
      const category = chosen.scene && usualCategory(chosen.scene);
      change({ [draft]: { ...image, wish: { ...image.wish, ...(category && { category }), ...chosen } } });
    },
    async make(shown, act, channel, anew = false) {
      const draft = shown.id;
      const { wish, ended } = imageOf(draft);
      const last = ended && same(ended.wish, wish) ? ended : undefined;
      const again = last?.kind === 'doubt' || (last?.kind === 'missing' && anew);
      if (again && !(await ask(anew ? PAY_FOR_ANOTHER : PAY_AGAIN))) return;
      const ordered = !again && STILL_TO_COME.includes(last?.kind) ? last?.revision : undefined;
      await act(({ id, revision, assets }) => {
        if (id !== draft || imageOf(draft).since) return;
        // The image may have come by now, also while the seller's edits were saved. With the earlier revision, the host refuses
        // to make a second one.
        const seen = ordered ?? (same(assets, shown.assets) ? revision : shown.revision);
        const sent = { wish, since: Date.now(), channel, revision: seen };
        void show(draft, sent, send(draft, sent, again ? { again } : {}));
      });
    },
    async resume(draft, follow) {
      if (state()[draft]) return;
      const sent = parseStored(readStored(UNANSWERED + draft)) as SentOrder | null;
      if (!sent) return;
      const answer = send(draft, sent, { query_only: true }).then(async ended => {
        if (ended.kind !== 'failed') return ended;
        // Nothing is under way any more. The listing may have got the image just now.
        await follow();
      });
      await show(draft, sent, answer);
    },
    dismiss(draft) {
      change({ [draft]: { wish: imageOf(draft).wish } });
    },
    isAwaited,
  };
}

function send(
  id: string,
  { wish: { scene, option, category }, channel, revision }: SentOrder,
  more: Pick<SingleImageOrder, 'again' | 'query_only'>,
): Promise<Outcome> {
  const isVideo = scene === 'video_ad';
  const request = {
    id,
    revision,
    scene,
    category,
    ...(scene === 'sku_pattern' && { option }),
    ...(channel && !isVideo && { profile_id: channel }),
    ...more,
  };
  return invokeInBackground('builder.ai_image', request, isVideo ? SCRIPT_LIMIT : LIMIT).then(
    (answer): Outcome =>
      'script' in answer
        ? { kind: 'video', text: answer }
        : { kind: 'made', asset: answer.ai_asset, revision: answer.revision },
    failure => notMade(failure, revision),
  );
}

function notMade(failure: unknown, revision: number): Outcome {
  const text = failureText(failure);
  const kind = FAILURES.find(([phrase]) => text.includes(phrase))?.[1] ?? 'failed';
  return { kind, reason: userErrorText(failure), revision: kind === 'outdated' ? revision + 1 : revision };
}
