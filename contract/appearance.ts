/** The colour themes, in the order in which the settings offer them. */
export const PALETTES = ['blue', 'teal', 'gold', 'business'] as const;
export type Palette = (typeof PALETTES)[number];

export const PALETTE_NAMES: Readonly<Record<Palette, string>> = {
  blue: '蓝色星光',
  teal: '青绿极光',
  gold: '鎏金暖阳',
  business: '商务浅色',
};

export interface DisplayState {
  /** 80 to 120 in steps of 5. */
  percent: number;
  /** As read back from the window. */
  zoomFactor: number;
}

export type DisplayCommand =
  | { action: 'get' }
  | { action: 'set'; percent: number }
  | { action: 'step'; delta: number }
  | { action: 'reset' };
