import type { Rect } from '../../../contract/store-styles.ts';

/** What drawing pages do with pictures. */
export type PictureTools = ReturnType<typeof pictureTools>;

/** A photo without what is around the product, if that can be told. */
export interface Subject {
  picture: HTMLCanvasElement;
  /**
   * How the product was told from its background: by the photo's transparency, or by white that touches its edge. In any other
   * photo nobody can tell for certain, so all of it is shown.
   */
  bounds_kind: 'alpha_visible' | 'exact_white_nonbackground' | 'conservative_full_frame';
  /** The part of the photo that the picture shows. */
  source_rect: Rect;
}

export default function pictureTools() {
  /** A pixel with less than this can't be seen. */
  const VISIBLE_ALPHA = 8;
  /** Compressed white isn't exactly white. */
  const WHITE = 246;

  function newCanvas(width: number, height: number, background?: string) {
    const canvas = Object.assign(document.createElement('canvas'), { width, height });
    const pen = canvas.getContext('2d', { willReadFrequently: true });
    if (!pen) throw new Error('浏览器不能绘图');
    if (background) {
      pen.fillStyle = background;
      pen.fillRect(0, 0, width, height);
    }
    return { canvas, pen };
  }

  /** A picture from its bytes, in Base64. */
  async function loadPicture(base64: string): Promise<HTMLImageElement> {
    const picture = new Image();
    picture.src = `data:image/png;base64,${base64}`;
    await picture.decode();
    return picture;
  }

  function subjectOf(photo: HTMLImageElement): Subject {
    const { naturalWidth: width, naturalHeight: height } = photo;
    const { canvas, pen } = newCanvas(width, height);
    pen.drawImage(photo, 0, 0);
    const pixels = pen.getImageData(0, 0, width, height);
    const isTransparent = pixels.data.some((value, index) => index % 4 === 3 && value < VISIBLE_ALPHA);
    const bounds_kind = isTransparent
      ? 'alpha_visible'
      : clearWhite(pixels)
        ? 'exact_white_nonbackground'
        : 'conservative_full_frame';
    const source_rect = visiblePart(pixels);
    if (bounds_kind === 'conservative_full_frame') return { picture: canvas, bounds_kind, source_rect };
    pen.putImageData(pixels, 0, 0);
    const { x, y, width: w, height: h } = source_rect;
    const cut = newCanvas(w, h);
    cut.pen.drawImage(canvas, x, y, w, h, 0, 0, w, h);
    return { picture: cut.canvas, bounds_kind, source_rect };
  }

  /** Makes the white around the product transparent. Returns whether there was white at all edges. */
  function clearWhite({ data, width, height }: ImageData): boolean {
    const isWhite = (place: number) =>
      Math.min(data[place * 4] ?? 0, data[place * 4 + 1] ?? 0, data[place * 4 + 2] ?? 0) >= WHITE;
    const edge: number[] = [];
    for (let x = 0; x < width; x += 1) edge.push(x, (height - 1) * width + x);
    for (let y = 0; y < height; y += 1) edge.push(y * width, y * width + width - 1);
    if (edge.filter(isWhite).length < edge.length * 0.9) return false;
    const seen = new Uint8Array(width * height);
    const open = edge.filter(isWhite);
    for (let place = open.pop(); place !== undefined; place = open.pop()) {
      if (seen[place]) continue;
      seen[place] = 1;
      data[place * 4 + 3] = 0;
      const x = place % width;
      if (x > 0 && isWhite(place - 1)) open.push(place - 1);
      if (x < width - 1 && isWhite(place + 1)) open.push(place + 1);
      if (place >= width && isWhite(place - width)) open.push(place - width);
      if (place < width * (height - 1) && isWhite(place + width)) open.push(place + width);
    }
    return true;
  }

  function visiblePart({ data, width, height }: ImageData): Rect {
    let [left, top, right, bottom] = [width, height, -1, -1];
    for (let y = 0; y < height; y += 1)
      for (let x = 0; x < width; x += 1) {
        if ((data[(y * width + x) * 4 + 3] ?? 0) < VISIBLE_ALPHA) continue;
        left = Math.min(left, x);
        right = Math.max(right, x);
        top = Math.min(top, y);
        bottom = Math.max(bottom, y);
      }
    return { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
  }

  return { newCanvas, loadPicture, subjectOf };
}
