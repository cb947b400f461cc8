export { ColorThemeCard } from './color-theme-card.tsx';
export { DisplaySizeCard } from './display-size-card.tsx';
export { ThemeProvider, useAppearance } from './theme-provider.tsx';
