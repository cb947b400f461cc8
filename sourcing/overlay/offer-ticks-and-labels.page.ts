import type { Filters, OfferLabel } from './in-page.ts';

interface Surroundings {
  /** What the page shows of each offer, by the offer's id. */
  cards(): Map<string, { card: Element }>;
  /** Whether the overlay has added this element. */
  isOurs(element: Element): boolean;
  onTick(count: number): void;
}

interface OfferLabels {
  /** Keeps the ticks of offers that are still there. */
  show(labels: OfferLabel[]): void;
  filter(filters: Filters): void;
  /** Puts each label on its card, wherever that is now. */
  place(): void;
  /** Ticks those that match, until this many are ticked. Those that have a plan already come last. */
  tickAll(most: number): void;
  /** The links of the ticked offers. */
  ticked(): string[];
}

interface Area {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

interface LabelBox {
  label: OfferLabel;
  box: HTMLElement;
  /** As large as the card. The box may show only a part of it. */
  whole: HTMLElement;
  tick: HTMLInputElement;
  text: HTMLElement;
}

export default function offerLabels(layer: HTMLElement, surroundings: Surroundings): OfferLabels {
  const LEAST_WIDTH = 120;
  const LEAST_HEIGHT = 36;
  /** Of a ticked card, around it. */
  const FRAME = 2;
  /** Where a label is, below the top of its card. */
  const LABEL_HEIGHT = 50;
  /** What reaches so far beyond a card isn't a part of it. */
  const BEYOND = 40;

  const boxes = new Map<string, LabelBox>();
  const ticked = new Set<string>();
  let filters: Filters | undefined;
  let cards = surroundings.cards();
  /** Where the cards were when the labels were placed. */
  let placed = '';
  /** Whether an element cuts off what reaches beyond it. */
  let cutting = new Map<Element, boolean>();

  function add(label: OfferLabel): LabelBox {
    const box = document.createElement('div');
    const whole = document.createElement('div');
    const text = document.createElement('div');
    const caption = document.createElement('label');
    const tick = document.createElement('input');
    tick.type = 'checkbox';
    tick.className = 'tick';
    tick.dataset.offerUrl = label.link;
    tick.addEventListener('change', () => {
      if (!ticked.delete(label.id)) ticked.add(label.id);
      draw();
    });
    box.className = 'box';
    box.dataset.offerId = label.id;
    whole.className = 'card';
    text.className = 'facts';
    caption.className = 'label';
    caption.append(tick, text);
    whole.append(caption);
    box.append(whole);
    layer.append(box);
    return { label, box, whole, tick, text };
  }

  function write({ text, label }: LabelBox): void {
    const facts = label.facts.flatMap(({ text, kind }, index) => {
      const fact = document.createElement('span');
      fact.className = `fact ${kind ?? ''}`;
      fact.textContent = text;
      return index === 0 ? [fact] : [' · ', fact];
    });
    text.replaceChildren(...facts);
  }

  function isWanted({ dropship, estimated_price: price, shipping_hours: hours }: OfferLabel): boolean {
    if (!filters) return true;
    const { onlyDropship, minPrice, maxPrice, shippingHours } = filters;
    return (
      (!onlyDropship || dropship) &&
      (minPrice === null || (price !== null && price >= minPrice)) &&
      (maxPrice === null || (price !== null && price <= maxPrice)) &&
      (shippingHours === null || (hours !== null && hours <= shippingHours))
    );
  }

  function draw(): void {
    for (const [id, { label, whole, tick }] of boxes) {
      const isOut = !isWanted(label);
      if (isOut) ticked.delete(id);
      tick.disabled = isOut;
      tick.checked = ticked.has(id);
      whole.classList.toggle('out', isOut);
      whole.classList.toggle('ticked', tick.checked);
    }
    surroundings.onTick(ticked.size);
  }

  /** When no card has moved, what lies over them is only looked for with the next labels. */
  function place({ isNew = false } = {}): void {
    if (!layer.isConnected || boxes.size === 0) return;
    // Pages put new elements in place of old ones.
    if ([...boxes.keys()].some(id => !cards.get(id)?.card.isConnected)) cards = surroundings.cards();
    const areas = Array.from(boxes.keys(), areaOf);
    const places = JSON.stringify(areas);
    if (places === placed && !isNew) return;
    placed = places;

    const origin = layer.getBoundingClientRect();
    const shown = Array.from(boxes.keys(), (id, index) => shownOf(id, areas[index] ?? null));
    for (const [index, { box, whole }] of [...boxes.values()].entries()) {
      const [area, part] = [areas[index], shown[index]];
      box.hidden = !part || part.right <= part.left || part.bottom <= part.top;
      if (!area || !part || box.hidden) continue;
      put(box, part, origin);
      put(whole, area, part);
    }
  }

  /** Of the card, with its frame. Null while the page hides it. */
  function areaOf(id: string): Area | null {
    const { left, top, width, height } = cards.get(id)?.card.getBoundingClientRect() ?? new DOMRect();
    if (width === 0) return null;
    return {
      left: left - FRAME,
      top: top - FRAME,
      right: left + Math.max(width, LEAST_WIDTH) + FRAME,
      bottom: top + Math.max(height, LEAST_HEIGHT) + FRAME,
    };
  }

  function put(element: HTMLElement, area: Area, origin: { left: number; top: number }): void {
    element.style.translate = `${area.left - origin.left}px ${area.top - origin.top}px`;
    element.style.width = `${area.right - area.left}px`;
    element.style.height = `${area.bottom - area.top}px`;
  }

  /** The part of a card that one sees: not what has been scrolled out of a frame, or under the page's header. */
  function shownOf(id: string, whole: Area | null): Area | null {
    const card = cards.get(id)?.card;
    if (!card || !whole) return null;
    let shown = whole;
    for (let frame = card.parentElement; frame && frame !== document.body; frame = frame.parentElement) {
      if (!isCutting(frame)) continue;
      const { left, top, right, bottom } = frame.getBoundingClientRect();
      shown = {
        left: Math.max(shown.left, left),
        top: Math.max(shown.top, top),
        right: Math.min(shown.right, right),
        bottom: Math.min(shown.bottom, bottom),
      };
    }
    for (const cover of coversOf(card, shown)) shown = without(shown, cover);
    return shown;
  }

  function isCutting(frame: Element): boolean {
    const known = cutting.get(frame);
    if (known !== undefined) return known;
    const { overflowX, overflowY } = getComputedStyle(frame);
    const isCut = overflowX !== 'visible' || overflowY !== 'visible';
    cutting.set(frame, isCut);
    return isCut;
  }

  /** What lies over a card, such as the page's header or an open menu. The outermost first. */
  function coversOf(card: Element, { left, top, right, bottom }: Area): Area[] {
    const covers = new Set<Element>();
    const middle = (left + right) / 2;
    const points = [
      [middle, Math.max(top, 0) + 4],
      [left + 8, top + LABEL_HEIGHT / 2],
      [right - 8, top + LABEL_HEIGHT / 2],
      [middle, Math.min(bottom, innerHeight) - 4],
    ] as const;
    for (const [x, y] of points) {
      const shown = document.elementsFromPoint(x, y).find(element => !surroundings.isOurs(element));
      const over: Element[] = [];
      for (
        let element = shown;
        element && !element.contains(card);
        element = element.parentElement ?? undefined
      ) {
        if (card.contains(element)) break;
        over.unshift(element);
      }
      for (const element of over) if (isCover(element, card)) covers.add(element);
    }
    return Array.from(covers, element => element.getBoundingClientRect());
  }

  function isCover(element: Element, card: Element): boolean {
    const { position } = getComputedStyle(element);
    if (position === 'static') return false;
    if (position === 'fixed' || position === 'sticky') return true;
    // The shop's own marks on a card may stand beside it.
    const [one, other] = [element.getBoundingClientRect(), card.getBoundingClientRect()];
    const beyond = [
      other.left - one.left,
      other.top - one.top,
      one.right - other.right,
      one.bottom - other.bottom,
    ];
    return Math.max(...beyond) > BEYOND;
  }

  /** The largest part of an area beside what covers it. */
  function without(area: Area, cover: Area): Area {
    const isApart =
      cover.left >= area.right ||
      cover.right <= area.left ||
      cover.top >= area.bottom ||
      cover.bottom <= area.top;
    if (isApart) return area;
    const size = ({ left, top, right, bottom }: Area) =>
      Math.max(0, right - left) * Math.max(0, bottom - top);
    return [
      { ...area, top: cover.bottom },
      { ...area, bottom: cover.top },
      { ...area, left: cover.right },
      { ...area, right: cover.left },
    ].reduce((best, part) => (size(part) > size(best) ? part : best));
  }

  let isPlacing = false;
  function placeSoon(): void {
    if (isPlacing) return;
    isPlacing = true;
    requestAnimationFrame(() => {
      isPlacing = false;
      place();
    });
  }
  // Also when an element of the page scrolls.
  addEventListener('scroll', placeSoon, { capture: true, passive: true });
  addEventListener('resize', placeSoon);

  return {
    show(labels) {
      cards = surroundings.cards();
      cutting = new Map();
      const ids = new Set(labels.map(({ id }) => id));
      for (const [id, { box }] of boxes) {
        if (ids.has(id)) continue;
        box.remove();
        boxes.delete(id);
        ticked.delete(id);
      }
      for (const label of labels) {
        const known = boxes.get(label.id);
        const labelBox = known ?? add(label);
        const isNews = !known || JSON.stringify(known.label) !== JSON.stringify(label);
        labelBox.label = label;
        boxes.set(label.id, labelBox);
        if (isNews) write(labelBox);
      }
      draw();
      place({ isNew: true });
    },
    filter(chosen) {
      filters = chosen;
      draw();
    },
    place: () => place(),
    tickAll(most) {
      const hasPlan = ({ facts }: OfferLabel) => facts.some(({ kind }) => kind === 'generated');
      const wanted = Array.from(boxes.values(), ({ label }) => label).filter(isWanted);
      const inOrder = wanted.toSorted((one, other) => Number(hasPlan(one)) - Number(hasPlan(other)));
      for (const { id } of inOrder) if (ticked.size < most) ticked.add(id);
      draw();
    },
    ticked: () =>
      [...boxes.values()].filter(({ label }) => ticked.has(label.id)).map(({ label }) => label.link),
  };
}
