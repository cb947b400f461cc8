/*
 * Starts the app: it requests app.info before the first rendering, passes the pending promise to
 * AppRoot inside the theme, and then starts loadWhenIdle without waiting for its result.
 */
import './kit/styles/palette.css';
import './kit/styles/document.css';
import './kit/styles/controls.css';
import './kit/styles/page.css';
import { createRoot } from 'react-dom/client';
import { invokeCommand } from './kit/command.ts';
import { AppRoot } from './shell/app-root.tsx';
import { ThemeProvider } from './shell/appearance/theme-provider.tsx';
import { loadWhenIdle } from './shell/on-demand.ts';

// Sent first, so that the host answers during the first rendering.
const appInfo = invokeCommand('app.info');

createRoot(document.getElementById('root') as HTMLElement).render(
  <ThemeProvider>
    <AppRoot answer={appInfo} />
  </ThemeProvider>,
);
void loadWhenIdle();
