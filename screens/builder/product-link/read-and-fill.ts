import { message } from 'antd';
import type { Draft, DraftWithImages } from '../../../contract/listings/drafts.ts';
import type { BuilderLinkPreview, LinkConsent } from '../../../contract/listings/link-preview.ts';
import { DRAFT_GONE, DRAFT_LOCKED, PREVIEW_EXPIRED } from '../../../contract/recognized-messages.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import type { Ask, Question } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { type Followed, followedState } from '../../kit/followed-state.ts';
import { same } from '../../kit/merge-changes.ts';
import { SERVICE_READ_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import type { DraftEditor } from '../draft-editor/index.ts';
import { isMadeByAI } from '../image-name.ts';
import { listingImages } from '../image-tool/index.ts';
import { isWithoutSkus } from '../pasted-skus.ts';

/** The link that the seller has pasted for a listing, and what its page has brought. */
export interface LinkRead {
  text: string;
  /** Since when the page is being read, in milliseconds since the epoch. */
  since?: number;
  preview?: BuilderLinkPreview;
  /** Why the page has brought nothing. */
  unread?: string;
  /** The listing has just got the product of this very link. */
  isFilled?: true;
}

type FilledEditor = Pick<DraftEditor, 'runBuilderAction' | 'acceptBuilderItem' | 'forgetLeftOut'>;

/** The reads of product pages. They go on when the seller looks at another page, and nothing here throws. */
export interface LinkReads extends Followed<Readonly<Record<string, LinkRead>>> {
  /** What was read from another link doesn't stay: the seller must not take it for the product of this one. */
  enter(draft: string, text: string): void;
  /** Saves the open listing and reads the page of its link. Resolves as soon as the read has begun. */
  read(draft: string, editor: Pick<DraftEditor, 'runBuilderAction' | 'followStored'>): Promise<void>;
  /** The product that was read takes the place of what the seller sees of the listing. They are asked, unless that is still empty. */
  fill(shown: Draft, editor: FilledEditor): Promise<void>;
  /** The seller has left the page while this listing was being filled, and has come back. It isn't edited meanwhile. */
  rejoin(draft: string, editor: FilledEditor): Promise<void>;
  /** When the seller agrees, forgets the account of the reading window, and ends the read that is under way. */
  logOut(): Promise<void>;
}

export const NO_LINK: LinkRead = { text: '' };

/** A page with a hundred SKUs takes nine minutes when each of them has to be chosen there. */
const READ_LIMIT = { limitMs: 15 * 60_000, unanswered: '读取没有完成，请再读取一次。' };
/** All images of the product are fetched. */
const FILL_LIMIT = {
  limitMs: 6 * 60_000,
  unanswered: '结果未知：商品资料可能已经换新。请先看一看，没有换新就重新读取商品。',
};

const FILL: Question = {
  title: '确认填入商品资料',
  content:
    '将替换当前标题、描述、图片、规格、价格及属性，类目仅带入已核验的同商品记录，否则留空；清空参考价和资质，避免混用不同商品资料。店铺和发布日期保留。仅在图片全部下载成功后替换，可继续修改。',
  okText: '确认填入',
  cancelText: '取消',
};
const IMAGE_TO_COME = 'AI图片还在制作或还没有取回，以后会放进填入的新商品。';
const FILLING = '填入商品资料';
const LOG_OUT: Question = {
  title: '强制退出读取账号？',
  content: '终止当前商品读取并清除读取窗口的登录状态；再次读取时登录其他账号。已填写商品资料保留。',
  okText: '强制退出',
  cancelText: '返回',
  danger: true,
};

export function createLinkReads(ask: Ask): LinkReads {
  const { state, subscribe, change } = followedState<Readonly<Record<string, LinkRead>>>({});
  const readOf = (draft: string) => state()[draft] ?? NO_LINK;
  /** The listings that are being filled. */
  const fillings = new Map<string, Promise<DraftWithImages>>();

  async function follow({ id, revision }: Draft, followStored: () => Promise<void>): Promise<void> {
    const { text } = readOf(id);
    const reading = { text, since: Date.now() };
    change({ [id]: reading });
    const order = { id, revision, url: text.trim() };
    const outcome: Pick<LinkRead, 'preview' | 'unread'> = await invokeInBackground(
      'builder.link_read',
      order,
      READ_LIMIT,
    ).then(
      preview => ({ preview }),
      failure => (isGone(failure) ? {} : { unread: userErrorText(failure) }),
    );
    // Otherwise the seller has ended it.
    if (readOf(id) !== reading) return;
    change({ [id]: { text, ...outcome } });
    // The page then says what has become of the listing, and how the seller goes on.
    if (!outcome.preview && !outcome.unread) await followStored();
  }

  async function fillWith(consent: LinkConsent): Promise<DraftWithImages> {
    const { id } = consent;
    const { text } = readOf(id);
    try {
      const filled = await invokeInBackground('builder.link_apply', consent, FILL_LIMIT);
      change({ [id]: { text, isFilled: true } });
      return filled;
    } catch (failure) {
      const reason = failureText(failure);
      // Without an answer, what was read is used up, or was lost with the sidecar.
      if (reason.includes(PREVIEW_EXPIRED) || leavesDoubt(reason)) change({ [id]: { text } });
      throw failure;
    }
  }

  /** Leaves only the links of the reads for which this holds. */
  function forget(isOver: (read: LinkRead) => boolean): void {
    const over = Object.entries(state()).filter(([, read]) => isOver(read));
    change(Object.fromEntries(over.map(([id, { text }]) => [id, { text }])));
  }

  return {
    state,
    subscribe,
    enter(draft, text) {
      if (!readOf(draft).since) change({ [draft]: { text } });
    },
    async read(draft, { runBuilderAction, followStored }) {
      await runBuilderAction(open => {
        const isReading = Object.values(state()).some(({ since }) => since);
        if (open.id === draft && !isReading) void follow(open, followStored);
      });
    },
    async fill(shown, editor) {
      const { preview } = readOf(shown.id);
      if (!preview) return;
      const isNew = isEmpty(shown) && !listingImages.isAwaited(shown.id);
      const question = { ...FILL, content: [FILL.content, ...aboutImages(shown)].join('\n') };
      if (!isNew && !(await ask(question))) return;
      await editor.runBuilderAction(async open => {
        const { id, revision, assets } = open;
        if (isNew && !isEmpty(open)) throw new Error('商品刚刚有了新内容，填入会换掉它。请看过再填入');
        // It may be one that the seller has paid for.
        if (!same(assets, shown.assets))
          throw new Error('商品刚刚有了新图片，填入会换掉它。请看过图片再填入');
        const filling = fillWith({ id, revision, token: preview.token, confirm: true });
        fillings.set(id, filling);
        await showFilled(filling, editor).finally(() => fillings.delete(id));
      }, FILLING);
    },
    async rejoin(draft, editor) {
      const filling = fillings.get(draft);
      if (filling) await editor.runBuilderAction(() => showFilled(filling, editor), FILLING);
    },
    async logOut() {
      if (!(await ask(LOG_OUT))) return;
      // Whatever becomes of the login, the host ends the read first.
      forget(({ since }) => since !== undefined);
      try {
        const { note } = await invokeInBackground('builder.link_logout', {}, SERVICE_READ_LIMIT);
        forget(() => true);
        void message.success(note);
      } catch (failure) {
        void message.error(userErrorText(failure));
      }
    },
  };
}

/** Whether the listing has nothing yet that another product would take the place of. */
function isEmpty(draft: Draft): boolean {
  const { form, assets } = draft;
  const { title, description, brand, category1, spec1, spec2 } = form;
  const texts = [title, description, brand, category1, spec1, spec2];
  const lists = [assets, form.attributes ?? [], form.qualifications ?? []];
  return !texts.some(Boolean) && lists.every(({ length }) => length === 0) && isWithoutSkus(draft);
}

/** What becomes of images that the seller may have paid for. */
function aboutImages({ id, assets }: Draft): string[] {
  const made = assets.filter(isMadeByAI).length;
  return [
    ...(made > 0 ? [`现有图片里的 ${made} 张AI图片也会换掉。`] : []),
    ...(listingImages.isAwaited(id) ? [IMAGE_TO_COME] : []),
  ];
}

async function showFilled(filling: Promise<DraftWithImages>, editor: FilledEditor): Promise<void> {
  const filled = await filling;
  editor.forgetLeftOut();
  editor.acceptBuilderItem(filled);
}

/** The listing was deleted or created elsewhere meanwhile. */
function isGone(failure: unknown): boolean {
  const text = failureText(failure);
  return text.includes(DRAFT_GONE) || text.includes(DRAFT_LOCKED);
}
