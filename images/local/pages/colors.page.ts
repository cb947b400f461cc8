/** The colours that drawing pages find in photos. */
export type ColorTools = ReturnType<typeof colorTools>;

/** The colours of a design. All of them go together, and each ink can be read on its own ground. */
export interface Palette {
  /** A strong colour, a pale one, a soft one (of another hue when the picture has one), and a dark one. */
  grounds: { color: string; ink: string; quiet: string }[];
  /** For texts on the canvas itself. */
  ink: string;
  quiet: string;
}

export default function colorTools() {
  const SAMPLE = 64;
  /** Of the circle of hues, in degrees. */
  const STEP = 15;
  /** Less colour than this is grey to the eye. */
  const GREY = 0.03;
  /** A wall is lighter in some places than in others. */
  const WALL = 28;
  /** As a share of the picture. */
  const LEAST_PRODUCT = 0.02;
  /** A picture of greys has a tint from here on. Its design then gets a grey of this tint, which has more colour. */
  const TINT = { from: 0.008, chroma: 0.045 };
  /** Others get a cool grey, which looks chosen. */
  const COOL = { hue: 255, chroma: 0.025 };
  /** Dark orange is a muddy brown. */
  const ORANGE = { from: 45, to: 100 };
  /** Anything darker than light yellow looks dirty. Caramel goes with it. */
  const YELLOW = { from: 58, to: 112 };
  const CARAMEL = { hue: 58, chroma: 0.08 };
  /** A hue that stands out less, as a share of the product, is chance. */
  const LEAST_WEIGHT = 0.002;
  /** A design has at least the first, and doesn't shout beyond the second. */
  const CHROMA = { least: 0.05, most: 0.11 };
  /** In degrees. What is nearer looks like the same hue. */
  const APART = 45;

  /** A palette from the colours that stand out in a picture. */
  function paletteOf(picture: CanvasImageSource): Palette {
    const [main = COOL, other = main] = huesIn(picture);
    const color = (lightness: number, { hue, chroma }: typeof COOL, share = 1) =>
      `oklch(${lightness} ${(chroma * share).toFixed(4)} ${hue.toFixed(1)})`;
    const isYellow = ({ hue }: typeof COOL) => hue > YELLOW.from && hue < YELLOW.to;
    const dark = isYellow(main) ? CARAMEL : main;
    const isOrange = dark.hue > ORANGE.from && dark.hue < ORANGE.to;
    const ink = color(0.3, dark, 0.6);
    const quiet = color(0.5, dark, 0.5);
    return {
      grounds: [
        { color: color(isOrange ? 0.56 : 0.47, dark, 1.1), ink: '#ffffff', quiet: color(0.95, dark, 0.2) },
        { color: color(0.93, main, 0.35), ink, quiet },
        {
          color: isYellow(other) ? color(0.88, other, 0.6) : color(0.83, other, 0.8),
          ink: color(0.3, other, 0.6),
          quiet: color(0.35, other, 0.5),
        },
        { color: color(0.32, dark, 0.7), ink: '#ffffff', quiet: color(0.88, dark, 0.3) },
      ],
      ink,
      quiet,
    };
  }

  /** The strongest hue, and another one that is clearly different. The wall behind a product counts only when it is all there is. */
  function huesIn(picture: CanvasImageSource): (typeof COOL)[] {
    const canvas = Object.assign(document.createElement('canvas'), { width: SAMPLE, height: SAMPLE });
    const pen = canvas.getContext('2d');
    if (!pen) return [];
    pen.drawImage(picture, 0, 0, SAMPLE, SAMPLE);
    const { data } = pen.getImageData(0, 0, SAMPLE, SAMPLE);
    const groups = Array.from({ length: 360 / STEP }, () => ({ weight: 0, hue: 0, chroma: 0 }));
    let opaque = 0;
    const tint = { x: 0, y: 0 };
    const visible = [...Array(SAMPLE * SAMPLE).keys()].filter(pixel => Number(data[pixel * 4 + 3]) >= 128);
    const product = visible.filter(pixel => !isWall(data, pixel));
    for (const pixel of product.length > visible.length * LEAST_PRODUCT ? product : visible) {
      const [red = 0, green = 0, blue = 0] = data.subarray(pixel * 4, pixel * 4 + 3);
      const { hue, chroma } = hueOf(red, green, blue);
      const group = groups[Math.floor(hue / STEP) % groups.length];
      opaque += 1;
      tint.x += chroma * Math.cos((hue * Math.PI) / 180);
      tint.y += chroma * Math.sin((hue * Math.PI) / 180);
      if (chroma < GREY || !group) continue;
      group.weight += chroma;
      group.hue += hue * chroma;
      group.chroma += chroma * chroma;
    }
    const found = groups
      .filter(({ weight }) => weight > opaque * LEAST_WEIGHT)
      .toSorted((a, b) => b.weight - a.weight)
      .map(({ weight, hue, chroma }) => ({
        hue: hue / weight,
        chroma: Math.min(CHROMA.most, Math.max(CHROMA.least, chroma / weight)),
      }));
    const [main] = found;
    if (!main) {
      const { hue, chroma } = polar(tint.x / opaque, tint.y / opaque);
      return chroma > TINT.from ? [{ hue, chroma: TINT.chroma }] : [];
    }
    const apart = ({ hue }: typeof COOL) => Math.abs(((hue - main.hue + 540) % 360) - 180);
    return [main, ...found.filter(hue => apart(hue) > APART)];
  }

  /** Whether a pixel is like the picture's edge at its left or right. */
  function isWall(data: Uint8ClampedArray, pixel: number): boolean {
    const first = pixel - (pixel % SAMPLE);
    return [first, first + SAMPLE - 1].some(
      edge =>
        Number(data[edge * 4 + 3]) >= 128 &&
        [0, 1, 2].every(
          channel => Math.abs(Number(data[edge * 4 + channel]) - Number(data[pixel * 4 + channel])) < WALL,
        ),
    );
  }

  /** As people see it, in the OKLCH space. */
  function hueOf(...rgb: [red: number, green: number, blue: number]): typeof COOL {
    const [r, g, b] = rgb.map(value => {
      const share = value / 255;
      return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    }) as typeof rgb;
    const l = Math.cbrt(0.4122 * r + 0.5363 * g + 0.0514 * b);
    const m = Math.cbrt(0.2119 * r + 0.6807 * g + 0.1074 * b);
    const s = Math.cbrt(0.0883 * r + 0.2817 * g + 0.63 * b);
    const redness = 1.978 * l - 2.4286 * m + 0.4506 * s;
    const yellowness = 0.0259 * l + 0.7828 * m - 0.8087 * s;
    return polar(redness, yellowness);
  }

  function polar(redness: number, yellowness: number): typeof COOL {
    const degrees = (Math.atan2(yellowness, redness) * 180) / Math.PI;
    return { hue: (degrees + 360) % 360, chroma: Math.hypot(redness, yellowness) };
  }

  return { paletteOf };
}
