import { MAX_ROUND_STORES, MOST_ROUND_LINKS } from '../../../contract/limits.ts';
import type { NewRound } from '../../../contract/rounds/actions.ts';
import type { RoundSource } from '../../../contract/rounds/source.ts';
import type { MultiLinkPlanState, MultiLinkRound } from '../../../contract/rounds/state.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { type Followed, followedState } from '../../kit/followed-state.ts';
import { keepEqual } from '../../kit/keep-equal.ts';
import { onlyNewest } from '../../kit/only-newest.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { READ_LIMIT, STEP_LIMIT } from '../../kit/time-limit.ts';
import { copyRound } from '../copy-round.ts';
import { createOpenRound, type OpenRound } from '../open-round/index.ts';
import { sendAction } from '../send-action.ts';
import { freeStores, type StoreChoice, storeChoices, type TaskStore } from './store-choices.ts';

export type Step = 'generate' | 'reextract' | 'copy' | 'open';

export interface RoundChoiceState {
  stores: readonly StoreChoice[];
  /** The ids of the stores that the next round is for. */
  chosen: readonly string[];
  linkCount: number;
  /** The earlier rounds of the product, newest first. Null until they are read. */
  rounds: readonly MultiLinkRound[] | null;
  roundsFailure: string;
  /** Null until it is read. It stays while it is read for other stores. */
  source: RoundSource | null;
  sourceFailure: string;
  /** What runs for the seller. Until it ends, nothing else can be chosen. */
  running: Step | null;
  /** It stays until the next step. */
  failure: { step: Step; reason: string } | null;
  /** The round that the seller looks at. Null while they choose. */
  round: OpenRound | null;
}

/** What the seller decides before a round begins. Nothing here throws: the state tells what has failed. */
export interface RoundChoice extends Followed<RoundChoiceState> {
  /** Reads what the choice depends on. Returns the function that ends it: a round that wasn't made by then isn't made. */
  open(): () => void;
  chooseStore(id: string, isChosen: boolean): void;
  setLinkCount(count: number | null): void;
  readRounds(): Promise<void>;
  readSource(): Promise<unknown>;
  /** Has the selling points of the product read again. */
  reextract(): Promise<void>;
  /** Makes a round and begins it. Without a key for them, it gets no images. */
  generate(withImages: boolean): Promise<void>;
  openRound(planId: string): Promise<void>;
  /** Opens a new round with the content of an earlier one. */
  copyRound(planId: string): Promise<void>;
  /** Shows another round in the place of the open one. */
  showRound(round: OpenRound): void;
  backToChoice(): void;
}

/** For the parts of the dialog. */
export interface ChoiceProps {
  choice: RoundChoice;
  state: RoundChoiceState;
}

const CREATE_LIMIT = { unanswered: '结果未知：可能已经开始生成。请再点一次“生成”，不会重复生成。' };

export function createRoundChoice(parent_record_id: string, taskStores: readonly TaskStore[]): RoundChoice {
  const { state, subscribe, change } = followedState<RoundChoiceState>({
    stores: storeChoices(taskStores, []),
    chosen: [],
    linkCount: 1,
    rounds: null,
    roundsFailure: '',
    source: null,
    sourceFailure: '',
    running: null,
    failure: null,
    round: null,
  });
  const sourceReads = onlyNewest();
  const roundReads = onlyNewest();
  let isOpen = false;
  /** Stores were chosen, by the seller or for them. Later news about the stores leaves the choice alone. */
  let isChosen = false;
  /** Names the next round, so that it is made only once, however often the seller has to click. */
  let createKey = '';
  /** The round that was made with this key. */
  let made: OpenRound | null = null;

  function choose(choice: Partial<Pick<RoundChoiceState, 'chosen' | 'linkCount'>>): void {
    createKey = '';
    change(choice);
  }

  async function readRounds(): Promise<void> {
    const isNewest = roundReads.begin();
    try {
      const { rounds } = await sendAction('v2_round_list', { parent_record_id }, READ_LIMIT);
      if (!isNewest()) return;
      const { rounds: known, stores: shown } = state();
      const stores = keepEqual(shown, storeChoices(taskStores, rounds));
      change({ rounds: keepEqual(known, rounds), stores, roundsFailure: '' });
      if (isChosen) return;
      isChosen = true;
      choose({ chosen: freeStores(stores) });
    } catch (failure) {
      if (!isNewest()) return;
      change({ roundsFailure: userErrorText(failure) });
    }
    await currentSource();
  }

  /** Even before any store is chosen, the seller sees which product this is. */
  function sourceStores(): string[] {
    const { chosen, stores } = state();
    if (chosen.length > 0) return [...chosen];
    return stores.slice(0, MAX_ROUND_STORES).map(({ store_record_id }) => store_record_id);
  }

  async function readSource(): Promise<RoundSource | null> {
    const isNewest = sourceReads.begin();
    change({ sourceFailure: '' });
    try {
      const source = await sendAction(
        'v2_source',
        { parent_record_id, store_record_ids: sourceStores() },
        READ_LIMIT,
      );
      if (!isNewest()) return null;
      change({ source: keepEqual(state().source, source) });
      return source;
    } catch (failure) {
      if (isNewest()) change({ source: null, sourceFailure: userErrorText(failure) });
      return null;
    }
  }

  /** Only one step runs at a time. */
  async function run(step: Step, carryOut: () => Promise<void>): Promise<void> {
    if (state().running) return;
    change({ running: step, failure: null });
    try {
      await carryOut();
    } catch (failure) {
      change({ failure: { step, reason: userErrorText(failure) } });
      if (!isOpen) tellFailure(failure);
    } finally {
      change({ running: null });
    }
  }

  function show({ plan_id, state: plan }: { plan_id: string; state: MultiLinkPlanState }): OpenRound {
    const round = createOpenRound(plan_id, plan);
    change({ round });
    return round;
  }

  /** The product as the seller has read it, for the stores that are chosen now. */
  async function currentSource(): Promise<RoundSource | null> {
    const { source } = state();
    const stores = sourceStores();
    const isFor = source?.store_record_ids.length === stores.length;
    return isFor && stores.every(id => source.store_record_ids.includes(id)) ? source : readSource();
  }

  async function adoptSellingPoints(source: RoundSource): Promise<void> {
    const { source_digest, selling_points } = source;
    const stores = { parent_record_id, store_record_ids: [...state().chosen] };
    try {
      const { blockers } = await sendAction(
        'v2_source_confirm',
        { ...stores, source_digest, selling_points },
        STEP_LIMIT,
      );
      if (blockers.length > 0) throw new Error(`资料不完整：${blockers.join('；')}`);
      change({ source: { ...source, confirmation_required: false } });
    } catch (failure) {
      // The product may have changed since. The seller reads it before the next try.
      await readSource();
      throw failure;
    }
  }

  async function createRound(): Promise<NewRound> {
    const { chosen, linkCount } = state();
    createKey ||= `round-${parent_record_id}-${crypto.randomUUID()}`;
    const wish = { parent_record_id, store_record_ids: [...chosen], link_count: linkCount };
    return sendAction('v2_create', { ...wish, request_key: createKey }, CREATE_LIMIT);
  }

  /** When it fails, the round itself says so, and offers to begin. */
  async function begin(round: OpenRound, withImages: boolean): Promise<void> {
    const key = createKey;
    const begun = await round.act('v2_generate', withImages ? {} : { components: ['title', 'sku'] });
    if (begun && createKey === key) createKey = '';
  }

  return {
    state,
    subscribe,
    readRounds,
    readSource,

    open() {
      isOpen = true;
      void readRounds();
      return () => {
        isOpen = false;
        roundReads.dropOpen();
        sourceReads.dropOpen();
      };
    },

    chooseStore(id, isWanted) {
      const others = state().chosen.filter(other => other !== id);
      const chosen = isWanted ? [...others, id] : others;
      if (state().running || chosen.length === 0 || chosen.length > MAX_ROUND_STORES) return;
      isChosen = true;
      choose({ chosen });
      void readSource();
    },

    setLinkCount(count) {
      const linkCount = Math.min(Math.max(Math.trunc(count || 1), 1), MOST_ROUND_LINKS);
      if (!state().running && linkCount !== state().linkCount) choose({ linkCount });
    },

    reextract: () =>
      run('reextract', async () => {
        const { source } = state();
        if (!source) return;
        const isNewest = sourceReads.begin();
        const { source_digest } = source;
        const stores = { parent_record_id, store_record_ids: sourceStores() };
        const read = await sendAction(
          'v2_source_reextract',
          { ...stores, source_digest, force_reextract: true },
          STEP_LIMIT,
        );
        if (isNewest()) change({ source: read });
      }),

    generate: withImages =>
      run('generate', async () => {
        if (state().chosen.length === 0) return;
        const source = await currentSource();
        if (isOpen) {
          if (!source || source.blockers.length > 0) return;
          if (source.confirmation_required) await adoptSellingPoints(source);
        }
        if (!isOpen) throw new Error('窗口关得太早，链接没有生成。请再点一次“生成”。');
        made = show(await createRound());
        void begin(made, withImages);
      }),

    openRound: plan_id =>
      run('open', async () => {
        show({ plan_id, ...(await sendAction('v2_state', { plan_id }, READ_LIMIT)) });
      }),

    copyRound: source_plan_id =>
      run('copy', async () => {
        show(await copyRound(source_plan_id));
      }),

    showRound: round => change({ round }),

    backToChoice() {
      const { round } = state();
      // Its stores have their links now, or will. With the same ones still ticked, one more click would pay for others.
      if (round && round === made && hasBegun(round)) {
        isChosen = false;
        choose({ chosen: [] });
      }
      change({ round: null });
      void readRounds();
    },
  };
}

function hasBegun(round: OpenRound): boolean {
  const { round: plan, running } = round.state();
  const titles = Object.values(plan?.title.links ?? {});
  return running === 'v2_generate' || titles.some(({ status }) => status.status !== 'waiting');
}
