/*
 * Draws one button for each entry of PALETTES, with a small sample in that palette's own colours.
 * The current name and the setter both come from useAppearance, so the card holds no state: a
 * click calls setName, and the pressed button follows the name that comes back. Other cards are
 * passed in as children and placed below.
 */
import type { CSSProperties, ReactNode } from 'react';
import { PALETTE_NAMES, PALETTES } from '../../../contract/appearance.ts';
import { Card } from '../../kit/page/index.ts';
import { PALETTE_TABLE } from '../appearance/palettes.ts';
import { useAppearance } from '../appearance/theme-provider.tsx';
import './appearance.css';

/** Lets the seller choose the palette. The children of the card are below it. */
export function ColorThemeCard({ children }: { children?: ReactNode }) {
  // It may be undefined. Then no palette is marked as current and a click does nothing.
  const appearance = useAppearance();
  return (
    <>
      <Card title="界面配色" note="切换立即生效，自动保存到本机。" className="appearance-card">
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame and a legend of its own */}
        <div role="group" aria-label="界面配色" className="appearance-options">
          {PALETTES.map(key => {
            // The sample has to show a palette that is not in use, so its colours are passed as
            // custom properties on the button and not taken from the active theme.
            const palette = PALETTE_TABLE[key];
            const current = appearance?.name === key;
            return (
              <button
                key={key}
                type="button"
                className="appearance-option"
                data-ui-role="normal"
                aria-pressed={current}
                style={
                  {
                    '--swatch': palette.accent,
                    '--sample-bg': palette.bg,
                    '--sample-panel': palette.panel,
                  } as CSSProperties
                }
                onClick={() => appearance?.setName(key)}
              >
                <span className="appearance-sample" aria-hidden="true">
                  <i />
                  <i />
                  <i />
                  <b />
                </span>
                <span className="appearance-marker" aria-hidden="true" />
                <span className="appearance-name">{PALETTE_NAMES[key]}</span>
                <small>{current ? '使用中' : '点击切换'}</small>
              </button>
            );
          })}
        </div>
      </Card>
      {children}
    </>
  );
}
