import sharp from 'sharp';
import type { Site } from './index.ts';

const PICTURE_HOSTS = ['img.pddpic.com', 'cbu01.alicdn.com'];

const made = new Map<string, Promise<Buffer>>();

/** A picture whose address ends with its text: `/main/收纳箱-1.jpg`. */
export const picture: Site = async ({ hostname, pathname }) => {
  if (!PICTURE_HOSTS.includes(hostname)) return undefined;
  const name = decodeURIComponent(pathname);
  if (!made.has(name)) made.set(name, draw(name));
  return { headers: { 'Content-Type': 'image/jpeg' }, body: await made.get(name) };
};

/** The address of a picture with this text. */
export function pictureAddress(kind: string, text: string, host = 'img.pddpic.com'): string {
  return `https://${host}/${kind}/${encodeURIComponent(text)}.jpg`;
}

function draw(name: string): Promise<Buffer> {
  const hue = [...name].reduce((sum, letter) => (sum * 31 + (letter.codePointAt(0) ?? 0)) % 360, 7);
  const text = name.replace(/^.*\/|\.jpg$/g, '').replace(/[<&]/g, '');
  const tint = (light: number) => `hsl(${hue} 45% ${light}%)`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="800" height="800">
    <rect width="800" height="800" fill="${tint(92)}"/>
    <rect x="180" y="260" width="440" height="320" rx="36" fill="${tint(62)}"/>
    <rect x="160" y="210" width="480" height="80" rx="28" fill="${tint(48)}"/>
    <text x="400" y="690" font-size="44" text-anchor="middle" fill="${tint(28)}">${text}</text>
  </svg>`;
  return sharp(Buffer.from(svg)).jpeg().toBuffer();
}
