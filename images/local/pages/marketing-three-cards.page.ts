import type { Rect, StoreStyleVisual } from '../../../contract/images/store-styles.ts';
import type { ColorTools, Palette } from './colors.page.ts';
import type { FittedText, TextTools } from './fonts-and-line-breaks.page.ts';
import type { PictureTools } from './pictures.page.ts';
import type { ProductTools, ShownProduct } from './product-placement.page.ts';

/** A marketing image: title and subtitle, the product, and below it three photos that each show one thing. */
export interface TemplateDrawing {
  /** The photo of the product, in Base64. */
  photo: string;
  /** A scene shows neither the product nor anything else that matters: any part of it will do. */
  cards: { card_id: string; photo: string; isScene: boolean; label: string }[];
  title: string;
  subtitle: string;
  footer: string;
  /** No text is nearer to the edge. */
  safe_margin: number;
  style: StoreStyleVisual;
}

export default async function drawTemplate(
  { photo, cards, title, subtitle, footer, safe_margin: SAFE, style }: TemplateDrawing,
  tools: PictureTools & ProductTools & TextTools & ColorTools,
) {
  const { newCanvas, fillBox, refusal, fitText, writeText, paletteOf } = tools;
  const { loadProduct, partFor, placeIn, drawPart } = tools;
  const SIZE = 1024;
  const MIDDLE = SIZE / 2;
  const TEXT_WIDTH = SIZE - 2 * SAFE;
  /** What is left of the background around the coloured ground. */
  const EDGE = 24;
  const CORNER = 48;
  const GAP = 28;
  const CARD_GAP = 24;
  const CARD_WIDTH = (TEXT_WIDTH - 2 * CARD_GAP) / 3;
  const CARD_CORNER = 20;
  /** The heights of the cards' photos, and how much of the image the product should fill beside them. */
  const CARD_HEIGHTS = [230, 210, 190, 170];
  const USUAL_SHARE = 0.37;
  /** Only for stores that want a large product: on a phone, nobody sees what such a photo shows. */
  const SMALL_CARDS = [150, 130, 110, 90];
  /** As much of the height of a photo is seen in a wide frame. */
  const LEAST_SEEN = 0.85;
  /** A label in one line leaves more room for the pictures, down to letters of this size. */
  const SMALLEST_LINE = 30;

  const { canvas, pen } = newCanvas(SIZE, SIZE, style.background);
  const product = await loadProduct(photo, {});
  const { isFramed, isPale } = product;
  const photos = await Promise.all(cards.map(loadCard));
  const { grounds, ink, quiet } = paletteOf(product.picture);
  const [strong, pale] = grounds as [Palette['grounds'][number], Palette['grounds'][number]];

  const fitted = {
    title: fit(title, { width: TEXT_WIDTH, height: 150, sizes: [88, 44], weight: 700, leading: 1.2 }),
    subtitle: fit(subtitle, { width: TEXT_WIDTH, height: 90, sizes: [42, 28] }),
    footer: fit(footer, { width: TEXT_WIDTH, height: 72, sizes: [32, 24] }),
  };
  const labels = fitLabels();
  const labelHeight = Math.max(...labels.map(({ height }) => height));
  const titleTop = SAFE + 8;
  const subtitleTop = titleTop + fitted.title.height + 16;
  const textEnd = subtitleTop + fitted.subtitle.height;
  const footerTop = SIZE - EDGE - GAP - fitted.footer.height;
  const labelTop = footerTop - GAP - labelHeight;
  const cardEnd = labelTop - 14;
  const { place, height: cardHeight } = arrange();
  const cardWidth = widthOfCards(cardHeight);

  const groundTop = cardEnd - cardHeight - GAP;
  const ground = { x: EDGE, y: groundTop, width: SIZE - 2 * EDGE, height: SIZE - EDGE - groundTop };
  if (isFramed || isPale) fillBox(pen, { ...ground, y: EDGE, height: ground.width }, pale.color, CORNER);
  fillBox(pen, ground, strong.color, CORNER);
  drawPart(pen, product, partFor(product, place), place, CARD_CORNER);
  const regions = {
    title: writeText(pen, fitted.title, { x: MIDDLE, y: titleTop, color: ink, align: 'center' }),
    subtitle: writeText(pen, fitted.subtitle, {
      x: MIDDLE,
      y: subtitleTop,
      color: quiet,
      align: 'center',
    }),
    footer: writeText(pen, fitted.footer, { x: MIDDLE, y: footerTop, color: strong.quiet, align: 'center' }),
  };
  const card_regions = [];
  for (const [index, card] of cards.entries()) {
    const middle = SAFE + CARD_WIDTH / 2 + index * (CARD_WIDTH + CARD_GAP);
    const x = Math.round(middle - cardWidth / 2);
    const frame = { x, y: cardEnd - cardHeight, width: cardWidth, height: cardHeight };
    drawMiddle(photos[index] as ShownProduct, frame);
    const label = writeText(pen, labels[index] as FittedText, {
      x: middle,
      y: labelTop,
      color: strong.ink,
      align: 'center',
    });
    card_regions.push({ card_id: card.card_id, photo: frame, label });
  }
  return { picture: canvas.toDataURL(), subject_rect: place, regions, card_regions };

  function fit(text: string, place: Parameters<typeof fitText>[2]): FittedText {
    const fitted = fitText(pen, text.trim(), place);
    if (!fitted) throw refusal('text_overflow', text);
    return fitted;
  }

  async function loadCard({ photo, isScene }: TemplateDrawing['cards'][number]): Promise<ShownProduct> {
    const shown = await loadProduct(photo, { region: [0, 0, 1, 1] });
    if (!isScene) return shown;
    const { width, height } = shown.picture;
    const core = { x: 0, y: height / 4, width, height: height / 2 };
    return { ...shown, core, reach: { x: 0, y: 0, width, height }, floor: undefined };
  }

  /** All in letters of one size. */
  function fitLabels(): FittedText[] {
    const usual = { width: CARD_WIDTH, height: 84, sizes: [44, 24], weight: 700, leading: 1.25 } as const;
    const line = { ...usual, height: 44, sizes: [44, SMALLEST_LINE] } as const;
    const place = cards.every(({ label }) => fitText(pen, label.trim(), line)) ? line : usual;
    const size = Math.min(...cards.map(({ label }) => fit(label, place).size));
    return cards.map(({ label }) => fit(label, { ...place, sizes: [size, place.sizes[1]] }));
  }

  function arrange(): { place: Rect; height: number } {
    const { min } = style.subject_ratio;
    const choose = (heights: number[], share: number) =>
      heights
        .map(height => ({ height, place: placeAbove(cardEnd - height - GAP) }))
        .find(({ place }) => Math.max(place.width, place.height) >= share * SIZE);
    const choice =
      choose(CARD_HEIGHTS, Math.max(min, USUAL_SHARE)) ??
      choose([...CARD_HEIGHTS.slice(-1), ...SMALL_CARDS], min);
    if (!choice) throw refusal('layout_overlap');
    return choice;
  }

  /** All cards are as wide as their photos allow. */
  function widthOfCards(height: number): number {
    const proportions = photos.map(({ core, reach }) => reach.width / (core.height * LEAST_SEEN));
    return Math.round(Math.min(CARD_WIDTH, Math.max(height, height * Math.min(...proportions))));
  }

  function placeAbove(end: number): Rect {
    const margin = Math.max(SAFE, Math.ceil(style.safe_margin_ratio * SIZE));
    const y = textEnd + GAP;
    const largest = style.subject_ratio.max * SIZE;
    return placeIn(
      product,
      { x: margin, y, width: SIZE - 2 * margin, height: end - GAP - y },
      { width: largest, height: largest },
    );
  }

  /** The middle of what a photo shows. */
  function drawMiddle(photo: ShownProduct, place: Rect): void {
    const { x, y, ...part } = partFor(photo, place);
    const scale = Math.min(part.width / place.width, part.height / place.height);
    const width = Math.round(place.width * scale);
    const height = Math.round(place.height * scale);
    const middle = {
      x: Math.round(x + (part.width - width) / 2),
      y: Math.round(y + (part.height - height) / 2),
      width,
      height,
    };
    drawPart(pen, photo, middle, place, CARD_CORNER);
  }
}
