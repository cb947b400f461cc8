import { message } from 'antd';
import {
  type ImportedMaterials,
  type MaterialOptions,
  PHOTOS_PLACE,
  type ProductMaterials,
} from '../../contract/materials.ts';
import { asList } from '../../contract/payload.ts';
import { type StoreRecord, shortStoreName } from '../../contract/stores.ts';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import type { Ask } from '../kit/actions/index.ts';
import { cachedInvoke } from '../kit/cache.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import { parseStored, readStored, writeStored } from '../kit/storage.ts';
import { failureText } from '../kit/ui-report.ts';
import { isTypingTaken } from '../kit/unsaved-texts.ts';
import { USUAL_OPTIONS } from './usual-options.ts';

interface PhotoWorkState {
  /** The codes of the ticked products. Some may not be listed any more. */
  selected: readonly unknown[];
  /** It may have been deleted, too. */
  store?: string;
  options: MaterialOptions;
  /** How many products are being worked on. */
  running: number;
  /** How the last work has ended, until the next one begins. */
  outcome?: Outcome;
}

interface Outcome {
  type: 'success' | 'warning' | 'error';
  title: string;
  /** What the seller can do. */
  description?: string;
}

/** What the seller has chosen for the photos, and the work on them. Both go on while other pages are open. */
export interface PhotoWork extends Followed<PhotoWorkState> {
  select(codes: string[]): void;
  chooseStore(store: string): void;
  setOptions(options: Partial<MaterialOptions>): void;
  /** Asks the seller first when earlier photos are replaced. It never fails: the outcome says why. */
  start(products: ProductMaterials[], store: StoreRecord | undefined): Promise<void>;
}

const SELECTED = 'materials.selected';

/** Large photos on a slow computer take this long. */
const LONGEST_MS = { photo: 5000, rest: 60_000 };
const IN_DOUBT = '图片处理结果未知';

export function createPhotoWork(ask: Ask): PhotoWork {
  const { state, subscribe, change } = followedState<PhotoWorkState>({
    selected: asList(parseStored(readStored(SELECTED))),
    options: USUAL_OPTIONS,
    running: 0,
  });

  async function start(products: ProductMaterials[], store: StoreRecord | undefined): Promise<void> {
    if (state().running || !isTypingTaken()) return;
    const { options } = state();
    if (products.length === 0) return void message.warning('请先勾选商品');
    if (!store) return void message.warning('请先选择目标店铺');
    const storeName = shortStoreName(store);
    // Work without an answer may have finished photos since the page has read the list.
    const listed = await cachedInvoke('materials.list').catch(() => undefined);
    const replacesEarlier = products.some(({ product_code }) => {
      const stores = listed?.items.find(item => item.product_code === product_code)?.finished_stores;
      return !stores || stores.includes(store.record_id);
    });
    const agreed =
      !replacesEarlier ||
      (await ask({
        title: `处理 ${products.length} 个商品的图片`,
        content: `处理 ${products.length} 个商品的图片，并替换 ${storeName} 上次的结果。原图不会改变。`,
        okText: '开始处理',
        cancelText: '返回',
      }));
    if (!agreed) return;

    change({ running: products.length, outcome: undefined });
    const photos = products.reduce((sum, { total }) => sum + total, 0);
    const outcome = await invokeInBackground(
      'materials.import',
      {
        product_codes: products.map(({ product_code }) => product_code),
        store_record_id: store.record_id,
        options,
      },
      { limitMs: LONGEST_MS.rest + photos * LONGEST_MS.photo, unanswered: IN_DOUBT },
    ).then(outcomeOf, failedOutcome);
    // The seller may choose the next store while this still stands there.
    const title = `${storeName} · ${outcome.title}`;
    change({ running: 0, outcome: { ...outcome, title } });
    void message[outcome.type](title);
  }

  return {
    state,
    subscribe,
    select(selected) {
      change({ selected });
      writeStored(SELECTED, JSON.stringify(selected));
    },
    chooseStore: store => change({ store }),
    setOptions: options => change({ options: { ...state().options, ...options } }),
    start,
  };
}

function outcomeOf({ count, refused, small_photos = 0 }: ImportedMaterials): Outcome {
  const small = small_photos > 0 ? [`${small_photos} 张原图小于所填尺寸，没有放大。`] : [];
  if (refused.length === 0)
    return { type: 'success', title: `${count} 个商品的图片已处理`, description: small[0] };
  const counts = [count > 0 && `${count} 成功`, `${refused.length} 失败`].filter(Boolean).join(' · ');
  const reasons = Map.groupBy(refused, ({ reason }) => userErrorText(reason));
  return {
    type: count > 0 ? 'warning' : 'error',
    // It is also told on other pages.
    title: `图片处理：${counts}`,
    description: [...reasons]
      .map(
        ([reason, products]) => `${products.map(({ product_code }) => product_code).join('、')}：${reason}`,
      )
      .concat(small)
      .join('\n'),
  };
}

function failedOutcome(failure: unknown): Outcome {
  if (!leavesDoubt(failureText(failure)))
    return { type: 'error', title: '图片没有处理', description: userErrorText(failure) };
  const description = `软件没有回应。图片可能已经在 ${PHOTOS_PLACE} 里，请先查看。也可以再处理一次。`;
  return { type: 'warning', title: IN_DOUBT, description };
}
