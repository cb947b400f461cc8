/*
 * Draws the products' pictures on demand, so that no image files are needed. The address alone
 * decides what a picture looks like: its text is written below a shape that fits a word in it, and
 * the whole path sets the colour. `pictureAddress` builds the addresses that `picture` takes apart
 * again, and each drawing is kept for later requests.
 */
import sharp from 'sharp';
import type { Site } from './index.ts';

const PICTURE_HOSTS = ['img.pddpic.com', 'cbu01.alicdn.com'];

/** What a picture shows when its text has this word, in a light and a dark tone. All others show a box. */
const SHAPES: Record<string, string> = {
  手机壳: `<rect class="light" x="280" y="130" width="240" height="470" rx="44"/>
    <rect class="dark" x="304" y="156" width="100" height="112" rx="28"/>`,
  曲奇: `<circle class="light" cx="400" cy="370" r="200"/>
    <g class="dark"><circle cx="330" cy="300" r="22"/><circle cx="460" cy="330" r="26"/><circle cx="370" cy="440" r="24"/></g>`,
  保温杯: `<rect class="light" x="310" y="220" width="180" height="380" rx="30"/>
    <rect class="dark" x="324" y="140" width="152" height="90" rx="20"/>`,
  连衣裙: `<path class="light" d="M340 130h30q30 40 60 0h30l10 170 90 300H240l90-300z"/>
    <rect class="dark" x="328" y="290" width="144" height="26" rx="8"/>`,
  积木桌: `<path class="light" d="M200 330h400v40H560v230h-40V370H280v230h-40V370h-40z"/>
    <g class="dark"><rect x="260" y="250" width="100" height="80"/><rect x="380" y="250" width="60" height="80"/><rect x="290" y="180" width="110" height="70"/></g>`,
  猫抓板: `<ellipse class="dark" cx="400" cy="420" rx="230" ry="150"/><ellipse class="light" cx="400" cy="390" rx="230" ry="140"/>`,
  丑橘: `<circle class="light" cx="400" cy="400" r="190"/><path class="dark" d="M400 210q70-90 150-60-40 90-150 60z"/>`,
};
const BOX = `<rect class="light" x="180" y="260" width="440" height="320" rx="36"/>
  <rect class="dark" x="160" y="210" width="480" height="80" rx="28"/>`;

/**
 * By the decoded path, without the host. It holds promises instead of finished pictures, so
 * requests that arrive during a drawing share it.
 */
const made = new Map<string, Promise<Buffer>>();

/** A picture whose address ends with its text: `/main/收纳箱-1.jpg`. */
export const picture: Site = async ({ hostname, pathname }) => {
  if (!PICTURE_HOSTS.includes(hostname)) return undefined;
  // The path arrives percent-encoded. Undecoded, it would match none of the words in `SHAPES`.
  const name = decodeURIComponent(pathname);
  if (!made.has(name)) made.set(name, draw(name));
  return { headers: { 'Content-Type': 'image/jpeg' }, body: await made.get(name) };
};

/** The address of a picture with this text. */
export function pictureAddress(kind: string, text: string, host = 'img.pddpic.com'): string {
  // Encoding keeps a `/` or `?` in the text from splitting the address.
  return `https://${host}/${kind}/${encodeURIComponent(text)}.jpg`;
}

function draw(name: string): Promise<Buffer> {
  // The same path gets the same hue each time. From 7, `/a` gives (7 * 31 + 47) % 360 = 264, then
  // (264 * 31 + 97) % 360 = 1.
  const hue = [...name].reduce((sum, letter) => (sum * 31 + (letter.codePointAt(0) ?? 0)) % 360, 7);
  // `/main/收纳箱-1.jpg` leaves `收纳箱-1`. `<` and `&` are dropped because they would break the SVG's
  // markup.
  const text = name.replace(/^.*\/|\.jpg$/g, '').replace(/[<&]/g, '');
  const tint = (light: number) => `hsl(${hue} 45% ${light}%)`;
  // The first matching word in the order of `SHAPES` wins.
  const [, shape] = Object.entries(SHAPES).find(([word]) => text.includes(word)) ?? [null, BOX];
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="800" height="800">
    <style>.light { fill: ${tint(62)} } .dark { fill: ${tint(48)} }</style>
    <rect width="800" height="800" fill="${tint(92)}"/>
    ${shape}
    <text x="400" y="690" font-size="44" text-anchor="middle" fill="${tint(28)}">${text}</text>
  </svg>`;
  return sharp(Buffer.from(svg)).jpeg().toBuffer();
}
