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

/** Starting a process is what takes time here, so each one saves several files at once and a kill cuts off them all. */
const FILES = 10
const KILLS = 20
const LANES = 4
const PANES = 2000
/** Saving in memory where the system has such a folder: the test is about the order of steps, not about the disk. */
const SHARED_MEMORY = '/dev/shm'

const PROGRAMS = {
  loop: `let started = 0
  const saveForEver = async (file) => {
    for (let turn = 0; ; turn++) {
      await writeJsonAtomic(file, { turn, panes: Array(${PANES}).fill('панель') })
      if (turn === 0 && ++started === ${FILES}) console.log('saving')
    }
  }
  for (let index = 0; index < ${FILES}; index++) saveForEver(path + index)`,
  once: `await writeJsonAtomic(path, { text: 'a'.repeat(1e6) })`,
}

let folder: string
const program = (name: keyof typeof PROGRAMS) => join(folder, `${name}.cjs`)

beforeAll(async () => {
  folder = await mkdtemp(join(existsSync(SHARED_MEMORY) ? SHARED_MEMORY : tmpdir(), 'json-crash-'))
  const source = JSON.stringify(fileURLToPath(new URL('json-file.ts', import.meta.url)))
  for (const [name, body] of Object.entries(PROGRAMS)) {
    const main = `const save = async (path) => { ${body} }\nsave(process.argv[2])`
    writeFileSync(join(folder, `${name}.js`), `import { writeJsonAtomic } from ${source}\n${main}`)
  }
  await build({
    configFile: false,
    logLevel: 'error',
    build: {
      ssr: true,
      outDir: folder,
      emptyOutDir: false,
      rollupOptions: {
        input: Object.keys(PROGRAMS).map((name) => join(folder, `${name}.js`)),
        // The older module form starts faster, which counts for so many processes.
        output: { format: 'cjs', entryFileNames: '[name].cjs', chunkFileNames: '[name].cjs' },
      },
    },
  })
})
afterAll(() => rm(folder, { recursive: true, force: true }))

test(`${FILES * KILLS} saving loops killed at random moments never leave an unreadable file`, async () => {
  let kills = 0
  let cutShort = 0
  const lane = async (path: string) => {
    // Only a kill between the first byte and the rename proves anything: enough of them must have been such.
    while (kills < KILLS || cutShort <= KILLS) {
      kills++
      const child: ChildProcess = spawn(process.execPath, [program('loop'), path], {
        stdio: ['ignore', 'pipe', 'inherit'],
      })
      await once(child.stdout!, 'data')
      await sleep(Math.random() * 50)
      child.kill('SIGKILL')
      await once(child, 'exit')
      for (let index = 0; index < FILES; index++) {
        for (const file of [path + index, `${path + index}.bak`].filter(existsSync)) {
          expect(JSON.parse(readFileSync(file, 'utf8')).panes).toHaveLength(PANES)
        }
        const left = await sweepAtomicTemps(path + index, 0)
        // In one step: the other lanes count too.
        cutShort += left
      }
    }
  }
  // All lanes end before a fault is told: a saving loop left behind would never stop.
  const lanes = await Promise.allSettled(
    Array.from({ length: LANES }, (_, index) => lane(join(folder, `state-${index}-`))),
  )
  expect(lanes.filter(({ status }) => status === 'rejected')).toEqual([])
})

test('a write that the system cuts off leaves the old file', () => {
  const path = join(folder, 'limited.json')
  writeFileSync(path, '{"text":"old"}')
  const limited = `trap '' XFSZ; ulimit -f 64; exec "$0" "$1" "$2"`
  const { status, stderr } = spawnSync('sh', ['-c', limited, process.execPath, program('once'), path], {
    encoding: 'utf8',
  })
  expect(status).not.toBe(0)
  expect(stderr).toContain('EFBIG')
  expect(readFileSync(path, 'utf8')).toBe('{"text":"old"}')
})
