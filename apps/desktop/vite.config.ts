import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const source = join(import.meta.dirname, 'src');

export default defineConfig({
  root: join(source, 'page'),
  publicDir: join(source, 'page', 'public'),
  plugins: [react()],
  css: { modules: { localsConvention: 'camelCaseOnly' } },
  build: {
    outDir: join(import.meta.dirname, 'dist', 'page'),
    emptyOutDir: true,
    // The window is an installed browser, which keeps itself up to date.
    target: 'chrome125',
    // The page's content policy allows nothing inline.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    // In one file the order of the rules is fixed, while screens are loaded in any order.
    cssCodeSplit: false,
    reportCompressedSize: false,
    // The size of a file hardly matters, because the page is read from the disk.
    chunkSizeWarningLimit: 5000,
  },
});
