import type { SubjectTools } from './subjects.page.ts';

/** What drawing pages do with pictures. */
export type PictureTools = ReturnType<typeof pictureTools> & SubjectTools;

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

  return { newCanvas, loadPicture };
}
