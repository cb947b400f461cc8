import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useLayoutEffect,
  useMemo,
  useState,
} from 'react';
import { PALETTES, type Palette } from '../../../contract/appearance.ts';
import { invokeBridge } from '../../kit/bridge.ts';
import { readStored, writeStored } from '../../kit/storage.ts';
import { DEFAULT_PALETTE, PALETTE_TABLE, type PaletteRecord } from './palettes.ts';

export interface Appearance {
  name: Palette;
  palette: PaletteRecord;
  /** The one light palette. */
  isBusiness: boolean;
  design: PaletteRecord['design'];
  setName(name: Palette): void;
}

const OWN_COLORS = ['icon', 'accent', 'glow', 'bg', 'panel', 'border'] as const;

const PALETTE = 'appearance.color';
/** Stored when a palette was saved on this computer. */
const PALETTE_KEPT = 'appearance.color.kept';

const AppearanceContext = createContext<Appearance | null>(null);

export function useAppearance(): Appearance | null {
  return useContext(AppearanceContext);
}

/** Gives the whole window one palette, and saves the seller's choice. */
export function ThemeProvider({ children }: { children: ReactNode }) {
  // A new object for every choice, so that choosing the same palette again applies it again.
  const [choice, setChoice] = useState(() => ({ name: readSavedPalette() }));
  const setName = useCallback((name: Palette) => setChoice({ name }), []);

  // Before the first paint: nothing may be shown without its colours.
  useLayoutEffect(() => applyPalette(choice.name), [choice]);

  const appearance = useMemo(() => {
    const palette = PALETTE_TABLE[choice.name];
    return {
      name: choice.name,
      palette,
      isBusiness: choice.name === 'business',
      design: palette.design,
      setName,
    };
  }, [choice.name, setName]);
  return <AppearanceContext value={appearance}>{children}</AppearanceContext>;
}

function readSavedPalette(): Palette {
  const saved = readStored(PALETTE);
  return PALETTES.find(palette => palette === saved) ?? DEFAULT_PALETTE;
}

function applyPalette(name: Palette): void {
  const root = document.documentElement;
  const palette = PALETTE_TABLE[name];
  root.dataset.appearance = name;
  for (const color of OWN_COLORS) root.style.setProperty(`--ui-${color}`, palette[color]);
  for (const [role, color] of Object.entries(palette.colors)) {
    const property = role.replace(/[A-Z]/g, capital => `-${capital.toLowerCase()}`);
    root.style.setProperty(`--business-${property}`, color);
  }
  writeStored(PALETTE, name);
  writeStored(PALETTE_KEPT, '1');
  invokeBridge('window.theme', { theme: name }).catch(() => {});
}
