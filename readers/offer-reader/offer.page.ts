import type { OfferExtract, OfferGap, OfferSku } from '../../contract/sourcing/offers.ts';
import type figures from './figures.page.ts';
import type shipping from './shipping.page.ts';

interface Surroundings {
  /** The host of all pictures of products. */
  pictures: string;
}

/** What the page keeps about its offer, as far as it is used here. All of it may be missing. */
interface PageState {
  skuItems?: StateSku[];
  featureItems?: { featureName?: unknown; dataList?: { label?: unknown; imageUrl?: unknown }[] }[];
  saleOptions?: { beginAmount?: unknown };
}

interface StateSku {
  skuId?: unknown;
  specId?: unknown;
  specAttrs?: unknown;
  price?: unknown;
  threeSaleProp?: StateSpec[];
}

interface StateSpec {
  name?: unknown;
  value?: unknown;
  imageUrl?: unknown;
  valueImageUrl?: unknown;
  extSalePropImageUrl?: unknown;
}

interface StateHolder {
  return?: StateHolder;
  memoizedProps?: { dataManager?: { params?: PageState } };
}

/** The offer that the page shows. It runs among the page's own variables, because only these have all SKUs. */
export default function offer(
  { pictures }: Surroundings,
  figuresIn: typeof figures,
  shippingIn: typeof shipping,
): OfferExtract {
  const MONEY = /[¥￥]\s*(\d+(?:\.\d{1,6})?)(\s*[-－~～—至]\s*[¥￥]?\s*\d)?/;
  /** Suppliers sell in pieces, pairs, rolls, trays and much else. */
  const MINIMUM = /(?<![\d.])(\d+)(?:\s*[-－~～]\s*\d+)?\s*(?![元天年月日时小折])[\u4e00-\u9fff]/;
  /** Prices that a buyer of many pieces doesn't get. */
  const OTHER_PRICES = /新人|预估|首件|优惠|券后/;
  const LONGEST_DESCRIPTION = 5_000_000;
  const STATE_LEVELS = 5;

  const all = (selector: string, within: ParentNode = document) => [...within.querySelectorAll(selector)];
  const clean = (text: unknown) =>
    String(text ?? '')
      .replace(/\s+/g, ' ')
      .trim();
  const textOf = (selector: string, within: ParentNode | null = document) =>
    clean(within?.querySelector(selector)?.textContent);
  const list = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : []);
  const withoutRepeats = (links: (string | null)[]) => [...new Set(links.filter(link => link !== null))];

  /** Null also for a range, such as “¥9.80-15.90”: nobody knows which SKU has which price. */
  function moneyIn(element: Element | null | undefined): number | null {
    const [, amount, isRange] = (element && MONEY.exec(figuresIn(element))) ?? [];
    return amount === undefined || isRange ? null : Number(amount);
  }

  function picture(address: unknown, base = location.href): string | null {
    const url = typeof address === 'string' && address !== '' ? URL.parse(address, base) : null;
    return url?.protocol === 'https:' && url.host === pictures ? url.href : null;
  }
  /** Until a picture is scrolled into view, another one may stand in its place. */
  function pictureOf(element: Element | null): string | null {
    const { currentSrc, src } = (element ?? {}) as Partial<HTMLImageElement>;
    return picture(currentSrc) ?? picture(src) ?? picture(element?.getAttribute('data-src'));
  }
  function backgroundOf(element: Element): string | null {
    const [, , address] = /^url\((["']?)(.*?)\1\)/.exec(getComputedStyle(element).backgroundImage) ?? [];
    return picture(address);
  }
  const picturesOf = (selector: string) =>
    withoutRepeats(all(selector).map(element => pictureOf(element) ?? backgroundOf(element)));

  /** Some texts in the page's state are written as HTML. */
  function parts(html: unknown): string[] {
    const decoder = document.createElement('textarea');
    decoder.innerHTML = String(html ?? '');
    return decoder.value.split(/[>;]/).map(clean).filter(Boolean);
  }

  function readTiers(): OfferExtract['tiers'] {
    return all('#mainPrice .price-component').flatMap(component => {
      const caption = component.querySelector('p');
      const label = clean(caption?.textContent);
      const min = Number(caption && MINIMUM.exec(figuresIn(caption))?.[1]);
      // The two ends of a range may stand in elements of their own.
      const price = moneyIn(component) && moneyIn(component.querySelector('.price-info'));
      if (!min || !price || OTHER_PRICES.test(clean(component.textContent))) return [];
      return [{ min, price, label }];
    });
  }

  function readShipping(): Pick<OfferExtract, 'shipping_fee' | 'shipping_label' | 'origin'> {
    const services = document.querySelector('#shippingServices');
    const text = clean(services?.textContent);
    const origin = /^(.{2,20}?)送至/.exec(text)?.[1]?.trim() ?? null;
    const { fee, isLeast } = (services && shippingIn(figuresIn(services))) ?? {};
    if (fee === undefined) return { shipping_fee: null, shipping_label: null, origin };
    if (isLeast)
      return { shipping_fee: null, shipping_label: `1688 页面运费，¥${fee} 起，请核对实际运费`, origin };
    const label = fee === '0' ? '显示包邮' : `运费，¥${fee}`;
    return { shipping_fee: Number(fee), shipping_label: `1688 页面${label}，随收货地址变化`, origin };
  }

  function findState(): PageState | undefined {
    const element = document.querySelector('#skuSelection');
    const key = Object.getOwnPropertyNames(element ?? {}).find(name => name.startsWith('__reactFiber'));
    let holder = key && (element as unknown as Record<string, StateHolder | undefined>)[key];
    for (let level = 0; holder && level <= STATE_LEVELS; level += 1) {
      const params = holder.memoizedProps?.dataManager?.params;
      if (params?.skuItems) return params;
      holder = holder.return;
    }
    return undefined;
  }

  /** The SKUs that the page shows. Of some dimensions, it shows only those of the selected value. */
  function readShownSkus(): { skus: OfferSku[]; hasAll: boolean } {
    const dimensions = all('#skuSelection .feature-item');
    const selected: OfferSku['specs'] = [];
    let hasAll = true;
    for (const dimension of dimensions) {
      if (dimension.querySelector('.expand-view-item')) continue;
      const filter = '.transverse-filter';
      const value = textOf(
        `${filter} .active, ${filter} .selected, ${filter} [aria-selected="true"]`,
        dimension,
      );
      const choices = ['button', '.filter-item', '.sku-item'].map(
        choice => all(`${filter} ${choice}`, dimension).length,
      );
      if (value) selected.push({ name: textOf('h3', dimension) || null, value });
      if (!value || Math.max(...choices) > 1) hasAll = false;
    }
    const rows = all('#skuSelection .expand-view-item');
    // With rows in two dimensions, nobody knows what their combinations cost.
    if (new Set(rows.map(row => row.closest('.feature-item'))).size > 1) hasAll = false;

    const skus = rows.map((row, index): OfferSku => {
      const name = textOf('h3', row.closest('.feature-item')) || null;
      const price = moneyIn(
        all('.item-price-stock', row).find(({ textContent }) => /[¥￥]/.test(textContent ?? '')),
      );
      return {
        id: row.getAttribute('data-sku-id') ?? String(index + 1),
        specs: [...selected, { name, value: textOf('.item-label', row) }],
        price,
        dropship_price: null,
        tiers: price !== null && tiers[0] ? [{ min: tiers[0].min, price }] : [],
        image: pictureOf(row.querySelector('img')),
      };
    });
    const named = skus.filter(({ specs }) => specs.every(({ value }) => value !== ''));
    // The page tells only one such price. It can't be that of SKUs that cost more than others, or may do so.
    const [price, ...others] = new Set(named.map(({ price }) => price));
    if (dimensions.length === 1 && others.length === 0 && (price ?? tiers[0]))
      for (const sku of named) sku.dropship_price = dropshipPrice;
    return { skus: named, hasAll };
  }

  function readStateSkus(state: PageState, items: StateSku[], shown: OfferSku[]): OfferSku[] {
    const features = list(state.featureItems);
    const headings = all('#skuSelection .feature-item').map(dimension => textOf('h3', dimension));
    const joined = (specs: OfferSku['specs']) => specs.map(({ value }) => value).join(';');

    function priceOf({ price }: StateSku, match: OfferSku | undefined): number | null {
      const text = clean(price);
      if (text === '') return match?.price ?? null;
      // Of anything else, such as true or "0x10", a number could be made as well.
      return /^\d+(?:\.\d+)?$/.test(text) ? Number(text) : null;
    }
    function productPicture(address: unknown): string | null {
      const isInFolder = typeof address === 'string' && address.startsWith('img/');
      return picture(address, isInFolder ? `https://${pictures}/` : undefined);
    }

    return items.map((item, index) => {
      const properties = list(item.threeSaleProp);
      const specs =
        properties.length > 0
          ? properties.map(({ name, value }) => ({ name: clean(name) || null, value: clean(value) }))
          : parts(item.specAttrs).map((value, position) => ({
              name: clean(features[position]?.featureName) || headings[position] || null,
              value,
            }));
      const values = joined(specs);
      const match = shown.find(sku => joined(sku.specs) === values);
      const price = priceOf(item, match);
      const ownPicture = properties
        .flatMap(({ imageUrl, valueImageUrl, extSalePropImageUrl }) => [
          imageUrl,
          valueImageUrl,
          extSalePropImageUrl,
        ])
        .map(productPicture)
        .find(found => found !== null);
      const feature = features
        .flatMap(({ dataList }) => list(dataList))
        .find(({ label }) => parts(label).join(';') === values);
      const min = Number(state.saleOptions?.beginAmount) || tiers[0]?.min || 1;
      return {
        id: clean(item.skuId) || clean(item.specId) || String(index + 1),
        specs,
        price,
        dropship_price: null,
        tiers: price === null ? [] : [{ min, price }],
        image: ownPicture ?? productPicture(feature?.imageUrl) ?? match?.image ?? null,
      };
    });
  }

  function haveSpecs(skus: OfferSku[]): boolean {
    // A product that is sold in one form only has none.
    return skus.every(
      ({ specs }) => (specs.length > 0 || skus.length === 1) && specs.every(({ value }) => value),
    );
  }

  function readAttributes(): OfferExtract['attributes'] {
    const rows = [
      '#productAttributes .cpv-attr-item',
      '.module-od-attributes .attribute-item',
      '.module-od-product-attributes .attribute-item',
      '.offer-attributes .attribute-item',
    ];
    const attributes = all(rows.join(',')).map(row => ({
      name: textOf('.name,.attribute-name,.cpv-attr-label', row),
      value: textOf('.value,.attribute-value,.cpv-attr-value', row),
    }));
    for (const cell of all('#productAttributes tr > th + td')) {
      const [name, value] = [clean(cell.previousElementSibling?.textContent), clean(cell.textContent)];
      if (!attributes.some(known => known.name === name && known.value === value))
        attributes.push({ name, value });
    }
    return attributes.filter(({ name, value }) => name && value);
  }

  function readDetailPictures(): string[] {
    const shown = picturesOf(
      [
        '#description img',
        '.module-od-description img',
        '.offer-description img',
        '[data-module="od_product_description"] img',
        '[data-module="od_description"] img',
      ].join(','),
    );
    const { content } = Object((window as { offer_details?: unknown }).offer_details);
    if (typeof content !== 'string' || content.length >= LONGEST_DESCRIPTION) return shown;
    const tags = content.matchAll(/<img\b[^>]*?\ssrc\s*=\s*(["'])(.*?)\1/gi);
    return withoutRepeats([
      ...shown,
      ...[...tags].map(([, , link]) => picture(link?.replaceAll('&amp;', '&'))),
    ]);
  }

  const tiers = readTiers();
  const dropship = all('#consign .od-consign-info p').find(line => clean(line.textContent).startsWith('1件'));
  const dropshipPrice = moneyIn(dropship?.querySelector('.item-price'));

  const shown = readShownSkus();
  const state = findState();
  const items = list(state?.skuItems);
  const skus = state && items.length > 0 ? readStateSkus(state, items, shown.skus) : shown.skus;
  const isComplete = items.length > 0 ? haveSpecs(skus) : shown.hasAll;

  const id =
    /\/offer\/(\d+)\.html$/.exec(location.pathname)?.[1] ??
    /^\d+$/.exec(document.querySelector('[data-offerid]')?.getAttribute('data-offerid') ?? '')?.[0];
  const found = {
    id: id ?? null,
    url: location.href,
    title: textOf('#productTitle .title-content h1,.title-content h1') || null,
    supplier: textOf('.winport-title h1,.winport-title .company-name') || null,
    category: textOf('.offer-breadcrumb,.detail-breadcrumb') || null,
    attributes: readAttributes(),
    skus,
    tiers,
    dropship_price: dropshipPrice,
    dropship_label: clean(dropship?.textContent) || null,
    ...readShipping(),
    images: {
      primary: picturesOf(
        [
          '#gallery .od-picture-gallery-list li',
          '.module-od-gallery img',
          '[data-module="od_gallery"] .thumbnail img',
        ].join(','),
      ),
      detail: readDetailPictures(),
      sku: withoutRepeats(skus.map(({ image }) => image)),
    },
    sku_matrix_complete: isComplete,
  };
  const gaps: Record<OfferGap, boolean> = {
    title: found.title === null,
    supplier: found.supplier === null,
    category: found.category === null,
    shipping_fee: found.shipping_fee === null,
    skus: skus.length === 0,
    sku_matrix: !isComplete,
    primary_images: found.images.primary.length === 0,
    detail_images: found.images.detail.length === 0,
    attributes: found.attributes.length === 0,
  };
  return { ...found, missing: (Object.keys(gaps) as OfferGap[]).filter(gap => gaps[gap]) };
}
