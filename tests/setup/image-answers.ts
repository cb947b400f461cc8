import { randomUUID } from 'node:crypto';
import sharp from 'sharp';
import { isRecord } from '../../contract/payload.ts';
import { ARK, JIMENG } from '../../contract/service-addresses.ts';
import settings from '../../images/oneclick/sop-image-oneclick.config.json' with { type: 'json' };
import type { OneclickText } from '../../images/providers/image-provider-test-request/oneclick-answers.ts';
import { bytesDigest } from '../../platform/digest.ts';
import type { Service, TakenRequest } from './image-service.ts';

export interface Reply {
  status?: number;
  headers?: Record<string, string>;
  body?: object | string | Uint8Array;
}

const ARK_HOST = new URL(ARK.address).host;
const TASKS_HOST = new URL(JIMENG.address).host;
/** Where finished pictures are fetched. Buckets with other names belong to the sellers. */
const PICTURES_HOST = 'finished-pictures.tos-cn-beijing.volces.com';
const STORAGE = /^[a-z0-9-]+\.tos-cn-[a-z0-9-]+\.volces\.com$/;

/** What lies in the object storage, by host and path. */
const objects = new Map<string, Uint8Array>();
/** How often each task was asked for, and the address of its picture. */
const tasks = new Map<string, { asked: number; url: string }>();
let areTasksHeld = false;

/** The texts on pictures, by the digest of their pixels: a picture comes back in another file. */
const drawnTexts = new Map<string, string[]>();

/** Drawn on each picture as a row of dots, one for each bit, so that no two are the same. */
let pictures = 0;

/** Of the title and the subtitle. */
const COLORS = ['#1677ff', '#fa541c'];

export function serviceOf({ host }: URL): Exclude<Service, OneclickText> {
  if (host === ARK_HOST) return 'images';
  if (host === TASKS_HOST) return 'tasks';
  if (host === PICTURES_HOST) return 'downloads';
  return STORAGE.test(host) ? 'storage' : 'foreign';
}

export async function answerUsually(
  service: Exclude<Service, OneclickText>,
  request: TakenRequest,
): Promise<Reply> {
  if (service === 'images') return makeImage(request);
  if (service === 'tasks') return workOnTask(request);
  if (service === 'foreign') return { status: 404 };
  return storage(request);
}

async function makeImage({ method, url, key, body }: TakenRequest): Promise<Reply> {
  if (method !== 'POST' || url.pathname !== new URL(ARK.address + ARK.imagesPath).pathname)
    return { status: 404 };
  if (!key) return { status: 401 };
  if (!isRecord(body) || !body.model || !body.prompt) return { status: 400 };
  const photos = body.image === undefined ? [] : [body.image].flat();
  const [width = 2048, height = 2048] = String(body.size).split('x').map(Number).filter(Boolean);
  const prompt = String(body.prompt);
  const texts = textsIn(prompt);
  // Whoever changes a part of a one-click image sends the image last, and doesn't repeat its texts.
  const isEdit = prompt.startsWith(settings.fixed_prompt) && texts.length === 0;
  const photo = photos.at(isEdit ? -1 : 0);
  const picture = await draw(photo ? fromDataUrl(String(photo)) : undefined, width, height, texts);
  const image =
    body.response_format === 'b64_json'
      ? { b64_json: Buffer.from(picture).toString('base64') }
      : { url: store(picture) };
  return {
    headers: { 'x-request-id': randomUUID() },
    body: {
      model: body.model,
      created: Math.floor(Date.now() / 1000),
      data: [{ ...image, size: `${width}x${height}` }],
      usage: { generated_images: 1, input_images: photos.length },
    },
  };
}

/** The texts that a one-click image is to show, from the top. */
function textsIn(prompt: string): string[] {
  const [, repaired] = /每句仅一次：(\[.*\])/.exec(prompt) ?? [];
  if (repaired) return JSON.parse(repaired);
  const [planned] = /\{"title":[^{}]*\}/.exec(prompt) ?? [];
  if (!planned) return [];
  const { title, subtitle, labels } = JSON.parse(planned);
  return [title, subtitle, ...labels];
}

/** A task waits, then it is worked on, then its picture is there. Only settings are ordered like this. */
async function workOnTask({ url, key, body }: TakenRequest): Promise<Reply> {
  if (!key.startsWith('HMAC-SHA256 Credential=') || !isRecord(body)) return { status: 401 };
  if (url.searchParams.get('Action') === JIMENG.submit) {
    // The service reads the photos itself.
    const links = [body.image_urls ?? []].flat();
    if (!links.every(link => objects.has(placeOf(new URL(String(link)))))) return { status: 400 };
    const picture = await drawSetting(Number(body.width), Number(body.height));
    const task_id = randomUUID();
    tasks.set(task_id, { asked: 0, url: store(picture) });
    return taskReply({ task_id });
  }
  const task = tasks.get(String(body.task_id));
  if (!task) return taskReply({ status: 'not_found' });
  task.asked += 1;
  if (task.asked === 1) return taskReply({ status: 'in_queue' });
  if (task.asked === 2 || areTasksHeld) return taskReply({ status: 'generating' });
  return taskReply({ status: 'done', image_urls: [task.url] });
}

/** While tasks are held, none of them gets done. */
export function holdTasks(areHeld: boolean): void {
  areTasksHeld = areHeld;
}

/** What the service says of a task, such as `{ status: 'expired' }`, or why it refuses one. */
export function taskReply(data: object, code: number = JIMENG.success, message = 'Success'): Reply {
  return { body: { code, message, request_id: randomUUID(), data } };
}

function storage({ method, url, key, headers, body }: TakenRequest): Reply {
  if (!key && !url.searchParams.has('X-Tos-Signature')) return { status: 403 };
  const place = placeOf(url);
  const stored = objects.get(place);
  if (method === 'PUT') {
    if (stored && headers['x-tos-forbid-overwrite'] === 'true') return { status: 409 };
    objects.set(place, body as Uint8Array);
    return {};
  }
  if (!stored) return { status: 404, body: '' };
  return { headers: { 'Content-Type': 'image/png' }, body: method === 'HEAD' ? '' : stored };
}

/** Puts a finished picture into the storage and returns its address, which works without a key. */
function store(picture: Uint8Array): string {
  const url = new URL(
    `https://${PICTURES_HOST}/${randomUUID()}.png?X-Tos-Expires=86400&X-Tos-Signature=test`,
  );
  objects.set(placeOf(url), picture);
  return url.href;
}

function placeOf({ host, pathname }: URL): string {
  return host + pathname;
}

/** The texts on a picture that the service has made. */
export async function textsOn(picture: string): Promise<string[]> {
  return drawnTexts.get(await pixelsDigest(fromDataUrl(picture))) ?? [];
}

/** Makes the picture of an answer smaller. */
export async function shrink(address: string, side: number): Promise<string> {
  const picture = objects.get(placeOf(new URL(address)));
  return store(await sharp(picture).resize(side, side).png({ compressionLevel: 1 }).toBuffer());
}

/** The photo, with texts, and with dots that tell its pictures apart. */
async function draw(
  photo: Uint8Array | undefined,
  width: number,
  height: number,
  texts: string[] = [],
): Promise<Uint8Array> {
  pictures += 1;
  const dots = pictures
    .toString(2)
    .split('')
    .map(
      (bit, index) =>
        `<circle cx="${40 + index * 50}" cy="40" r="20" fill="${bit === '1' ? '#000' : '#fff'}" stroke="#888" stroke-width="6"/>`,
    );
  const lines = texts.map((text, place) => {
    const size = place === 0 ? 200 : 120;
    const y = place < 2 ? 300 + place * 180 : height - 120 - (texts.length - 1 - place) * 180;
    return `<text x="50%" y="${y}" font-size="${size}" fill="${COLORS[place] ?? '#333'}">${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</text>`;
  });
  const style = 'text-anchor="middle" font-family="sans-serif" font-weight="900" paint-order="stroke"';
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${dots.join('')}<g ${style} stroke="#fff" stroke-width="24">${lines.join('')}</g></svg>`;
  const ground = { create: { width, height, channels: 3, background: '#e8e4dc' } } as const;
  const picture = await (photo ? sharp(photo) : sharp(ground))
    .resize(width, height)
    .composite([{ input: Buffer.from(drawing) }])
    .png({ compressionLevel: 1 })
    .toBuffer();
  if (texts.length > 0) drawnTexts.set(await pixelsDigest(picture), texts);
  return picture;
}

/** A wall in soft light behind the edge of a table. Its colour and the place of the light tell the pictures apart. */
async function drawSetting(width: number, height: number): Promise<Uint8Array> {
  pictures += 1;
  const hue = 28 + ((pictures * 7) % 24);
  const light = width * (0.08 + (pictures % 17) / 100);
  const edge = Math.round(height * 0.74);
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <defs>
      <radialGradient id="wall" cx="0.3" cy="0.25" r="0.95">
        <stop offset="0" stop-color="hsl(${hue}, 34%, 94%)"/><stop offset="1" stop-color="hsl(${hue}, 20%, 76%)"/>
      </radialGradient>
      <linearGradient id="table" x1="0" y1="0" x2="0" y2="1">
        <stop offset="0" stop-color="hsl(${hue}, 32%, 72%)"/><stop offset="1" stop-color="hsl(${hue}, 30%, 58%)"/>
      </linearGradient>
      <linearGradient id="shade" x1="0" y1="0" x2="0" y2="1">
        <stop offset="0" stop-color="#43321f" stop-opacity="0"/><stop offset="1" stop-color="#43321f" stop-opacity="0.16"/>
      </linearGradient>
      <filter id="soft" x="-30%" y="-30%" width="160%" height="160%"><feGaussianBlur stdDeviation="${width / 40}"/></filter>
    </defs>
    <rect width="100%" height="100%" fill="url(#wall)"/>
    <path d="M${light} 0 h${width * 0.3} l${width * 0.28} ${edge} h${width * -0.36} Z" fill="#fffaf0" opacity="0.4" filter="url(#soft)"/>
    <rect y="${edge * 0.9}" width="100%" height="${edge * 0.1}" fill="url(#shade)"/>
    <rect y="${edge}" width="100%" height="${height - edge}" fill="url(#table)"/>
    <rect y="${edge}" width="100%" height="${height / 250}" fill="#fff" opacity="0.45"/>
  </svg>`;
  return sharp(Buffer.from(drawing)).removeAlpha().png({ compressionLevel: 1 }).toBuffer();
}

async function pixelsDigest(picture: Uint8Array): Promise<string> {
  return bytesDigest(await sharp(picture).ensureAlpha().raw().toBuffer());
}

function fromDataUrl(text: string): Uint8Array {
  return Buffer.from(text.slice(text.indexOf(',') + 1), 'base64');
}
