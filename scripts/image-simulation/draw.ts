import { fileURLToPath } from 'node:url';
import sharp from 'sharp';

/** Draws the test image anew. Needs the font that its drawing names. */
const file = (name: string) => fileURLToPath(new URL(name, import.meta.url));
await sharp(file('input.svg'))
  .resize(2048, 2048)
  .png({ palette: true, colours: 64, dither: 0, effort: 10 })
  .toFile(file('input.png'));
