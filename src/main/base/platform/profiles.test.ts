import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join, relative } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryKeychain, takeInstanceLock } from '#desktop'
import { EXECUTOR_FOLDER, EXECUTOR_LOCK } from '#shared/team/executor'
// Loaded once here, so that no test spends its time on the first translation of the modules.
import './profile-requests.ts'

let home: string
let data: string
const children: ReturnType<typeof spawn>[] = []

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'profiles-'))
  data = join(home, 'data')
  vi.stubEnv('HOME', home)
  vi.stubEnv('USERPROFILE', home)
  vi.stubEnv('YELTO_DATA_DIR', data)
  vi.stubEnv('YELTO_PROFILE', '')
  vi.spyOn(console, 'log').mockReturnValue()
})

afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  for (const child of children.splice(0)) child.kill('SIGKILL')
})

/** The modules as another process loads them: a process learns its profile once. */
async function processOf(profile = '') {
  vi.resetModules()
  vi.stubEnv('YELTO_PROFILE', profile)
  const [roots, markers, registry, copy, requests, snapshot] = await Promise.all([
    import('./data-roots.ts'),
    import('./instance-markers.ts'),
    import('./profile-registry.ts'),
    import('./profile-copy.ts'),
    import('./profile-requests.ts'),
    import('./profile-snapshot.ts'),
  ])
  const userData = roots.activateProfile(join(home, 'shell'))
  return { ...roots, ...markers, ...registry, ...copy, ...requests, ...snapshot, userData }
}

function put(path: string, content: unknown) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
}
const read = (path: string) => readFileSync(path, 'utf8')
const readJson = (path: string) => JSON.parse(read(path))

/** A profile that is open in another, living process. */
function openElsewhere(id: string, startedAt = Date.now()) {
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' })
  children.push(child)
  const dir = id === 'default' ? data : join(data, 'instances', id)
  put(join(dir, 'instance.json'), { profile: id, pid: child.pid, version: '1', startedAt })
}

const noPrograms = async () => false
const noWindow = {
  mainWindow: () => undefined,
  openPath: async () => '',
  keychain: createMemoryKeychain(),
  hasPrograms: noPrograms,
}

test('each profile has its own folders', async () => {
  const work = await processOf(' work ')
  work.markInstanceAlive('1.0')
  expect(readdirSync(join(data, 'profiles/work')).sort()).toEqual(['agents', 'app', 'claude', 'codex', 'yelto'])
  expect(work.userData).toBe(join(data, 'profiles/work/app'))
  expect(work.yeltoPath('network.json')).toBe(join(data, 'profiles/work/yelto/network.json'))
  expect(work.claudeConfigJson()).toBe(join(data, 'profiles/work/claude/.claude.json'))
  expect(readJson(join(data, 'instances/work/instance.json'))).toMatchObject({ profile: 'work', pid: process.pid })

  const main = await processOf()
  expect(main.userData).toBe(join(data, 'app'))
  expect(existsSync(main.userData)).toBe(true)
  expect([main.yeltoDir(), main.claudeHome()]).toEqual([data, join(home, '.claude')])
  expect([main.profileEnv(), main.opencodeProfileEnv()]).toEqual([{}, {}])

  vi.stubEnv('YELTO_DATA_DIR', relative('', data))
  expect((await processOf('work')).profileEnv().CODEX_HOME).toBe(join(data, 'profiles/work/codex'))

  vi.stubEnv('YELTO_DATA_DIR', '')
  const installed = await processOf()
  expect([installed.globalDir(), installed.userData]).toEqual([join(home, '.yeltocode'), join(home, 'shell')])
})

test('folders of agents that only the user’s shell names are known from the start on, and count for his main profile', async () => {
  const [codex, other, claude] = ['codex', 'other', 'claude'].map((name) => join(home, name))
  const homes = async (profile?: string) => {
    const { codexHome, profileEnv, opencodeProfileEnv } = await processOf(profile)
    return [codexHome(), { ...profileEnv(), ...opencodeProfileEnv() }]
  }
  const learn = async (env: Record<string, string | undefined>) => {
    await processOf()
    const { learnShellHomes } = await import('./shell-homes.ts')
    await learnShellHomes(env)
  }
  await learn({ CODEX_HOME: codex, XDG_DATA_HOME: home, CLAUDE_CONFIG_DIR: 'relative', PATH: '/bin' })
  expect(await homes()).toEqual([codex, { CODEX_HOME: codex, XDG_DATA_HOME: home }])
  expect((await homes('work'))[0]).toBe(join(data, 'profiles/work/codex'))

  // What the application was started with counts more, and is not taken for the shell's.
  vi.stubEnv('CODEX_HOME', other)
  vi.stubEnv('CLAUDE_CONFIG_DIR', claude)
  expect((await homes())[0]).toBe(other)
  await learn({ CODEX_HOME: codex, CLAUDE_CONFIG_DIR: claude })
  vi.stubEnv('CODEX_HOME', undefined)
  vi.stubEnv('CLAUDE_CONFIG_DIR', undefined)
  expect(await homes()).toEqual([codex, { CODEX_HOME: codex }])

  await learn({})
  expect(await homes()).toEqual([join(home, '.codex'), {}])
  expect(readJson(join(data, 'shell-homes.json')).left).toEqual([codex, home])
})

test.each([
  ['a/../b', 'a___b'],
  ['.hidden', '_hidden'],
  ['..', '_'],
  ['', 'unknown'],
])('%j names the folder %j', async (id, safe) => {
  expect((await processOf()).safeProfileId(id)).toBe(safe)
})

test('a start without a profile serves the start-up profile while it exists', async () => {
  put(join(data, 'profiles.json'), { active: 'work', profiles: [{ id: 'work' }] })
  expect((await processOf()).activeProfileId()).toBe('default')
  mkdirSync(join(data, 'profiles/work'), { recursive: true })
  expect((await processOf()).activeProfileId()).toBe('work')
})

test('the registry is read tolerantly', async () => {
  const { normalizeRegistry } = await processOf()
  const profiles = [null, { id: ' a ', name: '' }, { id: 'a', name: 'second' }, { id: 'default', emoji: '' }, { id: 7 }]
  expect(normalizeRegistry({ active: 'gone', profiles })).toEqual({
    version: 1,
    active: 'default',
    profiles: [
      { id: 'default', name: 'Основной', emoji: '🏠', createdAt: 0, builtin: true },
      { id: 'a', name: 'a', emoji: '', createdAt: 0, usedAt: 0 },
    ],
  })
})

test.each([
  ['Для видео', 'dlya-video'],
  ['Default', 'default-2'],
  ['!!!', 'profile'],
  ['Очень длинное название профиля', 'ochen-dlinnoe-nazvanie-p'],
])('the name %j gives the id %j', async (name, id) => {
  expect((await processOf()).genId(name)).toBe(id)
})

test('a new profile never gets the id of a deleted one, by which the copies of its panes still go', async () => {
  const { addProfile, deleteProfile, genId } = await processOf()
  const { id } = addProfile('Видео', '')
  put(join(data, 'instances', id, 'pane-copies.json'), {})
  await deleteProfile(id, noPrograms)
  expect([id, genId('Видео')]).toEqual(['video', 'video-2'])
})

test('a profile is created, copied into, renamed and deleted', async () => {
  put(join(home, '.claude/skills/review/SKILL.md'), 'look twice')
  const app = await processOf()
  const requests = app.createProfileRequests(noWindow)

  const created = await requests.create({ name: 'Видео', emoji: '🎬', copyFrom: 'default', categories: ['skills'] })
  expect(created).toMatchObject({ ok: true, id: 'video', copy: { copied: ['Скиллы агентов'], errors: [] } })
  const copy = join(data, 'profiles/video/claude/skills/review/SKILL.md')
  writeFileSync(copy, 'changed here')
  expect(read(join(home, '.claude/skills/review/SKILL.md'))).toBe('look twice')
  expect((await requests.create({ name: 'Видео', emoji: '', copyFrom: '' })).copy.errors).toEqual([])

  const renamed = requests.rename({ id: 'video', name: '  ', emoji: '📹' })
  expect(renamed.profiles.map(({ id, name, emoji }) => [id, name, emoji])).toEqual([
    ['default', 'Основной', '🏠'],
    ['video', 'Видео', '📹'],
    ['video-2', 'Видео', ''],
  ])

  expect(await requests.delete('video')).toMatchObject({ ok: true })
  expect(existsSync(join(data, 'profiles/video'))).toBe(false)
  expect(existsSync(join(data, 'profiles/video-2'))).toBe(true)
  expect(requests.list().profiles.map(({ id }) => id)).toEqual(['default', 'video-2'])
})

test('what a deletion that was cut off has left goes later', async () => {
  const { sweepRemovedProfiles } = await processOf()
  put(join(data, 'profiles/.removed-old-1/yelto/secrets.bin'), 'x')
  put(join(data, 'profiles/work/yelto/x'), 'x')
  await sweepRemovedProfiles()
  expect(readdirSync(join(data, 'profiles'))).toEqual(['work'])
})

test('profiles in use are neither deleted nor imported into', async () => {
  const app = await processOf('own')
  const requests = app.createProfileRequests(noWindow)
  await requests.create({ name: 'open', emoji: '' })
  app.setActiveProfile('open')
  const inUse = 'Нельзя удалить профиль, в котором вы сейчас работаете — сначала переключитесь'
  expect(await requests.delete('default')).toEqual({ ok: false, error: 'Основной профиль удалить нельзя' })
  expect(await requests.delete('own')).toEqual({ ok: false, error: inUse })
  expect(await requests.delete('open')).toEqual({ ok: false, error: inUse })

  app.setActiveProfile('default')
  openElsewhere('open')
  expect(await requests.delete('open')).toMatchObject({ error: expect.stringContaining('открыт в другом окне') })
  const refused = { ok: false, copied: [], errors: [expect.stringContaining('Профиль запущен')] }
  expect(await requests.copy({ from: 'default', to: 'open', categories: ['skills'] })).toMatchObject(refused)
  expect(await requests.copy({ from: 'open', to: 'own', categories: ['skills'] })).toMatchObject(refused)
})

test('opening a profile keeps the start-up profile and waits only for a new window', async () => {
  const app = await processOf()
  const launched: string[] = []
  const window = { isMinimized: () => true, restore: vi.fn(), focus: vi.fn() }
  const requests = app.createProfileRequests({
    ...noWindow,
    mainWindow: () => window,
    launch: async (id) => void launched.push(id),
    waitUp: async () => false,
  })
  await requests.create({ name: 'work', emoji: '' })

  expect(await requests.switch('nobody')).toEqual({ ok: false, error: 'Профиль не найден: nobody' })
  expect(await requests.switch('default')).toEqual({ ok: true, current: true })
  expect(window.restore).toHaveBeenCalled()
  expect(await requests.switch('work')).toMatchObject({ ok: false, error: expect.stringContaining('за 25 секунд') })
  openElsewhere('work')
  expect(await requests.switch('work')).toEqual({ ok: true, running: true })
  expect(launched).toEqual(['work', 'work'])
  expect(requests.list().startup).toBe('default')
  expect(requests.list().profiles[1]?.usedAt).toBeGreaterThan(0)
})

test('a profile runs as a process of its own beside this one', async () => {
  const app = await processOf()
  const program = join(home, 'application.mjs')
  put(
    program,
    `import { mkdirSync, writeFileSync } from 'node:fs'
    const dir = process.env.YELTO_DATA_DIR + '/instances/' + process.env.YELTO_PROFILE
    mkdirSync(dir, { recursive: true })
    writeFileSync(dir + '/instance.json', JSON.stringify({ pid: process.pid, startedAt: Date.now(), args: process.argv.slice(2) }))
    setTimeout(() => {}, 60_000)`,
  )
  const own = process.argv
  process.argv = [process.execPath, program, '--shot']
  try {
    const requests = app.createProfileRequests(noWindow)
    await requests.create({ name: 'work', emoji: '' })
    expect(await requests.switch('work')).toEqual({ ok: true })
  } finally {
    process.argv = own
  }
  const { pid, args } = readJson(join(data, 'instances/work/instance.json'))
  process.kill(pid)
  expect([pid === process.pid, args]).toEqual([false, []])
})

test('once an upgrade has removed our Node.js, only a start that brings its own opens the application', async () => {
  const app = await processOf()
  const { launchProfileProcess } = await import('./profile-process.ts')
  const requests = app.createProfileRequests(noWindow)
  await requests.create({ name: 'work', emoji: '' })
  const { execPath } = process
  process.execPath = join(home, 'gone')
  try {
    const error = expect.stringContaining('Перезапустите YeltoCode')
    expect(await requests.switch('work')).toEqual({ ok: false, error })
    await launchProfileProcess('default', [execPath, '--version'])
  } finally {
    process.execPath = execPath
  }
})

test('an application that is started from a pane is no part of it', async () => {
  await processOf()
  const { leavePane } = await import('./nested-session.ts')
  const own = { CODEX_HOME: '/own/codex', YELTO_PROFILE: 'work', ANTHROPIC_API_KEY: '' }
  const env = {
    ...own,
    YELTO_PANE_ID: 'p',
    YELTO_CONTROL_FILE: join(data, 'control.json'),
    CLAUDE_CONFIG_DIR: join(data, 'profiles/work/claude'),
  }
  leavePane(env)
  expect(env).toEqual(own)

  const further = { CODEX_HOME: join(data, 'accounts/a/codex'), CLAUDE_CODE_OAUTH_TOKEN: 'token' }
  const onAccounts = { ...further, YELTO_PANE_ID: 'p', ANTHROPIC_API_KEY: '', ANTHROPIC_AUTH_TOKEN: '' }
  leavePane(onAccounts)
  expect(onAccounts).toEqual({})
})

test('what npm adds for its start is no part of the user’s environment', async () => {
  await processOf()
  const { leaveNpm } = await import('./nested-session.ts')
  const npmrc = join(home, '.npmrc')
  put(npmrc, 'legacy-peer-deps = true\n')
  const ofCompany = join(home, 'etc/npmrc')
  put(ofCompany, 'registry=https://npm.corp.test/\n')
  const own = { npm_config_userconfig: npmrc, npm_config_offline: 'true' }
  const his = ['/a/shop/node_modules/.bin', '/bin']
  const env: Record<string, string> = {
    ...own,
    npm_package_json: '/a/yelto/package.json',
    npm_config_legacy_peer_deps: 'true',
    npm_config_globalconfig: ofCompany,
    npm_config_global_prefix: home,
    npm_config_registry: 'https://npm.corp.test/',
    npm_config_prefix: '/usr',
    INIT_CWD: '/a/yelto',
    EDITOR: 'vi',
    PATH: ['/a/yelto/node_modules/.bin', '/a/node_modules/.bin', '/npm/node-gyp-bin', ...his].join(delimiter),
  }
  const elsewhere: Record<string, string> = { ...env, npm_config_global_prefix: '/usr' }
  leaveNpm(env)
  expect(env).toEqual({ ...own, PATH: his.join(delimiter) })
  leaveNpm(elsewhere)
  expect(elsewhere).toEqual({ ...env, npm_config_globalconfig: ofCompany })
})

test('the Node.js that nvm was to start the application with is not forced on projects, unless agents need it', async () => {
  await processOf()
  const { leaveNvm } = await import('./nested-session.ts')
  const chosen = join(home, '.nvm/versions/node/v22.0.0/bin')
  const before = { NVM_BIN: chosen, PATH: [chosen, '/bin'].join(delimiter) }
  const left = () => {
    const env = { ...before }
    leaveNvm(env)
    return env
  }
  put(join(chosen, 'node'), '')
  expect(left()).toEqual({ ...before, PATH: '/bin' })
  put(join(chosen, 'claude'), '')
  expect(left()).toEqual(before)
})

test('a pane is not taken for the terminal from which the application was started', async () => {
  await processOf()
  const { leaveTerminal } = await import('./nested-session.ts')
  // Start files that open tmux wherever there is none would do so in every pane.
  const own = { TERM: 'xterm-256color', COLORTERM: 'truecolor', TMUX: '/tmp/tmux-1000/default,7,0' }
  const ofEditor = { TERM_PROGRAM: 'vscode', TERM_PROGRAM_VERSION: '1.99', CLAUDE_CODE_SSE_PORT: '4242' }
  const others = { TERM_SESSION_ID: 'w0', KITTY_WINDOW_ID: '1', GPG_TTY: '/dev/pts/0' }
  const env = { ...own, ...ofEditor, VTE_VERSION: '7600', ...others }
  leaveTerminal(env)
  expect(env).toEqual(own)
})

test('a damaged registry is kept before it is replaced', async () => {
  const app = await processOf()
  put(join(data, 'profiles.json'), '{"profiles": [{"id": "lost"')
  app.addProfile('new', '')
  const kept = readdirSync(data).find((name) => /^profiles\.json\.broken-\d{13}$/.test(name))
  expect(read(join(data, kept!))).toContain('lost')
  expect(app.readRegistry().profiles.map(({ id }) => id)).toEqual(['default', 'new'])
})

test('markers tell which profiles are open, and which was first', async () => {
  const app = await processOf('b')
  app.markInstanceAlive('1.0')
  const own = app.liveProfiles().get('b')!.startedAt
  expect([app.isSoleInstance(), app.isPrimaryProfileInstance()]).toEqual([true, true])

  openElsewhere('deleted', 1)
  mkdirSync(join(data, 'profiles/c'))
  openElsewhere('c', own)
  expect([app.isSoleInstance(), app.isPrimaryProfileInstance()]).toEqual([false, true])
  mkdirSync(join(data, 'profiles/a'))
  openElsewhere('a', own)
  expect(app.isPrimaryProfileInstance()).toBe(false)
  expect([...app.liveProfiles().keys()].sort()).toEqual(['a', 'b', 'c'])

  const before = 1_000_000_000
  expect(app.markerPredatesBoot(before - 120_000, before + 5000, 5)).toBe(true)
  expect(app.markerPredatesBoot(before - 30_000, before + 5000, 5)).toBe(false)
  expect(app.markerPredatesBoot(0, before, 5)).toBe(false)
})

test('a clock that was set forward closes no profile', async () => {
  const app = await processOf()
  mkdirSync(join(data, 'profiles/work'), { recursive: true })
  openElsewhere('work', 1)
  expect(app.liveProfiles().has('work')).toBe(false)
  const lock = takeInstanceLock(join(data, 'instances/work'), () => {})
  expect(app.liveProfiles().has('work')).toBe(true)
  lock?.release()
})

test('the shared copy of an instance file belongs to the first live process', async () => {
  const app = await processOf('work')
  const shared = join(data, 'control.json')
  openElsewhere('default')
  const { pid } = readJson(join(data, 'instance.json'))
  put(shared, { port: 1, pid })
  app.writeInstanceJson('control.json', { port: 2, pid: 3 })
  expect(readJson(shared)).toEqual({ port: 1, pid })
  const own = join(data, 'instances/work/control.json')
  expect(readJson(own)).toEqual({ port: 2, pid: process.pid })
  expect(statSync(own).mode & 0o777).toBe(0o600)

  put(shared, { port: 1, pid: 2 ** 30 })
  app.writeInstanceJson('control.json', { port: 2 })
  expect(readJson(shared)).toEqual({ port: 2, pid: process.pid })
  put(own, { pid })
  app.cleanupInstanceJson('control.json')
  expect([existsSync(own), existsSync(shared)]).toEqual([true, false])
})

test('a size counts each file once', async () => {
  const app = await processOf()
  const from = join(data, 'profiles', app.addProfile('from', '').id)
  put(join(from, 'claude/log'), 'x'.repeat(1000))
  put(join(data, 'app/state.json'), 'x'.repeat(500))
  const registry = statSync(join(data, 'profiles.json')).size
  expect(await app.profileSize('from')).toBe(1000)
  expect(await app.profileSize('default')).toBe(1500 + registry)
})

test('a profile is not deleted while its executor or programs in its panes work', async () => {
  const { addProfile, deleteProfile, pathsFor, profileRoot } = await processOf()
  const { id } = addProfile('busy', '')
  const folder = join(pathsFor(id).yelto, EXECUTOR_FOLDER)
  mkdirSync(folder)
  const executor = new Sqlite(join(folder, EXECUTOR_LOCK))
  executor.exec('BEGIN EXCLUSIVE')
  await expect(deleteProfile(id, noPrograms)).rejects.toThrow('ещё работают фоновые задачи')
  executor.close()
  await expect(deleteProfile(id, async (profile) => profile === id)).rejects.toThrow('ещё работают программы')
  expect(existsSync(folder)).toBe(true)
  const { platform } = await import('#shared/platform')
  const forget = vi.spyOn(platform, 'forgetClaudeCredentials')
  await deleteProfile(id, noPrograms)
  expect(existsSync(profileRoot(id))).toBe(false)
  // On macOS the login lies elsewhere.
  expect(forget).toHaveBeenCalledExactlyOnceWith(pathsFor(id).claude)
})

test('a profile whose application is still on its way out is deleted once that has left, and no other with it', async () => {
  const { addProfile, deleteProfile, pathsFor, profileRoot, readRegistry } = await processOf()
  const { id } = addProfile('Уходящий', '')
  const { app } = pathsFor(id)
  const lock = takeInstanceLock(app, () => {})
  const deleted = deleteProfile(id, noPrograms)
  await new Promise(setImmediate)
  expect(readRegistry().profiles).toHaveLength(2)
  addProfile('meanwhile', '')
  put(join(app, 'last-words'), 'x')
  lock?.release()
  await deleted
  expect(existsSync(profileRoot(id))).toBe(false)
  expect(readRegistry().profiles.map((profile) => profile.id)).toEqual(['default', 'meanwhile'])
})
