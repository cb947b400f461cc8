import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { DEFAULT_PALETTE, PALETTE_TABLE } from './screens/shell/appearance/palettes.ts';

/** The page is a part of the program and is served from one origin without a server. So its addresses are relative. */
export default defineConfig({
  root: fileURLToPath(new URL('screens', import.meta.url)),
  base: './',
  plugins: [react(), frameColors()],
  resolve: {
    alias: [
      { find: 'antd/locale', replacement: 'antd/es/locale' },
      {
        find: /^dayjs$/,
        replacement: fileURLToPath(new URL('screens/kit/chinese-dates.ts', import.meta.url)),
      },
    ],
  },
  build: {
    outDir: '../dist-web',
    emptyOutDir: true,
    target: 'chrome120',
    modulePreload: { polyfill: false },
    license: { fileName: 'licenses.md' },
    rolldownOptions: {
      // This is half of the code for the first page. In a file of its own, it is loaded at the same time as the rest.
      output: {
        codeSplitting: {
          groups: [{ name: 'react', test: /[\\/]node_modules[\\/](?:react|react-dom|scheduler)[\\/]/ }],
        },
      },
      // A page that uses one control of the kit doesn't load the others.
      treeshake: {
        moduleSideEffects: [
          {
            test: /[\\/]screens[\\/](?:kit|shell)[\\/].+\.tsx?$|[\\/]@rc-component[\\/]/,
            sideEffects: false,
          },
        ],
      },
    },
  },
});

/** Writes the colours of the frame into the page itself, so that its first paint already has them. */
function frameColors(): Plugin {
  const rule = (selector: string, palette: keyof typeof PALETTE_TABLE) => {
    const { sideBg, pageBg } = PALETTE_TABLE[palette].colors;
    return `${selector}{background:linear-gradient(${sideBg} 76px,${pageBg} 76px)}`;
  };
  const palettes = Object.keys(PALETTE_TABLE) as (keyof typeof PALETTE_TABLE)[];
  const rules = palettes.map(palette => rule(`html[data-appearance=${palette}]`, palette));
  return {
    name: 'frame-colors',
    transformIndexHtml: () => [
      { tag: 'style', children: [rule('html', DEFAULT_PALETTE), ...rules].join('\n'), injectTo: 'head' },
    ],
  };
}
