import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { configuration } from '#main/base/platform'
import { testKeychain } from '#main/base/platform/testing'
import type { CatalogItem, InstallProgress } from '#shared/library/items'
import { openLibrary, startService, testItem } from './testing.ts'

const KEY = 'tok-123456'

const remote = (id: string): CatalogItem =>
  testItem({
    id: `mcp:test/${id}`,
    inputs: [{ key: 'authorization', env: 'Authorization', type: 'secret', required: true, labelRu: 'Ключ' }],
    install: { via: 'mcp-add-json', name: id, mcpJson: { type: 'http', url: 'https://mcp.example.test/mcp' } },
  })

const readJson = (...path: string[]) => JSON.parse(readFileSync(join(...path), 'utf8'))

test('a server with a key: the key is in no file, no command line and no line for the user', async () => {
  const { agents, keys, preview, install, progress, on } = openLibrary([remote('demo')])
  const installed = vi.fn()
  on('installed', installed)
  // Copied with the word that stands before it in the header.
  const inputs = { authorization: `Bearer ${KEY}` }
  const request = { itemId: 'mcp:test/demo', scope: 'project', cwd: agents.project, inputs }
  const record = `{"type":"http","url":"https://mcp.example.test/mcp","headers":{"Authorization":"Bearer \${Authorization}"}}`
  const command = `claude mcp add-json demo '${record}' -s project`

  expect(await preview(request)).toEqual({ preview: command, via: 'mcp-add-json' })
  expect(await install({ ...request, inputs: {} })).toMatchObject({ code: 'inputs', error: 'Заполните: Ключ' })
  expect(await install(request)).toEqual({ ok: true, itemId: 'mcp:test/demo' })

  const [run] = agents.runs('claude')
  expect(run).toMatchObject({
    args: ['mcp', 'add-json', 'demo', record, '-s', 'project'],
    cwd: agents.project,
    env: { Authorization: KEY },
  })
  expect(progress.map(({ phase, line }) => [phase, line])).toEqual([
    ['start', 'Готовим установку…'],
    ['run', command],
    ['run', 'Added http MCP server demo to project config'],
    ['done', 'Готово'],
  ])
  expect(keys.storedSecretEnv()).toEqual({ Authorization: KEY })
  expect(installed).toHaveBeenCalledWith('mcp:test/demo')
  const leaks = spawnSync('grep', ['-rl', KEY, agents.home, '--exclude-dir=agent-log'], { encoding: 'utf8' })
  expect(leaks.stdout).toBe('')

  const error = 'Выберите воркспейс — у него должна быть папка проекта.'
  const moved = join(agents.project, 'moved')
  expect(await install({ ...request, cwd: moved })).toMatchObject({ code: 'inputs', error })
})

test('two services never share a key, and each keeps its own until its last place has gone', async () => {
  const { agents, keys, install, uninstall } = openLibrary([remote('demo'), remote('other')])
  const second = join(agents.home, 'second')
  mkdirSync(second)
  const add = (id: string, cwd: string, authorization: string) =>
    install({ itemId: `mcp:test/${id}`, scope: 'project', cwd, inputs: { authorization } })
  await add('demo', agents.project, KEY)
  await add('other', agents.project, 'tok-other')
  await add('demo', second, KEY)

  const { mcpServers } = readJson(agents.project, '.mcp.json')
  const keyFor = (name: string) => {
    const [, variable = ''] = /^Bearer \$\{(.+)\}$/.exec(mcpServers[name].headers.Authorization) ?? []
    return keys.storedSecretEnv()[variable]
  }
  expect([keyFor('demo'), keyFor('other')]).toEqual([KEY, 'tok-other'])

  // Claude Code notes the folders in which it worked.
  writeFileSync(join(agents.home, '.claude.json'), JSON.stringify({ projects: { [second]: {} } }))
  await uninstall({ itemId: 'mcp:test/demo', scope: 'project', cwd: agents.project })
  expect([keyFor('demo'), keyFor('other')]).toEqual([KEY, 'tok-other'])
  await uninstall({ itemId: 'mcp:test/demo', scope: 'project', cwd: second })
  expect([keyFor('demo'), keyFor('other')]).toEqual([undefined, 'tok-other'])
})

test.each([
  ['two services', ['demo', 'other']],
  // Whose download has held up the first as long as the second.
  ['one service for two projects', ['demo', 'demo']],
])('%s that are installed at the same time share no key either', async (_, ids) => {
  const { agents, keys, install } = openLibrary([remote('demo'), remote('other')])
  const second = join(agents.home, 'second')
  mkdirSync(second)
  const places = [agents.project, second]
  await Promise.all(
    places.map((cwd, at) =>
      install({ itemId: `mcp:test/${ids[at]}`, scope: 'project', cwd, inputs: { authorization: `tok-${at}` } }),
    ),
  )
  for (const [at, cwd] of places.entries()) {
    const [, variable = ''] = /\$\{(.+?)\}/.exec(readFileSync(join(cwd, '.mcp.json'), 'utf8')) ?? []
    expect(keys.storedSecretEnv()[variable]).toBe(`tok-${at}`)
  }
})

test("two projects with one server keep their own databases, and the projects' programs hear of neither", async () => {
  const names = ['DB_HOST', 'DB_PASSWORD']
  const item = testItem({
    id: 'mcp:db',
    inputs: names.map((env, at) => ({ key: env, env, type: at ? 'secret' : 'string', required: true })),
    install: {
      via: 'mcp-add-json',
      mcpJson: { command: 'db', env: Object.fromEntries(names.map((name) => [name, `\${${name}}`])) },
    },
  })
  const { agents, keys, install, uninstall, preview } = openLibrary([item])
  const second = join(agents.home, 'second')
  mkdirSync(second)
  const requestFor = (cwd: string, place: string) => ({
    itemId: item.id,
    scope: 'project',
    cwd,
    inputs: { DB_HOST: `${place}.test`, DB_PASSWORD: `${place}-pass` },
  })
  const usedIn = (cwd: string) => {
    const env = keys.storedSecretEnv()
    const references = readJson(cwd, '.mcp.json').mcpServers.db.env
    return names.map((name) => env[references[name].slice(2, -1)])
  }
  await install(requestFor(agents.project, 'staging'))
  const shown = await preview(requestFor(second, 'production'))
  await install(requestFor(second, 'production'))
  expect(usedIn(agents.project)).toEqual(['staging.test', 'staging-pass'])
  expect(usedIn(second)).toEqual(['production.test', 'production-pass'])
  expect(shown.preview).toContain(readJson(second, '.mcp.json').mcpServers.db.env.DB_PASSWORD)
  expect(Object.keys(keys.storedSecretEnv()).filter((name) => names.includes(name))).toEqual([])

  writeFileSync(join(agents.home, '.claude.json'), JSON.stringify({ projects: { [second]: {} } }))
  await uninstall(requestFor(agents.project, ''))
  expect(usedIn(second)).toEqual(['production.test', 'production-pass'])
  await uninstall(requestFor(second, ''))
  expect(keys.storedSecretEnv()).toEqual({})
})

test('no key goes while nobody can say where else its server works', async () => {
  const { agents, keys, install, uninstall } = openLibrary([remote('demo')])
  const request = { itemId: 'mcp:test/demo', scope: 'project', cwd: agents.project, inputs: { authorization: KEY } }
  await install(request)
  writeFileSync(join(agents.home, '.claude.json'), '{"projects":')
  expect(await uninstall(request)).toMatchObject({ ok: true })
  expect(keys.storedSecretEnv()).toEqual({ Authorization: KEY })
})

test('the key of a removed server goes at a later start, when no workspace is away any more', async () => {
  const { agents, keys, install, uninstall, loadWorkspaces, start } = openLibrary([remote('demo'), remote('other')])
  const [second, away] = ['second', 'away'].map((name) => join(agents.home, name)) as [string, string]
  mkdirSync(second)
  loadWorkspaces(agents.project, second, away)
  const requestFor = (id: string, cwd = agents.project) => ({
    itemId: `mcp:test/${id}`,
    scope: 'project',
    workspaceId: cwd,
    cwd,
    inputs: { authorization: `tok-${id}` },
  })
  await install(requestFor('other'))
  await install(requestFor('other', second))
  await install(requestFor('demo'))
  await uninstall(requestFor('other', second))
  await uninstall(requestFor('demo'))
  const stored = () => Object.values(keys.storedSecretEnv())
  expect(stored()).toEqual(['tok-other', 'tok-demo'])

  mkdirSync(away)
  // As on a branch that lacks the server.
  writeFileSync(join(agents.project, '.mcp.json'), '{}')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await start[0]?.run()
  vi.advanceTimersByTime(60_000)
  vi.useRealTimers()
  await vi.waitFor(() => expect(stored()).toEqual(['tok-other']))
})

test.each(['', 'own-claude'])(
  'what is installed for all projects is found, and keeps its key: home %j',
  async (exported) => {
    const { agents, keys, install, uninstall, requests } = openLibrary([remote('demo')], { exported })
    const request = { itemId: 'mcp:test/demo', inputs: { authorization: KEY } }
    const everywhere = { ...request, scope: 'user' }
    const here = { ...request, scope: 'project', cwd: agents.project }
    const installed = async () => (await requests['library:installed'](undefined, true)).ids
    expect(await install(everywhere)).toMatchObject({ ok: true })
    expect(await install(everywhere)).toMatchObject({ ok: true })
    expect(await installed()).toEqual(['mcp:test/demo'])
    await install(here)
    await uninstall(here)
    expect(keys.storedSecretEnv()).toEqual({ Authorization: KEY })
    expect(await uninstall(everywhere)).toMatchObject({ ok: true })
    expect([await installed(), keys.storedSecretEnv()]).toEqual([[], {}])
  },
)

test('a server that the user has added by `claude mcp add` can be removed too', async () => {
  const { agents, uninstall, requests } = openLibrary([remote('demo')])
  const config = { projects: { [agents.project]: { mcpServers: { demo: { command: 'x' } } } } }
  writeFileSync(join(agents.home, '.claude.json'), JSON.stringify(config))
  const ids = async () => (await requests['library:installed'](agents.project, true)).ids
  expect(await ids()).toEqual(['mcp:test/demo'])
  const request = { itemId: 'mcp:test/demo', scope: 'project', cwd: agents.project }
  expect(await uninstall(request)).toMatchObject({ ok: true })
  expect(await ids()).toEqual([])
  expect(await uninstall(request)).toMatchObject({ code: 'failed', stderrTail: expect.stringContaining('.mcp.json') })
})

test('who runs an agent program hears that it has other servers now', async () => {
  const { agents, install, uninstall, requests, on } = openLibrary([remote('demo')])
  const configured = vi.fn()
  on('configured', configured)
  const here = { itemId: 'mcp:test/demo', scope: 'project', cwd: agents.project, inputs: { authorization: KEY } }
  await install({ ...here, inputs: {} })
  expect(configured).not.toHaveBeenCalled()
  await install(here)
  await uninstall(here)
  requests['library:import-parse']('{"command":"x"}')
  await requests['library:import-apply']({ key: 'paste:0', targets: ['codex'] })
  expect(configured.mock.calls).toEqual([
    [agents.project, true],
    [agents.project, false],
    [undefined, true],
  ])
})

test("Claude Code is told that the user wants a project's server, and of no other one", async () => {
  const { agents, install, uninstall } = openLibrary([remote('demo')])
  const settings = join(agents.project, '.claude/settings.local.json')
  mkdirSync(join(agents.project, '.claude'))
  const own = { model: 'x', disabledMcpjsonServers: ['demo', 'theirs'] }
  writeFileSync(settings, JSON.stringify(own))
  const request = { itemId: 'mcp:test/demo', scope: 'project', cwd: agents.project, inputs: { authorization: KEY } }
  await install(request)
  expect(readJson(settings)).toEqual({
    model: 'x',
    enabledMcpjsonServers: ['demo'],
    disabledMcpjsonServers: ['theirs'],
  })
  await uninstall(request)
  expect(readJson(settings)).toEqual({ model: 'x', disabledMcpjsonServers: ['theirs'] })
})

test('a key that could not be stored is no success, and the next try stores it', async () => {
  const { agents, keys, install } = openLibrary([remote('demo')])
  const request = { itemId: 'mcp:test/demo', scope: 'project', cwd: agents.project, inputs: { authorization: KEY } }
  vi.spyOn(keys, 'rememberSecrets').mockReturnValueOnce(false)
  expect(await install(request)).toMatchObject({ code: 'failed', error: expect.stringContaining('ключ не сохранился') })
  expect(await install(request)).toMatchObject({ ok: true })
  expect(keys.storedSecretEnv()).toEqual({ Authorization: KEY })
})

test('without a keychain nothing runs and nothing is recorded', async () => {
  const { agents, install, requests } = openLibrary([remote('demo')], { keychain: testKeychain(false) })
  const result = await install({ itemId: 'mcp:test/demo', scope: 'user', inputs: { authorization: KEY } })
  expect(result).toMatchObject({ code: 'failed', error: expect.stringContaining('нужна защищённая ключница ОС') })
  expect([agents.runs('claude'), existsSync(requests['library:auditPath']())]).toEqual([[], false])
})

test.each([
  testItem({ id: 'x', slug: '--help', install: { via: 'mcp-add-json', mcpJson: {} } }),
  testItem({ id: 'x', install: { via: 'plugin', pluginId: '--scope=user@yelto' } }),
])('a name that would be an option of Claude Code is refused: $slug', async (item) => {
  const { agents, install } = openLibrary([item])
  expect(await install({ itemId: 'x', scope: 'user' })).toMatchObject({ error: 'У позиции каталога недопустимое имя.' })
  expect(agents.runs('claude')).toEqual([])
})

test('a plain value reaches the server too when only a variable leads there, and what was left empty leaves no trace', async () => {
  const item = testItem({
    id: 'mcp:db',
    inputs: [
      { key: 'host', env: 'DB_HOST', type: 'string', required: true },
      { key: 'port', env: 'DB_PORT', type: 'string' },
      { key: 'key', env: 'DB_KEY', type: 'secret' },
    ],
    // biome-ignore lint/suspicious/noTemplateCurlyInString: the agent program fills it in
    install: { via: 'mcp-add-json', mcpJson: { command: 'db', env: { DB_HOST: '${DB_HOST}', DB_KEY: '${DB_KEY}' } } },
  })
  const { agents, keys, install } = openLibrary([item])
  await install({ itemId: item.id, scope: 'user', inputs: { host: 'db.test', port: '5' } })
  expect(keys.storedSecretEnv()).toEqual({ YELTO_KEY_DB_HOST: 'db.test' })
  expect(readJson(agents.home, '.claude.json').mcpServers.db.env).toEqual({
    // biome-ignore lint/suspicious/noTemplateCurlyInString: as above
    DB_HOST: '${YELTO_KEY_DB_HOST}',
    DB_PORT: '5',
  })
})

test.each([
  ['the same server, written otherwise', { type: 'stdio', args: [], command: 'x' }, 1],
  ['another server', { command: 'y' }, 3],
])('%s stands there already', async (_name, old, runs) => {
  const item = testItem({ id: 'mcp:demo', install: { via: 'mcp-add-json', mcpJson: { command: 'x' } } })
  const { agents, install } = openLibrary([item])
  writeFileSync(join(agents.project, '.mcp.json'), JSON.stringify({ mcpServers: { demo: old, own: { command: 'z' } } }))
  expect(await install({ itemId: item.id, scope: 'project', cwd: agents.project })).toMatchObject({ ok: true })
  expect(agents.runs('claude')).toHaveLength(runs)
  const { demo, own } = readJson(agents.project, '.mcp.json').mcpServers
  expect([demo.command, own.command]).toEqual(['x', 'z'])
  expect(existsSync(join(agents.home, '.yeltocode/replaced-servers/'))).toBe(runs > 1)
})

test('an install that is cancelled between two servers gives the old one back', async () => {
  const item = testItem({ id: 'mcp:demo', install: { via: 'mcp-add-json', mcpJson: { command: 'x' } } })
  const { agents, requests, cancelInstall } = openLibrary([item])
  const servers = { mcpServers: { demo: { type: 'stdio', command: 'y', args: [], env: { KEY: 'sk-own' } } } }
  writeFileSync(join(agents.project, '.mcp.json'), JSON.stringify(servers))
  const send = (_channel: string, { line }: InstallProgress) => line.startsWith('Removed') && cancelInstall(item.id)
  const request = { itemId: item.id, scope: 'project', cwd: agents.project }
  const result = await requests['library:install'](request as never, { isDestroyed: () => false, send } as never)
  expect(result).toMatchObject({ code: 'cancelled' })
  expect(readJson(agents.project, '.mcp.json')).toEqual(servers)
})

test('an install that is stopped too late has happened, and its server has its key', async () => {
  const { agents, keys, requests, cancelInstall } = openLibrary([remote('demo')])
  const program = join(agents.home, 'bin/claude')
  mkdirSync(join(program, '..'))
  writeFileSync(program, '#!/bin/sh\necho \'{"mcpServers":{"demo":{}}}\' > .mcp.json\necho written\nsleep 60\n', {
    mode: 0o755,
  })
  vi.stubEnv('PATH', `${join(program, '..')}:${process.env.PATH}`)
  const send = (_channel: string, { line }: InstallProgress) => line === 'written' && cancelInstall('mcp:test/demo')
  const request = { itemId: 'mcp:test/demo', scope: 'project', cwd: agents.project, inputs: { authorization: KEY } }
  const result = await requests['library:install'](request as never, { isDestroyed: () => false, send } as never)
  expect([result.ok, keys.storedSecretEnv()]).toEqual([true, { Authorization: KEY }])
})

const plugin = (slug: string, marketplace: string) =>
  testItem({ id: `plugin:${slug}`, install: { via: 'plugin', pluginId: `${slug}@${marketplace}`, marketplace } })

test('a plugin, which reads its keys by their names, does not get the name of another key', async () => {
  const inputs = [{ key: 'k', env: 'Token', type: 'secret' }]
  const server = testItem({ id: 'mcp:a', inputs, install: { via: 'mcp-add-json', mcpJson: { command: 'a' } } })
  const { keys, install } = openLibrary([server, { ...plugin('demo', 'yelto'), inputs }])
  await install({ itemId: 'mcp:a', scope: 'user', inputs: { k: 'one' } })
  const error = 'Ключ с именем Token уже хранится для другой позиции каталога.'
  expect(await install({ itemId: 'plugin:demo', scope: 'user', inputs: { k: 'two' } })).toMatchObject({ error })
  expect(keys.storedSecretEnv()).toEqual({ Token: 'one' })
})

test('a key that only an earlier install was given goes with the item too', async () => {
  const inputs = ['A', 'B'].map((name) => ({ key: name, env: name, type: 'secret' }))
  const item = testItem({ id: 'mcp:a', inputs, install: { via: 'mcp-add-json', mcpJson: { command: 'a' } } })
  const { agents, keys, install, uninstall } = openLibrary([item])
  await install({ itemId: item.id, scope: 'user', inputs: { A: 'one', B: 'two' } })
  await install({ itemId: item.id, scope: 'project', cwd: agents.project, inputs: { A: 'three' } })
  expect(Object.values(keys.storedSecretEnv())).toEqual(['one', 'two', 'three'])
  await uninstall({ itemId: item.id, scope: 'project', cwd: agents.project })
  await uninstall({ itemId: item.id, scope: 'user' })
  expect(keys.storedSecretEnv()).toEqual({})
})

async function withMarketplace() {
  const document = { name: 'yelto', plugins: [{ name: 'demo' }, { name: 'slow' }] }
  const url = await startService((_asked, response) => response.end(JSON.stringify(document)))
  vi.spyOn(configuration, 'pluginMarketplace', 'get').mockReturnValue(`${url}/marketplace.json`)
}

test('a plugin is looked for in our marketplace, then in its own', async () => {
  await withMarketplace()
  const { agents, install, uninstall, requests } = openLibrary([plugin('demo', 'yelto'), plugin('rare', 'elsewhere')])
  expect(await install({ itemId: 'plugin:demo', scope: 'user' })).toMatchObject({ ok: true })
  const installed = () => requests['library:installed'](undefined, false)
  expect(await installed()).toMatchObject({ ids: ['plugin:demo'], pluginIds: ['demo@yelto'], degraded: false })
  expect(await install({ itemId: 'plugin:rare', scope: 'user' })).toMatchObject({
    code: 'failed',
    error: 'Claude Code не смог установить эту позицию.',
    stderrTail: expect.stringContaining('not found in marketplace "elsewhere"'),
  })
  expect(await uninstall({ itemId: 'plugin:demo', scope: 'user' })).toMatchObject({ ok: true })
  expect(await installed()).toMatchObject({ ids: [] })
  const commands = agents.runs('claude').map(({ args }) => args.slice(0, 3).join(' '))
  expect(commands.filter((command) => !command.startsWith('plugin list'))).toEqual([
    'plugin marketplace add',
    'plugin install demo@yelto',
    'plugin install rare@yelto',
    'plugin install rare@elsewhere',
    'plugin uninstall demo@yelto',
  ])
  const log = readFileSync(requests['library:auditPath'](), 'utf8').trim().split('\n')
  expect(log.map((line) => JSON.parse(line).exitCode)).toEqual([0, 0, 1, 1, 0])
})

test('a plugin that the user has added in Claude Code for himself in one project can be removed too', async () => {
  const { agents, uninstall, requests } = openLibrary([plugin('demo', 'yelto')])
  const entry = { id: 'demo@yelto', scope: 'local', projectPath: agents.project }
  const list = join(agents.home, '.claude/plugins/installed_plugins.json')
  mkdirSync(join(list, '..'), { recursive: true })
  writeFileSync(list, JSON.stringify({ plugins: [entry, { ...entry, projectPath: agents.home }] }))
  const ids = async () => (await requests['library:installed'](agents.project, true)).ids
  expect(await ids()).toEqual(['plugin:demo'])
  const request = { itemId: 'plugin:demo', scope: 'project', cwd: agents.project }
  expect(await uninstall(request)).toMatchObject({ ok: true })
  expect([await ids(), readJson(list).plugins]).toEqual([[], [{ ...entry, projectPath: agents.home }]])
  expect(await uninstall(request)).toMatchObject({ code: 'failed' })
})

test('a cancel counts from the first moment', async () => {
  const { agents, install, cancelInstall } = openLibrary([plugin('slow', 'yelto')])
  const result = install({ itemId: 'plugin:slow', scope: 'user' })
  expect(cancelInstall('plugin:slow')).toBe(true)
  expect(await result).toMatchObject({ code: 'cancelled', error: 'Установка отменена.' })
  expect(agents.runs('claude')).toEqual([])
})

test('a cancelled install leaves no process', async () => {
  await withMarketplace()
  const { agents, install, cancelInstall } = openLibrary([plugin('slow', 'yelto')])
  const result = install({ itemId: 'plugin:slow', scope: 'user' })
  const running = () => agents.runs('claude').find(({ args }) => args.includes('slow@yelto'))
  const { pid } = await vi.waitUntil(running, { timeout: 30_000 })
  const children = () => spawnSync('pgrep', ['-P', String(pid)], { encoding: 'utf8' }).stdout.trim()
  const child = await vi.waitUntil(children, { timeout: 30_000 })
  expect(cancelInstall('plugin:slow')).toBe(true)
  expect(await result).toMatchObject({ code: 'cancelled', error: 'Установка отменена.' })
  for (const id of [pid, child]) await vi.waitFor(() => expect(existsSync(`/proc/${id}/exe`)).toBe(false))
  expect(cancelInstall('plugin:slow')).toBe(false)
})

/** A library whose server runs by a program that is a script here. */
function openWithProgram(command: string, args: string[], script: string) {
  const item = testItem({ id: 'mcp:demo', install: { via: 'mcp-add-json', mcpJson: { command, args } } })
  const library = openLibrary([item])
  const program = join(library.agents.home, 'own', command)
  mkdirSync(join(program, '..'))
  writeFileSync(program, `#!/bin/sh\n${script}\n`)
  chmodSync(program, 0o755)
  vi.stubEnv('PATH', `${join(program, '..')}:${process.env.PATH}`)
  return { ...library, file: (name: string) => join(library.agents.home, name) }
}

test.each([
  ['npx', ['-y', 'demo@1.0.0', 'mcp'], '-y --package demo@1.0.0 -- node --version', true],
  ['npx', ['--yes', '--registry=r', 'demo@1.0.0'], '--yes --registry=r --package demo@1.0.0 -- node --version', true],
  ['docker', ['run', '-i', '--rm', 'demo@sha256:ab'], 'pull --quiet demo@sha256:ab', false],
])('what %s runs is there before an agent program waits for it', async (command, args, fetched, succeeds) => {
  const script = `echo "$@" > ~/fetched; exit ${succeeds ? 0 : 1}`
  const { install, progress, file } = openWithProgram(command, args, script)
  expect(await install({ itemId: 'mcp:demo', scope: 'user' })).toMatchObject({ ok: true })
  expect(readFileSync(file('fetched'), 'utf8').trim()).toBe(fetched)
  expect(progress.map(({ phase }) => phase).join(' ')).toMatch(
    succeeds ? /^start download run( run)* done$/ : /^start download run( run)* download done$/,
  )
})

test('who stops the download of a server has nothing installed, and npx takes away what it has', async () => {
  const script = 'trap "sleep 0.3; touch ~/tidied; exit 1" TERM; sleep 100 & echo $$ > ~/pid; wait'
  const { agents, install, cancelInstall, file } = openWithProgram('npx', ['-y', 'demo'], script)
  const result = install({ itemId: 'mcp:demo', scope: 'user' })
  const pid = await vi.waitUntil(() => existsSync(file('pid')) && readFileSync(file('pid'), 'utf8').trim(), 30_000)
  expect(cancelInstall('mcp:demo')).toBe(true)
  expect(await result).toMatchObject({ code: 'cancelled', error: 'Установка отменена.' })
  expect([agents.runs('claude'), existsSync(`/proc/${pid}/exe`), existsSync(file('tidied'))]).toEqual([[], false, true])
})
