import { defineConfig } from 'vite';
import { licences } from './desktop/scripts/licences.js';

const { page, worker } = licences();

// There is no development server: the app always loads built files, under the shipped content security policy. That policy forbids inlined
// assets.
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
    // Error logs name the component that failed.
    rolldownOptions: { output: { keepNames: true } },
  },
  plugins: [page],
  worker: { format: 'es', plugins: () => [worker] },
});
