import { readFileSync } from 'node:fs';
import { openImageService } from '../tests/setup/image-service.ts';

// Plays the image services in a process of its own. Every request gets the picture in the given file, if there is one.
const [, , file] = process.argv;
const service = await openImageService();
const url = 'https://finished.tos-cn-beijing.volces.com/picture.png';
if (file) {
  const body = readFileSync(file);
  for (let picture = 0; picture < 100; picture += 1) {
    service.next('images', { body: { data: [{ url }] } });
    service.next('storage', { headers: { 'Content-Type': 'image/png' }, body });
  }
}
process.send?.(service.environment);
