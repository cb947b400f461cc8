import sharp from 'sharp';
export async function standardize({
  bytes,
  width = 1024,
  height = 1024,
  version = 1,
  presentation,
}: any): Promise<any> {
  const image = await sharp(bytes)
    .resize(width, height, { fit: 'contain', background: '#fff' })
    .png()
    .toBuffer();
  return {
    bytes: image,
    transform: { version, text_policy: 'x', background: '#ffffff', presentation },
    analysis: { subject_rect: { x: 64, y: 64, width: 896, height: 896 } },
  };
}
