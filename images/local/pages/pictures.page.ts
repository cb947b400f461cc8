import type { Rect } from '../../../contract/images/store-styles.ts';

/** What drawing pages do with pictures. */
export type PictureTools = ReturnType<typeof pictureTools>;

export default function pictureTools() {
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
    picture.src = `data:image/*;base64,${base64}`;
    await picture.decode();
    return picture;
  }

  function fillBox(
    pen: CanvasRenderingContext2D,
    { x, y, width, height }: Rect,
    color: string,
    corner: number,
    opacity = 1,
  ): void {
    pen.globalAlpha = opacity;
    pen.fillStyle = color;
    pen.beginPath();
    pen.roundRect(x, y, width, height, corner);
    pen.fill();
    pen.globalAlpha = 1;
  }

  /** Why an image can't be drawn. The host may have a better message for the reason. */
  function refusal(reason: string, message = reason): Error {
    return Object.assign(new Error(message), { details: { reason } });
  }

  return { newCanvas, loadPicture, fillBox, refusal };
}
