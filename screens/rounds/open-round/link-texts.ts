import type { RoundAnswer } from '../../../contract/rounds/actions.ts';
import type { LinkJob, LinkState, SharedSkuWork } from '../../../contract/rounds/sku-texts.ts';
import type { SkuCopyDraftChange } from '../../../contract/skus/texts.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import type { RunSkuCopy } from '../../builder/sku-texts/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { type Followed, followedState } from '../../kit/followed-state.ts';
import { keepEqual } from '../../kit/keep-equal.ts';
import { oneAtATime } from '../../kit/one-at-a-time.ts';
import { NO_LIMIT, READ_LIMIT, STEP_LIMIT, type TimeLimit } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';

export interface LinkTextsState {
  /** What the editor works on. Null until it is read. */
  job: LinkJob | null;
  /** Why the last read has failed. The next good one ends it. */
  readFailure: string;
  /** Why the last change in the editor could not be kept. The next one takes all of them along. */
  failure: string;
  /** How often the editor had to begin afresh, because its texts were adopted or dropped. */
  restarts: number;
}

/** The SKU texts of a link, as the editor for them needs them. */
export interface LinkTexts extends Followed<LinkTextsState> {
  /** Reads them when the link has another revision than the one that is known, and after a failed read. */
  follow(revision: number): Promise<void>;
  /** For the editor. Throws with the text that the seller reads. */
  run: RunSkuCopy;
  /** Keeps what the seller has entered in the editor. */
  keepEntered(change: SkuCopyDraftChange): Promise<void>;
  /** Takes over the new texts as they are shown, or drops them. False when it has failed, which the round tells. */
  saveLinkSkuChanges(operation: 'save_and_adopt' | 'discard'): Promise<boolean>;
}

type Decision = Extract<SharedSkuWork, { operation: 'save_and_adopt' | 'discard' }>;
type Work = Exclude<SharedSkuWork, { operation?: 'get' } | Decision>;
type WithoutRevisions<W> = W extends unknown ? Omit<W, 'revision' | 'preparation_revision'> : never;
type Revisions = Pick<LinkJob, 'revision' | 'preparation_revision'>;

interface Surroundings {
  /** Throws when it has failed. */
  send(content: SharedSkuWork, limit: TimeLimit): Promise<RoundAnswer<'v2_sku_shared'>>;
  /** The same for a decision of the seller. The round tells why it has failed, and the answer is undefined. */
  decide(content: Decision): Promise<RoundAnswer<'v2_sku_shared'> | undefined>;
  /** The revisions of the texts that the seller sees. */
  shown(): Revisions;
}

const CHANGE_LIMIT: TimeLimit = {
  ...STEP_LIMIT,
  unanswered: '结果未知：规格文字可能已经修改。请先看现在的规格，没有改再试一次。',
};
const LIMITS: Partial<Record<Work['operation'], TimeLimit>> = {
  sku_copy_preview: READ_LIMIT,
  // A model may take long, and so may the choice of a file.
  sku_copy_candidates: NO_LIMIT,
  sku_claims_import: NO_LIMIT,
};

export function createLinkTexts({ send, decide, shown }: Surroundings): LinkTexts {
  const { state, subscribe, change } = followedState<LinkTextsState>({
    job: null,
    readFailure: '',
    failure: '',
    restarts: 0,
  });
  /** Each change names the revisions that the one before has left. */
  const inTurn = oneAtATime();

  function accept(answer: unknown): void {
    const { job } = Object(answer) as Partial<LinkState>;
    if (job) change({ job: keepEqual(state().job, job), readFailure: '' });
  }

  async function read(): Promise<LinkState> {
    const answer = (await send({ operation: 'get' }, READ_LIMIT)) as LinkState;
    accept(answer);
    return answer;
  }

  function sendFor({ job }: LinkState, content: WithoutRevisions<Work>) {
    const { revision, preparation_revision } = job;
    const limit = LIMITS[content.operation] ?? CHANGE_LIMIT;
    return send({ ...content, revision, preparation_revision } as Work, limit);
  }

  async function work(content: WithoutRevisions<Work>): Promise<RoundAnswer<'v2_sku_shared'>> {
    const before = await read();
    try {
      const answer = await sendFor(before, content);
      accept(answer);
      return answer;
    } catch (failure) {
      if (!leavesDoubt(failureText(failure))) throw failure;
      // When only the answer was lost, the texts show that the work was done.
      const now = await read().catch(() => before);
      if (now.job.revision === before.job.revision) throw failure;
      return now;
    }
  }

  return {
    state,
    subscribe,

    async follow(revision) {
      const { job, readFailure } = state();
      if (job?.revision === revision && !readFailure) return;
      await inTurn(read).catch(failure => change({ readFailure: userErrorText(failure) }));
    },

    run: (async (type: string, content: object) => {
      const operation = type.replace('sop.preparation_', '');
      const wanted = { ...content, operation } as WithoutRevisions<Work>;
      // The seller goes on with the texts while a model looks for words.
      if (operation === 'sku_copy_candidates') return sendFor(await inTurn(read), wanted);
      const answer = await inTurn(() => work(wanted));
      return operation === 'sku_copy_preview' ? (answer as LinkState).preview : answer;
    }) as RunSkuCopy,

    async keepEntered({ editor_state, ...entered }) {
      try {
        await inTurn(() => work({ operation: 'draft_changed', change: entered, editor_state }));
        change({ failure: '' });
      } catch (failure) {
        change({ failure: userErrorText(failure) });
      }
    },

    async saveLinkSkuChanges(operation) {
      const { revision, preparation_revision } = shown();
      const answer = await inTurn(() => decide({ operation, revision, preparation_revision }));
      if (!answer) return false;
      accept(answer);
      change({ restarts: state().restarts + 1, failure: '' });
      return true;
    },
  };
}
