import { defineConfig } from 'vite';
import { licences } from './desktop/scripts/licences.js';

const { page, worker } = licences();

// Built files only, under the shipped policy: no development server, no inlined assets, relative addresses.
export default defineConfig({
  root: 'mobile',
  base: './',
  logLevel: 'warn',
  build: {
    outDir: '../desktop/renderer',
    emptyOutDir: true,
    target: 'chrome146',
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    sourcemap: process.env.TESSARINE_MAPS === '1',
    chunkSizeWarningLimit: 4000,
    // The log names a screen that failed.
    rolldownOptions: { output: { keepNames: true } },
  },
  plugins: [page],
  worker: { format: 'es', plugins: () => [worker] },
});
