import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { sweepAtomicTemps } from './json-file.ts'

const KILLS = 200
const LANES = 3
const PANES = 2000
/** Saving in memory where the system has such a folder: the test is about the order of steps, not about the disk. */
const SHARED_MEMORY = '/dev/shm'

let folder: string
let saveLoop: string
let saveOnce: string

beforeAll(async () => {
  folder = await mkdtemp(join(existsSync(SHARED_MEMORY) ? SHARED_MEMORY : tmpdir(), 'json-crash-'))
  await build({
    configFile: false,
    logLevel: 'error',
    build: {
      ssr: fileURLToPath(new URL('json-file.ts', import.meta.url)),
      outDir: folder,
      emptyOutDir: false,
      rollupOptions: { output: { entryFileNames: 'json-file.mjs' } },
    },
  })
  const program = (name: string, body: string) => {
    const file = join(folder, name)
    writeFileSync(file, `import { writeJsonAtomic } from './json-file.mjs'\nconst path = process.argv[2]\n${body}`)
    return file
  }
  saveLoop = program(
    'loop.mjs',
    `for (let turn = 0; ; turn++) {
      await writeJsonAtomic(path, { turn, panes: Array(${PANES}).fill('панель') })
      if (turn === 0) console.log('saving')
    }`,
  )
  saveOnce = program('once.mjs', `await writeJsonAtomic(path, { text: 'a'.repeat(1e6) })`)
})
afterAll(() => rm(folder, { recursive: true, force: true }))

test(`${KILLS} kills at random moments of saving never leave an unreadable file`, async () => {
  let kills = 0
  let cutShort = 0
  const lane = async (path: string) => {
    while (kills < KILLS) {
      kills++
      const child: ChildProcess = spawn(process.execPath, [saveLoop, path], { stdio: ['ignore', 'pipe', 'inherit'] })
      await once(child.stdout!, 'data')
      await sleep(Math.random() * 8)
      child.kill('SIGKILL')
      await once(child, 'exit')
      for (const file of [path, `${path}.bak`].filter(existsSync)) {
        expect(JSON.parse(readFileSync(file, 'utf8')).panes).toHaveLength(PANES)
      }
      cutShort += await sweepAtomicTemps(path, 0)
    }
  }
  await Promise.all(Array.from({ length: LANES }, (_, index) => lane(join(folder, `state-${index}.json`))))
  expect(cutShort).toBeGreaterThan(0) // some kills did land between the first byte and the rename
}, 60_000)

test('a write that the system cuts off leaves the old file', () => {
  const path = join(folder, 'limited.json')
  writeFileSync(path, '{"text":"old"}')
  const limited = `trap '' XFSZ; ulimit -f 64; exec "$0" "$1" "$2"`
  const { status, stderr } = spawnSync('sh', ['-c', limited, process.execPath, saveOnce, path], { encoding: 'utf8' })
  expect(status).not.toBe(0)
  expect(stderr).toContain('EFBIG')
  expect(readFileSync(path, 'utf8')).toBe('{"text":"old"}')
})
