/** What drawing pages do with pictures. */
export type PictureTools = ReturnType<typeof pictureTools>;

export default function pictureTools() {
  /** An empty page of the picture, and the pen for it. */
  function newCanvas(width: number, height: number, background?: string) {
    const canvas = Object.assign(document.createElement('canvas'), { width, height });
    const pen = canvas.getContext('2d');
    if (!pen) throw new Error('浏览器不能绘图');
    if (background) {
      pen.fillStyle = background;
      pen.fillRect(0, 0, width, height);
    }
    return { canvas, pen };
  }

  /** A picture from its bytes, in Base64. */
  async function loadPicture(base64: string, type = 'image/png'): Promise<HTMLImageElement> {
    const picture = new Image();
    picture.src = `data:${type};base64,${base64}`;
    await picture.decode();
    return picture;
  }

  return { newCanvas, loadPicture };
}
