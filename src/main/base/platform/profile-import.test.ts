import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryKeychain } from '#desktop'
import type { CollisionChoice } from '#shared/window/profiles'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { COPY_CATEGORIES } from './copy-categories.ts'
import { initProfiles } from './data-roots.ts'
import { createKeyStore } from './key-store.ts'
import { copyBetween, filledProfiles } from './profile-copy.ts'
import { addProfile } from './profile-registry.ts'
import { createProfileRequests } from './profile-requests.ts'
import { profilesSnapshot } from './profile-snapshot.ts'
import { testKeychain } from './test-keychain.ts'

const keychain = testKeychain()
let from: string
let to: string
let data: string

beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), 'import-'))
  vi.stubEnv('YELTO_DATA_DIR', data)
  initProfiles({ defaultUserData: join(data, 'shell') })
  for (const name of ['from', 'to']) addProfile(name, '')
  from = join(data, 'profiles/from')
  to = join(data, 'profiles/to')
})
afterEach(() => {
  vi.unstubAllEnvs()
  removeFolder(data)
})

function put(path: string, content: unknown) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
}
const read = (path: string) => readFileSync(path, 'utf8')
const readJson = (path: string) => JSON.parse(read(path))

const bring = (categories: string[], collisions?: CollisionChoice) =>
  copyBetween('from', 'to', categories, { keychain, collisions })

/** The paths and the contents of all files below a folder. */
const contents = (folder: string): string =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .sort()
    .map((path) => `${relative(folder, path)}\n${read(path)}\n`)
    .join('')

const library = (folder: string, own: string, both: string) => ({
  [`yelto/${folder}/index.json`]: {
    items: [
      { id: own, name: own, file: `${own}.bin` },
      { id: 'common', name: 'common', file: 'common.bin' },
    ],
  },
  [`yelto/${folder}/${own}.bin`]: own,
  [`yelto/${folder}/common.bin`]: both,
})

/** What a profile has of each category: `own` it alone has, and "common" is in both profiles, where `both` differs. */
const FULL: Record<string, (own: string, both: string) => Record<string, unknown>> = {
  settings: (_own, both) => ({ 'app/settings.json': { themeId: both } }),
  workspaces: (own, both) => ({
    'app/state.json': {
      version: 2,
      workspaces: [
        { id: own, name: own, root: '/project', panes: [] },
        { id: 'common', name: 'common', root: both, panes: [] },
      ],
      mainCanvas: [{ workspaceId: own, paneId: own }],
      mainCanvasAuto: true,
    },
  }),
  prompts: (own, both) => ({
    'app/prompts.json': [
      { id: own, title: own, body: own, createdAt: 1 },
      { title: `without id ${own}`, body: '' },
      { id: 'common', title: 'common', body: both, createdAt: 1 },
    ],
  }),
  stats: (_own, both) => ({ 'app/stats.json': { version: 1, byUser: { guest: { unlocked: [both] } } } }),
  backgrounds: (own, both) => ({ ...library('backgrounds', own, both), ...library('sounds', own, both) }),
  skills: (own, both) => ({
    [`claude/skills/${own}/SKILL.md`]: own,
    'claude/skills/common/SKILL.md': both,
    [`agents/skills/${own}/SKILL.md`]: own,
  }),
  plugins: (own, both) => ({
    'claude/plugins/installed_plugins.json': {
      version: 2,
      plugins: { [`${own}@market`]: [{ scope: 'user' }], 'common@market': [{ version: both }] },
    },
    'claude/plugins/known_marketplaces.json': { [own]: {}, common: { source: both } },
    [`claude/plugins/cache/market/${own}/1.0.0/plugin.json`]: own,
    'claude/settings.json': { model: 'opus', enabledPlugins: { [`${own}@market`]: true } },
  }),
  'claude-md': (_own, both) => ({ 'claude/CLAUDE.md': both }),
  'claude-settings': (_own, both) => ({ 'claude/settings.json': { model: both } }),
  mcp: (own, both) => ({
    'claude/.claude.json': { mcpServers: { [own]: { command: own }, common: { command: both } } },
    'yelto/secrets.bin': {
      version: 1,
      encrypted: true,
      values: { [own]: own, common: both },
      owners: { [own]: [own], shared: [own, 'common'] },
    },
  }),
  'codex-config': (_own, both) => ({ 'codex/config.toml': `model = "${both}"` }),
  network: (own, both) => ({
    'yelto/network.json': {
      policy: { mode: 'proxy', defaultProxyId: both },
      proxies: [{ id: own, name: own, secret: own }],
      accounts: [{ id: 'common', name: 'common', proxyId: both }],
    },
    [`yelto/accounts/${own}/codex/config.toml`]: own,
  }),
  browser: (own, both) => ({
    'yelto/browser-credentials.json': {
      version: 1,
      encrypted: true,
      items: [
        { id: own, profileId: own, origin: 'https://site.test', username: 'anna', secret: own },
        { id: `same as ${both}`, profileId: 'main', origin: 'https://site.test', username: 'anna', secret: both },
      ],
      never: [`main|https://${own}.test`],
    },
    'yelto/browser-profiles.json': {
      profiles: [
        { id: 'main', name: 'Основной', createdAt: Math.random() },
        { id: own, name: own },
      ],
      defaultId: 'main',
    },
  }),
}

test.each(COPY_CATEGORIES.map(({ id, label }) => [id, label]))(
  'both profiles are full of "%s": nothing is lost without a question',
  async (id, label) => {
    const fill = (profile: string, side: string) => {
      for (const [path, content] of Object.entries(FULL[id]!(`own-${side}`, `both-${side}`)))
        put(join(profile, path), content)
    }
    fill(from, 'theirs')
    fill(to, 'mine')
    const ownThings = contents(from).includes('own-theirs') ? ['own-mine', 'own-theirs'] : []
    const before = contents(to)

    const asked = await bring([id])
    expect(asked).toMatchObject({ copied: [], errors: [], collisions: [{ category: label }] })
    expect(contents(to)).toBe(before)

    for (const [choice, stays, goes] of [
      ['keep', 'both-mine', 'both-theirs'],
      ['replace', 'both-theirs', 'both-mine'],
    ] as const) {
      expect(await bring([id], choice)).toEqual({ copied: [id], empty: [], errors: [], collisions: [] })
      const after = contents(to)
      for (const thing of [...ownThings, stays]) expect(after, choice).toContain(thing)
      expect(after, choice).not.toContain(goes)
    }
    // Once more, there is nothing left to ask and nothing to double.
    const after = contents(to)
    expect(await bring([id])).toMatchObject({ copied: [id], collisions: [] })
    expect(contents(to)).toBe(after)
  },
)

test('a skill that is replaced is the other one, whole, or stays what it was', async () => {
  const [theirs, mine] = [join(from, 'claude/skills/deploy'), join(to, 'claude/skills/deploy')]
  put(join(theirs, 'SKILL.md'), 'new')
  put(join(theirs, 'same.md'), 'same')
  put(join(theirs, 'lib/new.py'), 'new')
  put(join(mine, 'SKILL.md'), 'old')
  put(join(mine, 'same.md'), 'same')
  put(join(mine, 'lib/old.py'), 'old')
  put(join(to, 'claude/skills/own/SKILL.md'), 'own')

  // A folder cannot take the place of a file: the copy breaks off.
  put(join(from, 'claude/skills/tool/run.sh'), 'run')
  put(join(to, 'claude/skills/tool'), 'a file')
  const before = contents(to)
  expect(await bring(['skills'], 'replace')).toMatchObject({ copied: [], errors: [expect.any(String)] })
  expect(contents(to)).toBe(before)

  rmSync(join(to, 'claude/skills/tool'))
  rmSync(join(from, 'claude/skills/tool'), { recursive: true })
  expect(await bring(['skills'], 'replace')).toMatchObject({ copied: ['skills'], errors: [] })
  expect(contents(mine)).toBe(contents(theirs))
  expect(readdirSync(join(to, 'claude/skills')).sort()).toEqual(['deploy', 'own'])
})

test('the question names what differs', async () => {
  for (const id of ['mcp', 'network', 'browser', 'skills', 'settings']) {
    for (const [profile, side] of [
      [from, 'a'],
      [to, 'b'],
    ] as const) {
      for (const [path, content] of Object.entries(FULL[id]!(`own-${side}`, `both-${side}`)))
        put(join(profile, path), content)
    }
  }
  const { collisions } = await bring(['settings', 'mcp', 'network', 'browser', 'skills'])
  expect(collisions.map(({ names }) => names)).toEqual([
    [],
    ['common'],
    ['сценарий защиты', 'common'],
    ['anna (https://site.test)'],
    ['common'],
  ])
})

test('a plugin that was imported lies in the profile that lists it', async () => {
  const folder = 'claude/plugins/cache/market/hello/1.0.0'
  put(join(from, folder, 'plugin.json'), '{}')
  const plugins = { 'hello@market': [{ scope: 'user', installPath: join(from, folder) }] }
  put(join(from, 'claude/plugins/installed_plugins.json'), { version: 2, plugins })
  expect(await bring(['plugins'])).toMatchObject({ copied: ['plugins'], errors: [] })
  const [entry] = readJson(join(to, 'claude/plugins/installed_plugins.json')).plugins['hello@market']
  expect(entry.installPath).toBe(join(to, folder))
  expect(existsSync(join(entry.installPath, 'plugin.json'))).toBe(true)
})

test('keys that an older version left unsealed join sealed ones, and all of them open', async () => {
  const plain = Buffer.from('old-key').toString('base64')
  put(join(from, 'yelto/secrets.bin'), { version: 1, encrypted: false, values: { OLD: plain }, owners: { a: ['OLD'] } })
  const keys = () => createKeyStore({ folder: join(to, 'yelto'), keychain })
  keys().rememberSecrets('b', { NEW: 'new-key' })
  expect(await bring(['mcp'])).toMatchObject({ copied: ['mcp'], errors: [] })
  expect(keys().storedSecretEnv()).toEqual({ OLD: 'old-key', NEW: 'new-key' })
  expect(contents(to)).not.toContain(plain)
})

test('the time of use and the random part of a seal make no difference', async () => {
  const keychain = createMemoryKeychain()
  for (const [profile, time] of [
    [from, 7],
    [to, 5],
  ] as const) {
    const workspace = { id: 'w', name: 'w', root: '/project', panes: [{ id: 'p' }] }
    put(join(profile, 'app/state.json'), { workspaces: [workspace], paneUsedAt: { p: time } })
    createKeyStore({ folder: join(profile, 'yelto'), keychain }).rememberSecrets('server', { TOKEN: 'same' })
  }
  const copied = ['workspaces', 'mcp']
  expect(await copyBetween('from', 'to', copied, { keychain })).toMatchObject({ copied, collisions: [] })
  expect(readJson(join(to, 'app/state.json')).paneUsedAt).toEqual({ p: 7 })
})

test.each([
  ['workspaces', 'app/state.json', { version: 9, workspaces: { list: [] } }],
  ['workspaces', 'app/state.json', { workspaces: [{ id: 'half' }] }],
  ['prompts', 'app/prompts.json', { version: 9, prompts: [] }],
])('%s that this version cannot read do not spoil those of the other profile: %s %j', async (id, path, strange) => {
  for (const [file, content] of Object.entries(FULL[id]!('own', 'both'))) put(join(to, file), content)
  put(join(from, path), strange)
  const before = contents(to)
  for (const choice of ['keep', 'replace'] as const) {
    expect(await bring([id], choice)).toMatchObject({ copied: [], errors: [expect.any(String)] })
    expect(contents(to)).toBe(before)
  }
})

test('a profile that is being filled is neither opened nor deleted, and takes nothing else', async () => {
  put(join(from, 'claude/CLAUDE.md'), 'rules')
  const launch = vi.fn()
  const hasPrograms = async () => false
  const requests = createProfileRequests({
    mainWindow: () => undefined,
    openPath: vi.fn(),
    keychain,
    hasPrograms,
    launch,
  })
  const copying = bring(['claude-md'])
  expect(filledProfiles()).toEqual(['to'])
  const refusal = expect.stringContaining('ещё переносятся данные')
  expect(await requests.switch('to')).toEqual({ ok: false, error: refusal })
  expect(await requests.delete('to')).toEqual({ ok: false, error: refusal })
  expect(await bring(['settings'])).toMatchObject({ errors: [refusal] })
  expect(await copying).toMatchObject({ copied: ['claude-md'] })
  expect(filledProfiles()).toEqual([])
  expect(launch).not.toHaveBeenCalled()
  expect(await requests.delete('to')).toMatchObject({ ok: true })
})

test("sign-ins stay behind, and Codex's list of where its conversations lie", async () => {
  for (const file of ['state_5.sqlite', 'state_5.sqlite-wal']) put(join(from, 'yelto/accounts/one', file), from)
  put(join(from, 'yelto/accounts/one/Auth.json'), 'token')
  put(join(from, 'yelto/accounts/one/config.toml'), 'model = 1')
  put(join(to, 'yelto/accounts/one/Auth.json'), 'own token')
  expect(await bring(['network', 'no such'])).toMatchObject({ copied: ['network'], empty: [], errors: [] })
  expect(readdirSync(join(to, 'yelto/accounts/one')).sort()).toEqual(['Auth.json', 'config.toml'])
  expect(read(join(to, 'yelto/accounts/one/Auth.json'))).toBe('own token')
})

test("an account's links to its profile's setup stay behind, and its conversations stay as they went on", async () => {
  const home = 'yelto/accounts/one/codex'
  const setUp = (profile: string, side: string) => {
    put(join(profile, 'codex/config.toml'), side)
    put(join(profile, 'codex/skills/deploy/SKILL.md'), side)
    put(join(profile, home, 'sessions/talk.jsonl'), side)
    put(join(profile, home, `sessions/${side}.jsonl`), side)
    symlinkSync(join(profile, 'codex/config.toml'), join(profile, home, 'config.toml'))
  }
  setUp(from, 'theirs')
  // One home has a folder of its own where the other has a link.
  put(join(from, home, 'skills/deploy/SKILL.md'), 'theirs')
  symlinkSync(join(from, 'codex/skills'), join(from, home, 'prompts'))
  expect(await bring(['network'])).toMatchObject({ copied: ['network'], errors: [] })
  expect(readdirSync(join(to, home)).sort()).toEqual(['sessions', 'skills'])

  rmSync(join(to, home), { recursive: true })
  setUp(to, 'mine')
  symlinkSync(join(to, 'codex/skills'), join(to, home, 'skills'))
  const setup = contents(join(to, 'codex'))
  expect(await bring(['network'])).toMatchObject({ copied: ['network'], collisions: [] })
  put(join(from, home, 'history.jsonl'), 'theirs')
  put(join(to, home, 'history.jsonl'), 'mine')
  expect(await bring(['network'], 'replace')).toMatchObject({ copied: ['network'], errors: [] })
  expect(contents(join(to, 'codex'))).toBe(setup)
  expect(read(join(to, home, 'history.jsonl'))).toBe('theirs')
  expect(read(join(to, home, 'sessions/talk.jsonl'))).toBe('mine')
  expect(readdirSync(join(to, home, 'sessions')).sort()).toEqual(['mine.jsonl', 'talk.jsonl', 'theirs.jsonl'])
})

test("of Claude Code's own file only the servers travel, and a damaged one is never guessed at", async () => {
  const [source, target] = [join(from, 'claude/.claude.json'), join(to, 'claude/.claude.json')]
  put(source, { mcpServers: { a: 1 }, projects: { secret: 1 } })
  put(target, `\uFEFF${JSON.stringify({ projects: { mine: 1 }, mcpServers: { b: 2 } })}`)
  expect(await bring(['mcp'])).toMatchObject({ copied: ['mcp'], errors: [] })
  expect(readJson(target)).toEqual({ projects: { mine: 1 }, mcpServers: { a: 1, b: 2 } })

  for (const [path, whose] of [
    [target, 'профиле-приёмнике'],
    [source, 'исходном профиле'],
  ] as const) {
    writeFileSync(path, '{ half')
    const { empty, errors } = await bring(['mcp'])
    expect([empty, errors]).toEqual([['mcp'], [expect.stringContaining(`MCP-серверы: .claude.json в ${whose}`)]])
  }
  expect(read(target)).toBe('{ half')
})

test('copied folders lead nowhere into the source', async () => {
  const skills = join(from, 'claude/skills')
  put(join(from, 'agents/skills/shared/SKILL.md'), 'shared')
  put(join(skills, 'own/tool.sh'), 'own')
  symlinkSync('../../agents/skills/shared', join(skills, 'shared'))
  symlinkSync(join(skills, 'own'), join(skills, 'alias'))
  symlinkSync('..', join(from, 'agents/skills/shared/circle'))
  symlinkSync('nowhere', join(skills, 'dangling'))
  for (const _again of [1, 2]) expect(await bring(['skills'])).toMatchObject({ copied: ['skills'], errors: [] })
  const copied = join(to, 'claude/skills')
  expect(readdirSync(copied).sort()).toEqual(['alias', 'own', 'shared'])
  expect(readlinkSync(join(copied, 'alias'))).toBe('own')
  writeFileSync(join(copied, 'shared/SKILL.md'), 'changed')
  expect(read(join(from, 'agents/skills/shared/SKILL.md'))).toBe('shared')
})

test('the coordinates of a running browser server are no user data', async () => {
  put(join(from, 'yelto/browser.json'), { port: 1, pid: 5 })
  expect(profilesSnapshot().profiles[1]).toMatchObject({ id: 'from', hasData: [] })
  expect(await bring(['browser'])).toMatchObject({ copied: [], empty: ['browser'], errors: [] })
})
