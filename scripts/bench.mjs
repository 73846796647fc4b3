// `npm run bench [name …]`: measures this checkout on this machine, beside the programs that it is compared with.
// Every file of tests/bench is a program of its own.
import { spawnSync } from 'node:child_process'
import { readdirSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { build } from 'vite'
import { ensureModules, root } from './setup.mjs'

ensureModules()
const folder = join(root, 'tests/bench')
const all = readdirSync(folder).flatMap((file) => (file.endsWith('.ts') ? basename(file, '.ts') : []))
const chosen = process.argv.length > 2 ? process.argv.slice(2) : all
const outDir = join(root, 'node_modules/.cache/bench') // beside the packages, which stay outside the bundle

await build({
  root,
  configFile: false,
  logLevel: 'warn',
  publicDir: false,
  build: {
    ssr: true,
    target: 'node20',
    outDir,
    emptyOutDir: true,
    rollupOptions: {
      input: {
        daemon: join(root, 'src/daemon/main.ts'),
        ...Object.fromEntries(chosen.map((name) => [name, join(folder, `${name}.ts`)])),
      },
      output: { entryFileNames: '[name].js' },
    },
  },
})
let failed = false
for (const name of chosen) {
  console.log(`\n— ${name}`)
  const { status } = spawnSync(process.execPath, ['--expose-gc', join(outDir, `${name}.js`)], { stdio: 'inherit' })
  failed ||= status !== 0
}
rmSync(outDir, { recursive: true, force: true })
process.exit(failed ? 1 : 0)
