import type { RoundAnswer } from '../../../contract/rounds/actions.ts';
import type { LinkJob, LinkState, SharedSkuWork } from '../../../contract/rounds/sku-texts.ts';
import type { SkuCopyDraftChange } from '../../../contract/sku-copy.ts';
import type { RunSkuCopy } from '../../builder/sku-copy/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { type Followed, followedState } from '../../kit/followed-state.ts';
import { keepEqual } from '../../kit/keep-equal.ts';

export interface LinkTextsState {
  /** What the editor works on. Null until it is read. */
  job: LinkJob | null;
  /** Why the last read, or what the seller wanted, has failed. */
  failure: string;
  /** Rises when the editor has to begin afresh: its texts were adopted or dropped. */
  round: number;
}

/** The SKU texts of a link, as the editor for them needs them. */
export interface LinkTexts extends Followed<LinkTextsState> {
  /** Reads them when the link has another revision than the one that is known, and after a failed read. */
  follow(revision: number): Promise<void>;
  /** For the editor. Throws with the text that the seller reads. */
  run: RunSkuCopy;
  /** Keeps what the seller has entered in the editor. */
  keepEntered(change: SkuCopyDraftChange): Promise<void>;
  /** Takes over the new texts as they are shown, or drops them. False when it has failed. */
  saveLinkSkuChanges(operation: 'save_and_adopt' | 'discard'): Promise<boolean>;
}

type Send = (content: SharedSkuWork) => Promise<RoundAnswer<'v2_sku_shared'>>;
type Work = Exclude<SharedSkuWork, { operation?: 'get' }>;
type WithoutRevisions<W> = W extends unknown ? Omit<W, 'revision' | 'preparation_revision'> : never;

export function createLinkTexts(send: Send): LinkTexts {
  const { state, subscribe, change } = followedState<LinkTextsState>({ job: null, failure: '', round: 0 });
  /** Each change names the revisions that the one before has left. */
  let lastTurn: Promise<unknown> = Promise.resolve();
  let reading = false;

  function accept(answer: unknown): void {
    const { job } = Object(answer) as Partial<LinkState>;
    if (job) change({ job: keepEqual(state().job, job), failure: '' });
  }

  function work(content: WithoutRevisions<Work>): Promise<RoundAnswer<'v2_sku_shared'>> {
    const turn = lastTurn.then(async () => {
      const { job } = (await send({ operation: 'get' })) as LinkState;
      const { revision, preparation_revision } = job;
      const answer = await send({ ...content, revision, preparation_revision } as Work);
      accept(answer);
      return answer;
    });
    lastTurn = turn.catch(() => {});
    return turn;
  }

  return {
    state,
    subscribe,

    async follow(revision) {
      const { job, failure } = state();
      if (reading || (job?.revision === revision && !failure)) return;
      reading = true;
      try {
        accept(await send({ operation: 'get' }));
      } catch (failure) {
        change({ failure: userErrorText(failure) });
      }
      reading = false;
    },

    run: (async (type: string, content: object) => {
      const operation = type.replace('sop.preparation_', '');
      const answer = await work({ ...content, operation } as WithoutRevisions<Work>);
      return operation === 'sku_copy_preview' ? (answer as LinkState).preview : answer;
    }) as RunSkuCopy,

    async keepEntered({ editor_state, ...entered }) {
      await work({ operation: 'draft_changed', change: entered, editor_state }).catch(failure =>
        change({ failure: userErrorText(failure) }),
      );
    },

    async saveLinkSkuChanges(operation) {
      try {
        await work({ operation });
        change({ round: state().round + 1 });
        return true;
      } catch (failure) {
        change({ failure: userErrorText(failure) });
        return false;
      }
    },
  };
}
