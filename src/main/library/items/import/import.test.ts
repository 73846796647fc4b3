import { chmodSync } from 'node:fs'
import { parse } from 'smol-toml'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAt } from '#main/base/git/testing'
import { createAgentHome } from '../../../../../tests/agents/home.ts'
import { resolveClaudeBinary } from '../claude-program.ts'
import { createImport } from './import.ts'

/** Names a variable, and is no secret itself. */
const reference = `Bearer \${A}`
const KEY = `${'k'.repeat(33)}$&"\\end`
const TOKEN = 'k'.repeat(20)

function start() {
  const agents = createAgentHome()
  onTestFinished(agents.remove)
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  vi.stubEnv('YELTO_PROFILE', 'default')
  for (const name of ['YELTO_DATA_DIR', 'CLAUDE_CONFIG_DIR', 'CODEX_HOME']) vi.stubEnv(name, undefined)
  const requests = createImport({
    route: async () => ({ ROUTE: 'tunnel' }),
    findClaude: () => resolveClaudeBinary('claude'),
    changeProject: (_root, _paths, change) => change(),
    configured() {},
  })
  const paste = (server: object) => requests['library:import-parse'](JSON.stringify({ mcpServers: { demo: server } }))
  const apply = async (request: object) =>
    (await requests['library:import-apply']({ key: 'paste:0', targets: ['claude', 'codex'], ...request })).map(
      ({ message }) => message,
    )
  return { agents, home: folderAt(agents.home), requests, paste, apply }
}

test('a key of another program reaches the agent programs and no page', async () => {
  const { agents, home, paste, apply } = start()
  const { items } = paste({
    command: 'npx',
    args: [`sk-${TOKEN}`],
    env: { API_KEY: KEY, TOKEN: 'short', AUTH: reference, MODE: 'x' },
  })
  expect(items[0]?.candidate).toMatchObject({
    secretKeys: ['API_KEY', 'TOKEN', 'AUTH'],
    server: { args: ['••••'], env: { API_KEY: '••••end', TOKEN: '••••', AUTH: reference, MODE: 'x' } },
  })
  expect(JSON.stringify(items)).not.toContain('kkk')

  expect(await apply({ name: 'my.demo' })).toEqual([
    'Добавлен в Claude Code',
    `Добавлен в Codex. Codex не подставит \${A}: впишите значение сами в ${home.path('.codex/config.toml')}`,
  ])
  expect(JSON.parse(home.read('.claude.json')).mcpServers['my-demo']).toMatchObject({
    type: 'stdio',
    env: { API_KEY: KEY },
  })
  expect(parse(home.read('.codex/config.toml'))).toMatchObject({
    mcp_servers: { 'my.demo': { args: [`sk-${TOKEN}`], env: { API_KEY: KEY, TOKEN: 'short', AUTH: reference } } },
  })
  // Every user of the computer can read a command line.
  expect(JSON.stringify(agents.runs().map(({ args }) => args))).not.toMatch(/kkk|short/)
  expect(agents.runs().map(({ env }) => env.ROUTE)).toEqual(['tunnel', 'tunnel'])
})

test.each([
  [
    { command: 'x', env: { GITLAB_PAT: `glpat-${TOKEN}`, DB: 'postgres://me:pa55@db.test/x' } },
    /env.*GITLAB_PAT.*pa55/,
  ],
  [{ command: 'x', env: { SENTRY_PAT: TOKEN, DB_PASS: 'pa55' } }, /SENTRY_PAT.*kkkk.*pa55/],
  [{ command: 'x', args: [`--api-key=${TOKEN}`, 'postgres://me:pa55@db.test/x'] }, /--api-key=kkk.*pa55/],
  [{ command: 'x', args: ['--password', 'pa55', '--token', TOKEN, 'y'] }, /"--password","pa55","--token","kkk.*"y"/],
  [{ command: 'x', args: [`--api-key=\${K:-${TOKEN}}`], env: { API_KEY: `\${K:-pa55}` } }, /:-kkk.*:-pa55/],
  [{ url: `https://me:pa55@x.test/mcp?a=1&apiKey=${TOKEN}` }, /me:pa55@x\.test\/mcp\?a=1&apiKey=kkk/],
])('a key stands in clear only in the configuration: %#', async (server, stored) => {
  const { agents, home, paste, apply } = start()
  expect(JSON.stringify(paste(server))).not.toMatch(/kkkk|pa55/)
  expect(await apply({})).toEqual(['Добавлен в Claude Code', 'Добавлен в Codex'])
  expect(JSON.stringify(agents.runs().map(({ args }) => args))).not.toMatch(/kkkk|pa55/)
  expect(JSON.stringify(JSON.parse(home.read('.claude.json')))).toMatch(stored)
})

test('what only an editor fills in is told, and a variable gets the name that Claude Code knows', async () => {
  const { home, paste, apply } = start()
  paste({ command: 'x', env: { API_KEY: `\${input:key}`, REGION: `\${env:REGION}`, TOKEN: '$GH_TOKEN' } })
  expect(await apply({ targets: ['claude'] })).toEqual([
    `Добавлен в Claude Code. Claude Code не подставит \${input:key}: впишите значение сами в ${home.path('.claude.json')}`,
  ])
  const { env } = JSON.parse(home.read('.claude.json')).mcpServers.demo
  expect(env).toMatchObject({ REGION: `\${REGION}`, TOKEN: `\${GH_TOKEN}` })
})

test('what only a shell would have run is told', async () => {
  const { home, requests, apply } = start()
  requests['library:import-parse']('claude mcp add demo -e TOKEN=$(cat t) -- x --project "$(pwd)" "$PWD"')
  expect(await apply({})).toEqual([
    `Добавлен в Claude Code. Claude Code не подставит $(pwd), $PWD, $(cat t): впишите значение сами в ${home.path('.claude.json')}`,
    `Добавлен в Codex. Codex не подставит $(cat t), $(pwd), $PWD: впишите значение сами в ${home.path('.codex/config.toml')}`,
  ])
})

test('who adds a server as its instructions have it reads what he still has to fill in', async () => {
  const { home, paste, apply } = start()
  paste({
    url: 'https://your-org.test/mcp',
    headers: { Authorization: 'Bearer <YOUR_TOKEN>', 'X-Api-Key': 'YOUR_KEY' },
  })
  expect(await apply({ targets: ['claude'] })).toEqual([
    `Добавлен в Claude Code. Вместо your-org, <YOUR_TOKEN>, YOUR_KEY впишите своё значение в ${home.path('.claude.json')}`,
  ])
})

test('Claude Code does not ask about a server that the user has added to his project', async () => {
  const { agents, paste, apply } = start()
  paste({ command: 'x' })
  await apply({ targets: ['claude'], scope: 'project', cwd: agents.project })
  const project = folderAt(agents.project)
  expect(JSON.parse(project.read('.mcp.json')).mcpServers).toHaveProperty('demo')
  expect(JSON.parse(project.read('.claude/settings.local.json'))).toEqual({ enabledMcpjsonServers: ['demo'] })
})

test('a server of the same name stays as it is in both programs', async () => {
  const { home, paste, apply } = start()
  const mine = '[mcp_servers.demo]\ncommand = "mine" # моё\n'
  home.write({ '.codex/config.toml': mine, '.claude.json': '{"mcpServers":{"demo":{"command":"mine"}}}' })
  paste({ command: 'other' })
  expect(await apply({})).toEqual(['Уже есть в Claude Code', 'Уже есть в Codex'])
  expect([home.read('.codex/config.toml'), home.read('.claude.json')]).toEqual([
    mine,
    '{"mcpServers":{"demo":{"command":"mine"}}}',
  ])
})

test('what Codex can’t take is said, and a failure shows no key', async () => {
  const { home, paste, apply } = start()
  paste({ type: 'sse', url: 'http://localhost:64342/sse' })
  expect(await apply({ targets: ['codex'] })).toEqual([
    'Codex не подключается по SSE — возьмите адрес сервера для Streamable HTTP',
  ])
  paste({ url: 'https://x.test/mcp', headers: { 'X-Key': KEY } })
  expect(await apply({ targets: ['codex'] })).toEqual([
    'Codex из командной строки не принимает заголовки — добавьте в config.toml вручную',
  ])
  home.write({ 'bin/claude': '#!/bin/sh\necho "no\n  luck $4" >&2\nexit 3\n' })
  chmodSync(home.path('bin/claude'), 0o755)
  vi.stubEnv('PATH', `${home.path('bin')}:${process.env.PATH}`)
  expect(await apply({ targets: ['claude'] })).toEqual([
    'Ошибка: no luck {"type":"http","url":"https://x.test/mcp","headers":{"X-Key":"***"}}',
  ])
  await expect(apply({ key: 'paste:1' })).rejects.toThrow('Разбор устарел — вставьте ещё раз')
})

test('a server to which nobody has signed in yet is added all the same, and the user reads how to do that', async () => {
  const { home, paste, apply } = start()
  const script =
    '#!/bin/sh\nmkdir ~/.codex; echo "[mcp_servers.$3]" > ~/.codex/config.toml; echo "Starting OAuth flow"; exit 1\n'
  home.write({ 'bin/codex': script })
  chmodSync(home.path('bin/codex'), 0o755)
  vi.stubEnv('PATH', `${home.path('bin')}:${process.env.PATH}`)
  paste({ url: 'https://x.test/mcp' })
  expect(await apply({ targets: ['codex'] })).toEqual(['Добавлен в Codex. Войти: codex mcp login demo'])
})

test('a server that Claude Code adds before it fails has its keys too', async () => {
  const { home, paste, apply } = start()
  const script = '#!/bin/sh\nprintf \'{"mcpServers":{"%s":%s}}\' "$3" "$4" > ~/.claude.json\nexit 1\n'
  home.write({ 'bin/claude': script })
  chmodSync(home.path('bin/claude'), 0o755)
  vi.stubEnv('PATH', `${home.path('bin')}:${process.env.PATH}`)
  paste({ command: 'x', env: { API_KEY: KEY } })
  expect(await apply({ targets: ['claude'] })).toEqual(['Добавлен в Claude Code'])
  expect(JSON.parse(home.read('.claude.json')).mcpServers.demo.env).toEqual({ API_KEY: KEY })
})

test('a scan reads what it can of the other programs', async () => {
  const { home, requests } = start()
  const none = await requests['library:import-scan']()
  expect(none).toEqual({ items: [], checked: [] })
  home.write({
    '.cursor/mcp.json': '{"mcpServers":{"a":{"command":"x"},"b":{"url":"https://b.test"}}}',
    '.config/Code/User/mcp.json': ' '.repeat(5 * 1024 * 1024),
    '.config/Code/User/settings.json': '{ /* все */ "mcp": { "servers": { "c": { "command": "x" }, }, }, // конец\n}',
    '.codex/config.toml': '[mcp_servers.d]\ncommand = "x"\n',
    '.gemini/settings.json': '{',
  })
  const { items, checked } = await requests['library:import-scan']()
  expect(checked).toEqual([
    { app: 'Cursor', found: 2 },
    { app: 'VS Code', found: 0, error: 'файл слишком большой' },
    { app: 'VS Code (settings.json)', found: 1 },
    { app: 'Codex', found: 1 },
    { app: 'Gemini CLI', found: 0, error: 'не разобрал файл' },
  ])
  expect(items.map(({ key, source }) => `${key} ${source}`)).toEqual([
    'cursor:0 Cursor',
    'cursor:1 Cursor',
    'vscode-settings:0 VS Code (settings.json)',
    'codex:0 Codex',
  ])
})
