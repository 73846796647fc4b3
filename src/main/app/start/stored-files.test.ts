// The life of what the application stores: a day's work, then damage to every file of it, then the next day.
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryDesktop, createMemoryKeychain, type MemoryDesktop, type PageMessages } from '#desktop'
import { createTestWeb } from '#main/browser/panes/testing'
import { seemingTerminals } from '#main/programs/terminals/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createSubsystems, type Subsystems } from './subsystems.ts'
import { quitAll } from './testing.ts'

let home: string
let data: string
let app: Subsystems
let desktop: MemoryDesktop
let table: PageMessages

/** A copy of the files that a day's work leaves. */
let worked: string
let hasWorked = false

const ask = (channel: string, ...args: unknown[]) =>
  table.request(desktop.windows.list()[0]!.page, channel, args) as Promise<never>

async function start() {
  app = createSubsystems({ dist: home, userData: join(data, 'app') }, { quitting: () => false, quit() {}, leave() {} })
  const memory = createMemoryDesktop()
  const { web } = createTestWeb(memory)
  desktop = { ...memory, web: async () => web }
  await app.shell.openDesktop(async ({ messages }) => {
    table = messages
    return desktop
  })
  desktop.dialogs.answer.path = () => join(home, 'ding.wav')
  app.stored.keychain.use(createMemoryKeychain())
  await app.stored.loadSettings()
  await app.stored.loadWorkspaces()
  app.shell.openWindows(undefined)
  app.terminals.takeBackend(seemingTerminals(new Set()))
}

/** What the user makes, and where he finds it again. */
const THINGS: Record<string, { make(name: string): Promise<unknown>; list(): Promise<unknown> }> = {
  prompts: { make: (title) => ask('prompts:save', { title, body: title }), list: () => ask('prompts:list') },
  agents: {
    async make(name) {
      const { id } = (await ask('agent:create', { name })) as { id: string }
      await ask('agent:update', id, { role: 'reviewer' })
    },
    list: () => ask('agents:list'),
  },
  chats: {
    async make(title) {
      const { id } = (await ask('thread:create', { cwd: home, engine: 'claude', title })) as { id: string }
      await ask('chat:update', id, { pinned: true })
    },
    list: () => ask('chats:list'),
  },
  routines: {
    async make(name) {
      const { id: agentId } = (await ask('agent:create', { name: `for ${name}` })) as { id: string }
      const schedule = { kind: 'interval', everyMin: 60 }
      await ask('routine:save', { agentId, name, instruction: name, schedule, enabled: false })
    },
    list: () => ask('routines:list'),
  },
  'browser profiles': { make: (name) => ask('browser:profilesCreate', name), list: () => ask('browser:profilesList') },
  proxies: {
    make: (name) => ask('net:addProxies', `http://${name}.test:8080`, name),
    list: () => ask('net:snapshot'),
  },
  sounds: {
    async make(name) {
      desktop.dialogs.answer.path = () => join(home, `${name}.wav`)
      writeFileSync(join(home, `${name}.wav`), name)
      await ask('sounds:import')
    },
    list: () => ask('sounds:list'),
  },
  'profiles of the application': {
    make: (name) => ask('profiles:create', { name, emoji: '' }),
    list: () => ask('profiles:list'),
  },
  "chats of the application's own agent": {
    async make(name) {
      const { id } = (await ask('yeltGlobal:create')) as { id: string }
      // The backup lacks the last change.
      for (const _twice of [1, 2]) await ask('yeltGlobal:rename', id, name)
    },
    list: () => ask('yeltGlobal:get'),
  },
}

async function work(name: string) {
  for (const thing of Object.values(THINGS)) await thing.make(name)
}
async function found(name: string) {
  const kinds = await Promise.all(
    Object.entries(THINGS).map(async ([kind, { list }]) =>
      JSON.stringify((await list()) ?? null).includes(name) ? kind : [],
    ),
  )
  return kinds.flat()
}

const storedFiles = (ending: RegExp) =>
  readdirSync(data, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && ending.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))

beforeAll(() => {
  worked = mkdtempSync(join(tmpdir(), 'worked-'))
})
afterAll(() => removeFolder(worked))
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'life-'))
  data = join(home, 'data')
  mkdirSync(join(data, 'app'), { recursive: true })
  vi.stubEnv('HOME', home)
  vi.stubEnv('YELTO_DATA_DIR', data)
  vi.stubEnv('CLAUDE_CONFIG_DIR', '')
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue()
})
afterEach(async () => {
  await quitAll(app)
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  removeFolder(home)
})

/** The next day, with the files of the last one. */
async function nextDay(damage: (files: string[]) => void = () => {}) {
  if (!hasWorked) {
    await start()
    await work('first')
    await work('second')
    await quitAll(app)
    cpSync(data, worked, { recursive: true })
    hasWorked = true
  }
  cpSync(worked, data, { recursive: true })
  // Nobody misses the size of a window.
  damage(storedFiles(/(?<!window-\w+)\.json$/))
  await start()
  await app.all
    .flatMap(({ start = [] }) => start)
    .find(({ name }) => name === 'recovery-warning')!
    .run()
}

/** All that the user was told of damaged files. */
const told = () => desktop.dialogs.boxes.map(({ detail = '' }) => detail).join('\n')

test('what the user makes is there the next day', async () => {
  await nextDay()
  expect(await found('first')).toEqual(Object.keys(THINGS))
  expect(await found('second')).toEqual(Object.keys(THINGS))
})

const DAMAGES: Record<string, (text: string) => string> = {
  'cut in half': (text) => text.slice(0, text.length / 2),
  empty: () => '',
  'full of zeros': (text) => '\0'.repeat(text.length),
  'of another program': () => '"text"',
}

test.each(Object.keys(DAMAGES))('all files are %s: their backups serve', async (kind) => {
  await nextDay((files) => {
    for (const path of files) writeFileSync(path, DAMAGES[kind]!(readFileSync(path, 'utf8')))
  })
  expect(await found('first')).toEqual(Object.keys(THINGS))
  await work('third')
  expect(await found('third')).toEqual(Object.keys(THINGS))
})

test('the user is told of every damaged file, and not of each in a box of its own', async () => {
  let damaged: string[] = []
  await nextDay((files) => {
    damaged = files
    for (const path of files) writeFileSync(path, '{')
  })
  await found('first')
  await vi.waitFor(() => expect(damaged.filter((path) => !told().includes(path))).toEqual([]), { timeout: 20_000 })
  expect(told()).toContain('.broken-')
  // A busy machine may read some of them later than the others.
  expect(desktop.dialogs.boxes.length).toBeLessThan(damaged.length / 2)
})

test('neither a file nor its backup is left: a new life begins, and what there was is kept', async () => {
  const damaged: string[] = []
  await nextDay((files) => {
    for (const path of files) {
      const half = readFileSync(path, 'utf8').slice(0, 60)
      damaged.push(half)
      for (const file of [path, `${path}.bak`]) writeFileSync(file, half)
    }
  })
  expect(await found('first')).toEqual([])
  await work('third')
  expect(await found('third')).toEqual(Object.keys(THINGS))
  await quitAll(app)
  const kept = storedFiles(/\.broken-\d+$/).map((path) => readFileSync(path, 'utf8'))
  expect(kept).toEqual(expect.arrayContaining(damaged))
})

test('files are missing: their backups serve', async () => {
  await nextDay((files) => {
    for (const path of files) rmSync(path)
  })
  expect(await found('first')).toEqual(Object.keys(THINGS))
})

test('files of a newer version, with more in them, are read', async () => {
  await nextDay((files) => {
    for (const path of files) {
      const stored = JSON.parse(readFileSync(path, 'utf8'))
      if (!Array.isArray(stored))
        writeFileSync(path, JSON.stringify({ ...stored, version: 99, more: { than: ['we', 'know'] } }))
    }
  })
  expect(await found('second')).toEqual(Object.keys(THINGS))
  expect(told()).toBe('')
})

test('files that nobody may read now are not written over', async () => {
  let paths: string[] = []
  await nextDay((files) => {
    paths = files
    for (const path of files) {
      rmSync(path)
      mkdirSync(path)
    }
  })
  // A list may also be refused, with the reason.
  await Promise.allSettled(Object.values(THINGS).map(({ list }) => list()))
  for (const { make } of Object.values(THINGS)) await make('third').catch(() => {})
  for (const path of paths) expect(readdirSync(path)).toEqual([])
  await vi.waitFor(() => expect(paths.filter((path) => !told().includes(path))).toEqual([]), { timeout: 20_000 })
  expect(told()).toContain('нет доступа')
})
