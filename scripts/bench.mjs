// `npm run bench [name …]`: measures this checkout on this machine, beside the programs that it is compared with.
// Every file of tests/bench is a program of its own.
import { spawnSync } from 'node:child_process'
import { readdirSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { ensureBuild, ensureModules, ensurePrograms, root, TEST_SCREEN } from './setup.mjs'

const PROGRAMS = [
  ...TEST_SCREEN,
  { programs: ['tmux'], debian: 'tmux' },
  { programs: ['xdotool'], debian: 'xdotool' },
  { programs: ['microsocks'], debian: 'microsocks' },
  { programs: ['curl'], debian: 'curl' },
  { programs: ['ffmpeg'], debian: 'ffmpeg' },
  { programs: ['espeak-ng'], debian: 'espeak-ng' },
  { programs: ['adb'], debian: 'adb' },
]

await ensureModules()
await ensurePrograms(PROGRAMS)
await ensureBuild() // the benchmarks of the pages run the whole application
const folder = join(root, 'tests/bench')
const all = readdirSync(folder).flatMap((file) => (file.endsWith('.ts') ? basename(file, '.ts') : []))
const wanted = process.argv.slice(2)
const chosen = all.filter((name) => wanted.length === 0 || wanted.some((part) => name.startsWith(part)))
// Beside the packages, which stay outside the bundle, and as deep below the root as the journeys' support files: these
// find the built application from where they lie.
const outDir = join(root, 'node_modules/.cache/bench')

const { build } = await import('vite') // a fresh machine has it only now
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
      output: { entryFileNames: '[name].js', chunkFileNames: 'shared-[hash].js' },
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
