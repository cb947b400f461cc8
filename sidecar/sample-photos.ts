/** Pictures of a glass box with a lid, as three photos of it would show it. */
const VIEWS = {
  '正面.png': box(32, '#7fb7c9'),
  '侧面.png': box(120, '#7fb7c9'),
  '圆形款.png': box(260, '#e2a66f'),
};

/** Draws the photos of the sample product. Returns PNGs by their file names. */
export async function drawSamplePhotos(): Promise<[name: string, png: Buffer][]> {
  // Loaded only now, because it would make every start slower.
  const { default: sharp } = await import('sharp');
  return Promise.all(
    Object.entries(VIEWS).map(async ([name, svg]): Promise<[string, Buffer]> => {
      return [name, await sharp(Buffer.from(svg)).png().toBuffer()];
    }),
  );
}

function box(corner: number, lid: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="1200">
    <defs>
      <linearGradient id="glass" x2="1" y2="1">
        <stop stop-color="#f4fafb"/><stop offset="0.5" stop-color="#c9dfe4"/><stop offset="1" stop-color="#eef6f7"/>
      </linearGradient>
      <radialGradient id="table"><stop stop-color="#cfcac3"/><stop offset="1" stop-color="#f3f1ee"/></radialGradient>
    </defs>
    <rect width="1200" height="1200" fill="#f3f1ee"/>
    <ellipse cx="600" cy="900" rx="470" ry="80" fill="url(#table)"/>
    <rect x="240" y="420" width="720" height="470" rx="${corner}" fill="url(#glass)" stroke="#9fbcc3" stroke-width="8"/>
    <rect x="300" y="500" width="26" height="300" rx="13" fill="#fff" opacity="0.8"/>
    <rect x="205" y="345" width="790" height="110" rx="${Math.min(corner, 55)}" fill="${lid}"/>
    <rect x="540" y="430" width="120" height="70" rx="16" fill="${lid}" stroke="#fff" stroke-width="5"/>
  </svg>`;
}
