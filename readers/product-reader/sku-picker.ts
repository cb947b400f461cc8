import { setTimeout as pause } from 'node:timers/promises';
import { marketplacePicture } from '../../contract/images/marketplace-pictures.ts';
import { MOST_SKUS } from '../../contract/limits.ts';
import type { Goods, GoodsSku } from '../../contract/products/marketplace-product.ts';
import { NOT_CLICKABLE } from '../../contract/recognized-messages.ts';
import { type ForeignWindow, PageChangedError } from '../../platform/desktop/foreign-window.ts';
import { pageScript } from '../../platform/page-script.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Measured, PickerRequest, PickerTarget, PickerView, SpecGroup } from './picker-view.ts';
import { type Sample, sampleOf, type Values } from './shown-price.ts';

const script = await pageScript(new URL('./picker.page.ts', import.meta.url));

/** At least. Many combinations get more time. */
const TIME_LIMIT_MS = 240_000;
const COMBINATION_LIMIT_MS = 5_000;
const LATE_COMBINATION_LIMIT_MS = 8_500;

/** An element is clicked once it has been found at the same place so many times in a row, after the first. */
const AT_REST = 3;
const POINT_TRIES = 30;
const POINT_PAUSE_MS = 100;

const OPENING = { tries: 20, pauseMs: 200 };
const AFTER_CLICK_MS = 200;
/** Prices follow the selection. One counts when it has stayed the same. */
const SETTLING = { firstMs: 1200, tries: 40, pauseMs: 250, same: 3 };
/** With a bad line, another price may stay for seconds before that of the SKU comes. */
const SAME_WHEN_LATE = 16;
/** So many SKUs are watched for that. The first may have been selected already. */
const WATCHED = 2;

const PAGE_CHANGED = '商品页面发生变化，请重新读取；原资料未修改';

/**
 * Reads a product whose page doesn't embed its data: selects each SKU, one after the other, and takes the price that the page
 * then shows. It never guesses: with any doubt it stops, and the page stays as it is. Undefined when the page has no product.
 */
export async function readDynamic(
  window: Pick<ForeignWindow, 'run' | 'click'>,
  goodsId: string,
  guard: () => void,
): Promise<Goods | undefined> {
  const began = Date.now();
  let limitMs = TIME_LIMIT_MS;
  let page: string | undefined;
  /** What the picker has offered when it was read first. */
  let offer: string | undefined;
  let pricesComeLate = false;

  /** Fails as soon as the page shows something else than what is being read. */
  async function look(request: PickerRequest | null = null): Promise<PickerView> {
    guard();
    // The page can't reach the script, so the answer has this form.
    const view = (await window.run(script, request).catch(explainChange)) as PickerView;
    page ??= view.url;
    if (view.url !== page || view.goodsId !== goodsId) throw refuse(PAGE_CHANGED);
    if (Date.now() - began > limitMs) throw refuse('规格读取超时，已保留页面，请重新读取');
    if (offer === undefined) return view;
    if (!view.picker) throw refuse('规格面板已关闭，请重新读取');
    if (offerOf(view.picker.groups) !== offer) throw refuse('读取期间规格选项发生变化，已停止，原资料未修改');
    return view;
  }

  async function click(target: PickerTarget, action: string): Promise<void> {
    let last: Measured | null | undefined;
    let same = 0;
    for (let tries = 0; tries < POINT_TRIES; ) {
      await pause(POINT_PAUSE_MS);
      const { target: measured }: PickerView = await look({ target, scroll: !last?.point });
      const isScrolled = measured?.scrolled !== last?.scrolled;
      const stays = measured?.point && measured.signature === last?.signature;
      same = stays ? same + 1 : 0;
      if (measured?.point && same === AT_REST) return window.click(measured.point);
      // While the seller scrolls, the element can't come to rest.
      if (!isScrolled) tries += 1;
      last = measured;
    }
    const { rect, visibleArea, hit } = last ?? {};
    throw refuse(action + NOT_CLICKABLE + JSON.stringify({ rect, visibleArea, hit }));
  }

  async function openPicker(view: PickerView): Promise<PickerView> {
    if (view.picker) return view;
    if (view.entries !== 1 || view.hiddenPickers !== 1)
      throw refuse('未能唯一确认商品规格入口，请手动展开规格面板后重新读取；原资料未修改');
    await click({ entry: true }, '打开规格面板');
    let opened = view;
    // It may open before its content is there.
    for (let tries = 0; tries < OPENING.tries && !opened.picker?.groups.length; tries += 1) {
      await pause(OPENING.pauseMs);
      opened = await look();
    }
    if (opened.picker) return opened;
    throw refuse('动态商品页已识别，但规格面板未展开，请在读取窗口展开规格后重新读取');
  }

  async function select(groups: SpecGroup[], values: Values): Promise<void> {
    for (const [group, value] of values.entries()) {
      const { picker } = await look();
      const option = picker?.groups[group]?.options.find(option => option.value === value);
      if (!option || option.disabled)
        throw refuse('部分规格组合不可选，无法确认完整SKU，请在读取窗口核对；原资料未修改');
      if (!option.selected) await click({ group, value }, `选择${groups[group]?.name}【${value}】`);
      await pause(AFTER_CLICK_MS);
    }
  }

  /** The price and the picture of the selected SKU, never those of the product. */
  async function settled(values: Values, isWatched: boolean): Promise<Sample> {
    await pause(SETTLING.firstMs);
    const enough = isWatched || pricesComeLate ? SAME_WHEN_LATE : SETTLING.same;
    let last: Sample | undefined;
    for (let tries = 0, same = 0; tries < SETTLING.tries; tries += 1) {
      const sample = sampleOf(await look(), values);
      const stays = sample && last?.groupPrice === sample.groupPrice && last?.thumbUrl === sample.thumbUrl;
      pricesComeLate ||= !stays && same >= SETTLING.same;
      same = stays ? same + 1 : 0;
      last = sample;
      if (sample && same === enough) return sample;
      await pause(SETTLING.pauseMs);
    }
    throw refuse('规格组合或对应价格未稳定，已保留页面，请核对后重新读取；未使用主页展示价代填');
  }

  const first = await look();
  const main = picturesOf(first.main);
  if (!first.title || main.length === 0) return undefined;
  const { picker } = await openPicker(first);
  const groups = picker?.groups ?? [];
  checkGroups(groups);
  const count = groups.reduce((product, { options }) => product * options.length, 1);
  if (count > MOST_SKUS) throw refuse('来源SKU数量超过100，未导入，请人工整理');
  offer = offerOf(groups);
  limitMs = Math.max(limitMs, count * COMBINATION_LIMIT_MS);

  const skus: GoodsSku[] = [];
  for (const values of combinationsOf(groups)) {
    await select(groups, values);
    const sample = await settled(values, skus.length < WATCHED);
    const specs = values.map((spec_value, index) => ({ spec_key: groups[index]?.name, spec_value }));
    skus.push({ skuId: '', isOnsale: 1, ...sample, specs });
    if (pricesComeLate) limitMs = Math.max(limitMs, count * LATE_COMBINATION_LIMIT_MS);
  }
  await look();
  return {
    goodsID: goodsId,
    goodsName: first.title,
    shareDesc: '',
    categoryIds: [],
    topGallery: main,
    detailGallery: picturesOf(first.detail),
    skus,
    goodsProperty: first.attributes.map(({ key, value }) => ({ key, values: [value] })),
  };
}

function picturesOf(addresses: string[]): { url: string }[] {
  const pictures = new Set(addresses.map(marketplacePicture).filter(address => address !== undefined));
  return [...pictures].map(url => ({ url }));
}

function checkGroups(groups: SpecGroup[]): void {
  const isUnique = (texts: string[]) => texts.every(Boolean) && new Set(texts).size === texts.length;
  const isClear =
    groups.length >= 1 &&
    groups.length <= 2 &&
    isUnique(groups.map(({ name }) => name)) &&
    groups.every(({ options }) => options.length > 0 && isUnique(options.map(({ value }) => value)));
  if (!isClear) throw refuse('动态商品规格结构无法完整确认，已保留页面；原资料未修改');
}

function combinationsOf(groups: SpecGroup[]): Values[] {
  return groups.reduce<Values[]>(
    (found, { options }) => found.flatMap(values => options.map(({ value }) => [...values, value])),
    [[]],
  );
}

function explainChange(error: unknown): never {
  throw error instanceof PageChangedError ? refuse(PAGE_CHANGED) : error;
}

function offerOf(groups: SpecGroup[]): string {
  return JSON.stringify(groups.map(({ name, options }) => [name, options.map(({ value }) => value)]));
}
