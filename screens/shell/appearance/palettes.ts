/*
 * Gives each palette name its colours and the antd theme built from them. A dark palette is
 * written as six own colours, from which `dark` fills every role on screen. The light one goes the
 * other way: its roles are written out, and the six own colours are picked from them. Both paths
 * end in `designTokens`, so the antd theme and the published variables start from the same values.
 */
import type { ThemeConfig } from 'antd';
import type { Palette } from '../../../contract/appearance.ts';
import { designTokens } from './design-tokens.ts';

/** The palette's own colours, published as `--ui-…`. */
interface OwnColors {
  icon: string;
  accent: string;
  glow: string;
  bg: string;
  panel: string;
  border: string;
}

/** A colour for every role on screen, published as `--business-…`. */
export interface ColorSet {
  /**
   * The key gives the variable its name: each capital becomes a hyphen and the small letter, so
   * `sideOnBg` is published as `--business-side-on-bg`. A digit gets no hyphen: `line2` becomes
   * `--business-line2`. Renaming a key therefore renames its variable.
   */
  sideBg: string;
  sideFg: string;
  sideOnBg: string;
  sideOnFg: string;
  logo: string;
  pageBg: string;
  panel: string;
  line: string;
  line2: string;
  text: string;
  text2: string;
  muted: string;
  primary: string;
  primaryHover: string;
  onPrimary: string;
  statusWaitBg: string;
  statusWaitFg: string;
  statusOkBg: string;
  statusOkFg: string;
  statusWarnBg: string;
  statusWarnFg: string;
  statusRunBg: string;
  statusRunFg: string;
  statusFailBg: string;
  statusFailFg: string;
  statusCancelBg: string;
  statusCancelFg: string;
}

export interface PaletteRecord extends OwnColors {
  colors: ColorSet;
  design: ThemeConfig;
}

export const DEFAULT_PALETTE: Palette = 'business';

const BUSINESS_COLORS: ColorSet = {
  sideBg: '#1F2A3D',
  sideFg: '#C2CBDA',
  sideOnBg: '#33415A',
  sideOnFg: '#FFFFFF',
  logo: '#FF7A70',
  pageBg: '#F5F6F8',
  panel: '#FFFFFF',
  line: '#E5E6EB',
  line2: '#C9CDD4',
  text: '#1D2129',
  text2: '#4E5969',
  muted: '#646C7A',
  primary: '#E02E24',
  primaryHover: '#C8261D',
  onPrimary: '#FFFFFF',
  statusWaitBg: '#F0F1F4',
  statusWaitFg: '#646C7A',
  statusOkBg: '#E6F6EC',
  statusOkFg: '#12703A',
  statusWarnBg: '#FFF2DF',
  statusWarnFg: '#8A4600',
  statusRunBg: '#E8F0FE',
  statusRunFg: '#1A57B5',
  statusFailBg: '#FDECEC',
  statusFailFg: '#B3261E',
  statusCancelBg: '#F0F1F4',
  statusCancelFg: '#646C7A',
};

/**
 * Filled while the module loads. `dark` can be called above its own declaration because functions
 * are hoisted, but `BUSINESS_COLORS` is a constant and must stay above the table.
 */
export const PALETTE_TABLE: Record<Palette, PaletteRecord> = {
  blue: dark({
    icon: '#8CCBFF',
    accent: '#4AA8FF',
    glow: '#2F6BFF',
    bg: '#060f1d',
    panel: '#101d32',
    border: '#2b4a75',
  }),
  teal: dark({
    icon: '#7FF0E2',
    accent: '#2FD6C4',
    glow: '#12B3A6',
    bg: '#031416',
    panel: '#09282b',
    border: '#168d84',
  }),
  gold: dark({
    icon: '#FFD978',
    accent: '#ffc02d',
    glow: '#ff9500',
    bg: '#10100f',
    panel: '#1f1a12',
    border: '#a16a1c',
  }),
  business: {
    icon: BUSINESS_COLORS.logo,
    accent: BUSINESS_COLORS.primary,
    glow: BUSINESS_COLORS.primary,
    bg: BUSINESS_COLORS.pageBg,
    panel: BUSINESS_COLORS.panel,
    border: BUSINESS_COLORS.line,
    colors: BUSINESS_COLORS,
    design: designTokens(BUSINESS_COLORS, BUSINESS_COLORS.statusRunFg),
  },
};

function dark(own: OwnColors): PaletteRecord {
  // Shared by four roles: the side bar's text, the secondary text, the muted text and the
  // cancelled status. Changing it here shifts them all, in each dark palette.
  const quiet = '#AEB9C9';
  const colors: ColorSet = {
    sideBg: own.bg,
    sideFg: quiet,
    sideOnBg: own.panel,
    sideOnFg: '#FFFFFF',
    logo: own.icon,
    pageBg: own.bg,
    panel: own.panel,
    line: own.border,
    line2: own.border,
    text: '#edf3ff',
    text2: quiet,
    muted: quiet,
    primary: own.accent,
    primaryHover: own.icon,
    onPrimary: own.bg,
    statusWaitBg: own.bg,
    statusWaitFg: '#C8D2E0',
    statusOkBg: '#123A2A',
    statusOkFg: '#6FE0A4',
    statusWarnBg: '#49351a',
    statusWarnFg: '#FFCF7A',
    statusRunBg: '#123457',
    statusRunFg: '#79c8ff',
    statusFailBg: '#4b1c2a',
    statusFailFg: '#FFA3AE',
    statusCancelBg: own.panel,
    statusCancelFg: quiet,
  };
  // Without a second argument, links and chosen items take the main button's colour: `#ffc02d` in
  // `gold`.
  return { ...own, colors, design: designTokens(colors) };
}
