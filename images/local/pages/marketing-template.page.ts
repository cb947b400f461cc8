/*
 * Draws a square image, 1024 pixels on a side, and returns it as a data URL with the rectangles of
 * what it shows. The texts are measured first: title and subtitle take their heights from the top,
 * footer, labels and card photos from the bottom, and the product gets what is left between them.
 * Larger card photos therefore mean a smaller product, and that balance is settled before any box
 * is painted. A text that doesn't fit, or a product that would be too small, ends in a refusal.
 */
import type { Rect, StoreStyleVisual } from '../../../contract/store-styles.ts';
import type { ColorTools, Palette } from './colors.page.ts';
import type { PictureTools } from './pictures.page.ts';
import type { ProductTools, ShownProduct } from './products.page.ts';
import type { FittedText, TextTools } from './texts.page.ts';

/** A marketing image: title and subtitle, the product, and below it three photos that each show one thing. */
export interface TemplateDrawing {
  /** The photo of the product, in Base64. */
  photo: string;
  cards: { card_id: string; photo: string; label: string }[];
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
  /** The sides of the cards' photos, and how much of the image the product should fill beside them. */
  const CARD_SIDES = [220, 190, 160, 130, 100];
  const USUAL_SHARE = 0.38;

  const { canvas, pen } = newCanvas(SIZE, SIZE, style.background);
  const product = await loadProduct(photo, {});
  const { isFramed } = product;
  const { grounds, ink, quiet } = paletteOf(product.picture);
  const [strong, pale] = grounds as [Palette['grounds'][number], Palette['grounds'][number]];

  const fitted = {
    title: fit(title, { width: TEXT_WIDTH, height: 150, sizes: [88, 44], weight: 700, leading: 1.2 }),
    subtitle: fit(subtitle, { width: TEXT_WIDTH, height: 90, sizes: [42, 28] }),
    footer: fit(footer, { width: TEXT_WIDTH, height: 72, sizes: [32, 24] }),
  };
  const labels = fitLabels();
  // The tallest label sets the height of the row, so that all labels start level. This needs at
  // least one card, as the maximum of nothing is -Infinity.
  const labelHeight = Math.max(...labels.map(({ height }) => height));
  const titleTop = SAFE + 8;
  const subtitleTop = titleTop + fitted.title.height + 16;
  const textEnd = subtitleTop + fitted.subtitle.height;
  // From here the layout is stacked upwards. With a footer 40 high and labels 55 high, the footer
  // starts at 932, the labels at 849, and the photos end at 835.
  const footerTop = SIZE - EDGE - GAP - fitted.footer.height;
  const labelTop = footerTop - GAP - labelHeight;
  const cardEnd = labelTop - 14;
  // Has to come after textEnd and cardEnd are set, because the room for the product lies between
  // them.
  const { place, side } = arrange();

  const groundTop = cardEnd - side - GAP;
  const ground = { x: EDGE, y: groundTop, width: SIZE - 2 * EDGE, height: SIZE - EDGE - groundTop };
  // A framed product gets a second ground that reaches up behind the texts. It is painted first,
  // since the strong ground has to cover its lower part.
  if (isFramed) fillBox(pen, { ...ground, y: EDGE, height: ground.width }, pale.color, CORNER);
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
    // With a safe margin of 64, a column is about 282.7 wide, and the middles are at about 205,
    // 512 and 819.
    const middle = SAFE + CARD_WIDTH / 2 + index * (CARD_WIDTH + CARD_GAP);
    const frame = { x: Math.round(middle - side / 2), y: cardEnd - side, width: side, height: side };
    drawSquare(await loadProduct(card.photo, { region: [0, 0, 1, 1] }), frame);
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

  /** All in letters of one size. */
  function fitLabels(): FittedText[] {
    const place = { width: CARD_WIDTH, height: 84, weight: 700, leading: 1.25 };
    // Each label is first fitted alone, and the smallest result becomes the upper limit for all:
    // 44, 36 and 30 give 30.
    const sizes = cards.map(({ label }) => fit(label, { ...place, sizes: [44, 24] }).size);
    const size = Math.min(...sizes);
    return cards.map(({ label }) => fit(label, { ...place, sizes: [size, 24] }));
  }

  function arrange(): { place: Rect; side: number } {
    const choices = CARD_SIDES.map(side => ({ side, place: placeAbove(cardEnd - side - GAP) }));
    const shareOf = ({ place }: (typeof choices)[number]) => Math.max(place.width, place.height) / SIZE;
    const { min } = style.subject_ratio;
    // The largest card photos that leave the product 0.38 of the image win, or the style's minimum
    // if that is higher. If none do, the smallest photos are taken, and then the minimum alone
    // decides: a share of 0.34 passes with a minimum of 0.3 and is refused with 0.36.
    const choice = choices.find(choice => shareOf(choice) >= Math.max(min, USUAL_SHARE)) ?? choices.at(-1);
    if (!choice || shareOf(choice) < min) throw refusal('layout_overlap');
    return choice;
  }

  function placeAbove(end: number): Rect {
    const margin = Math.max(SAFE, Math.ceil(style.safe_margin_ratio * SIZE));
    const y = textEnd + GAP;
    // Limits both sides of the product, however much room there is.
    const largest = style.subject_ratio.max * SIZE;
    return placeIn(
      product,
      { x: margin, y, width: SIZE - 2 * margin, height: end - GAP - y },
      { width: largest, height: largest },
    );
  }

  /** The middle of what a photo shows. */
  function drawSquare(photo: ShownProduct, place: Rect): void {
    const { x, y, width, height } = partFor(photo, place);
    // The part may come back wider or higher than a square, and would be distorted in a square
    // frame. Of 300 by 200, the middle 200 are kept, starting 50 further right.
    const side = Math.min(width, height);
    const middle = {
      x: Math.round(x + (width - side) / 2),
      y: Math.round(y + (height - side) / 2),
      width: side,
      height: side,
    };
    drawPart(pen, photo, middle, place, CARD_CORNER);
  }
}
