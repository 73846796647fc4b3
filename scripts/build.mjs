// Builds the programs of the application into dist/: one bundle a process, the bridge script and the pages.
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { build as bundle } from 'vite'

const root = fileURLToPath(new URL('..', import.meta.url))
const dist = join(root, 'dist')

const common = { root, configFile: false, logLevel: 'warn', publicDir: false }

/** An index only names what its folder offers: whoever imports a name from it loads that module, not all of them. */
const INDEX_IS_PURE = { test: /[\\/]src[\\/].*[\\/]index\.ts$/, sideEffects: false }

/**
 * CommonJS that the application loads at its start. Outside the bundle Node would first search its text for what it
 * exports, which takes the processor longer than loading it.
 */
const WANTED_AT_START = ['@xterm/addon-serialize', '@xterm/addon-unicode11', '@xterm/headless']

/** Programs that run in Node: their other packages stay outside the bundle. */
function buildPrograms() {
  return bundle({
    ...common,
    ssr: { noExternal: WANTED_AT_START },
    build: {
      ssr: true,
      target: 'node20',
      outDir: dist,
      emptyOutDir: false,
      sourcemap: true,
      minify: false,
      rollupOptions: {
        treeshake: { moduleSideEffects: [INDEX_IS_PURE] },
        input: {
          main: join(root, 'src/main/main.ts'),
          daemon: join(root, 'src/daemon/main.ts'),
          executor: join(root, 'src/executor/main.ts'),
          'git-starter': join(root, 'src/main/base/git/worker.ts'),
          'window-hold': join(root, 'src/desktop/browser/hold-worker.ts'),
          'catalog-reader': join(root, 'src/main/library/items/catalog/worker.ts'),
          'extension-checks': join(root, 'src/main/library/extensions/packages/worker.ts'),
          'token-reader': join(root, 'src/main/online/statistics/tokens/worker.ts'),
          'game-bot': join(root, 'src/main/online/games/worker.ts'),
          'router-bridge': join(root, 'src/main/online/router/bridge/worker.ts'),
          'copy-contents': join(root, 'src/main/project/copies/contents/worker.ts'),
          'project-packer': join(root, 'src/main/online/hosting/project/worker.ts'),
          'mcp-probe': join(root, 'src/main/library/discovery/probe/program.ts'),
        },
        output: { entryFileNames: '[name].js', chunkFileNames: 'chunks/[name]-[hash].js' },
      },
    },
  })
}

/** The script that runs in a page before the page's own: one classic script without imports. */
function buildBridge() {
  return bundle({
    ...common,
    build: {
      target: 'chrome120',
      outDir: dist,
      emptyOutDir: false,
      minify: false,
      lib: { entry: join(root, 'src/bridge/main.ts'), formats: ['iife'], name: 'bridge', fileName: () => 'bridge.js' },
    },
  })
}

/** Importing a control does nothing by itself, so a window loads only the controls that it uses. */
const KIT_IS_PURE = { test: /[\\/]kit[\\/]ui[\\/].*\.tsx?$/, sideEffects: false }

/** Each page by itself: shared chunks would give the application's start more files to load. */
function buildPage(file) {
  return bundle({
    ...common,
    root: join(root, 'assets'),
    base: './',
    plugins: [react()],
    build: {
      target: 'chrome120',
      outDir: join(dist, 'pages'),
      emptyOutDir: false,
      rollupOptions: { input: join(root, 'assets', file), treeshake: { moduleSideEffects: [KIT_IS_PURE] } },
      chunkSizeWarningLimit: 4000,
      // Scripts load on demand, styles don't: the order of rules must not depend on what the user opened first.
      cssCodeSplit: false,
    },
  })
}

export async function build() {
  rmSync(dist, { recursive: true, force: true })
  await Promise.all([buildPrograms(), buildBridge(), ...['index.html', 'dialog.html', 'web.html'].map(buildPage)])
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build()
