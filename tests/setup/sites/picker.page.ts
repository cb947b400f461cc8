/** A product whose page embeds no data. Buyers see a price only after they have chosen a SKU. */
export interface PickerProduct {
  name: string;
  groups: { name: string; values: string[] }[];
  /** The picker is already open, with the first value of each group selected. */
  isOpen?: boolean;
  soldOut?: string;
  /** What happens to the price after a choice, besides that it comes late. */
  price?: 'flickers once' | 'never settles' | 'comes very late';
  /** What happens after the first choice. */
  afterwards?: 'offers more' | 'leaves';
  /** How many buttons open a picker. */
  entries?: number;
  pictureHost?: string;
}

/** What the page's script gets. */
export interface PickerPage extends PickerProduct {
  /** By the position of the SKU. The first group's values change last. */
  prices: string[];
  /** By the first group's values. */
  pictures: string[];
}

/** Lets a buyer choose a SKU. Only real clicks count, and a second click on a value takes it back. */
export default function playPicker(product: PickerPage): void {
  const SELECTED = 'hr353bdX';
  const OPENING_MS = 300;
  const PRICE_DELAY_MS = product.price === 'comes very late' ? 3000 : 300;
  const FLICKER_MS = 2800;

  const find = (selector: string) => document.querySelector(selector) as HTMLElement;
  const all = (selector: string, within: ParentNode = document) =>
    [...within.querySelectorAll(selector)] as HTMLElement[];
  const cover = find('.m4HArFRm');
  const top = find('.top');
  const list = find('.list');
  const content = [...list.children];
  const price = find('.ujEqGzEB');
  const selection = find('.Mbx2m60G');
  const groups = all('.s1O5M5fO');
  let timer: ReturnType<typeof setTimeout> | undefined;

  function selected(): number[] {
    return groups.map(group =>
      all('[role=button]', group).findIndex(({ className }) => className === SELECTED),
    );
  }

  function showPrice(): void {
    const chosen = selected();
    top.removeAttribute('aria-busy');
    if (chosen.includes(-1)) return;
    const sku = chosen.reduce(
      (position, value, group) => position * (product.groups[group]?.values.length ?? 0) + value,
      0,
    );
    price.textContent = `¥${product.prices[sku]}`;
    find('.top img').setAttribute('src', product.pictures[chosen[0] ?? 0] ?? '');
    if (product.price === 'never settles')
      timer = setTimeout(() => {
        price.textContent = '¥1.00';
        timer = setTimeout(showPrice, 200);
      }, 200);
  }

  function showSelection(): void {
    const values = selected().flatMap((value, group) => product.groups[group]?.values[value] ?? []);
    selection.textContent = values.length === groups.length ? `已选：${values.join(' ')}` : '请选择规格';
    clearTimeout(timer);
    if (product.price === 'flickers once') {
      // The price of the product, until that of the SKU has arrived.
      price.textContent = '¥1.00';
      timer = setTimeout(showPrice, FLICKER_MS);
      return;
    }
    top.setAttribute('aria-busy', 'true');
    timer = setTimeout(showPrice, PRICE_DELAY_MS);
  }

  function choose(option: HTMLElement, group: HTMLElement): void {
    for (const other of all('[role=button]', group))
      other.className = other === option && option.className !== SELECTED ? SELECTED : '';
    showSelection();
    if (product.afterwards === 'leaves') location.search = '?goods_id=700000000001';
    if (product.afterwards === 'offers more') {
      const more = option.cloneNode(true) as HTMLElement;
      more.className = '';
      more.setAttribute('aria-label', '新款');
      group.append(more);
    }
  }

  for (const entry of all('.AANc1tSj [role=button]'))
    entry.addEventListener('click', event => {
      if (!event.isTrusted) return;
      cover.hidden = false;
      setTimeout(() => list.replaceChildren(...content), OPENING_MS);
    });
  cover.addEventListener('click', event => {
    if (event.isTrusted && event.target === cover) cover.hidden = true;
  });
  for (const group of groups)
    for (const option of all('[role=button]', group)) {
      if (option.textContent === product.soldOut) option.setAttribute('aria-disabled', 'true');
      option.addEventListener('click', event => {
        if (event.isTrusted && !option.hasAttribute('aria-disabled')) choose(option, group);
      });
    }
  if (product.isOpen) {
    cover.hidden = false;
    for (const group of groups) all('[role=button]', group)[0]?.classList.add(SELECTED);
  } else {
    list.replaceChildren();
  }
  showSelection();
}
