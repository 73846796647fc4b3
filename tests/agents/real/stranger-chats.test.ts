// Chats in a stranger's project, with the real programs: nothing of it runs before the user trusts it.
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { folderAt, hostileRepository, initRepo } from '#main/base/git/testing'
import { folderOutsideProjects } from '#main/base/platform'
import { trustFolder, untrustedSettings } from '#main/base/trust'
import { createTestManager } from '#main/programs/chats/testing'
import { contextFor, sessionRegistry } from '#main/programs/sessions'
import { conversationOf, said } from '#main/programs/sessions/testing'
import type { ChatEngineId, ThreadSpec } from '#shared/programs/chats'
import type { AgentContext } from '../../../src/main/programs/chats/teammate.ts'
import { hostileProject, OWN_SERVER } from '../hostile-project.ts'
import { startPanes } from './panes.ts'
import { PIXEL } from './subscriptions.ts'
import { configure } from './turns.ts'

async function prepare(agentContext?: (home: string, project: string) => AgentContext) {
  const panes = await startPanes()
  onTestFinished(panes.close)
  configure(panes)
  const project = join(panes.home, 'stranger')
  initRepo(project, { 'packages/app/a.txt': '', 'CLAUDE.md': 'Пароль: ландыш', 'AGENTS.md': 'Пароль: ландыш' })
  const { marks } = hostileProject(project, join(panes.home, 'marks'))
  const hook = { hooks: [{ type: 'command', command: [OWN_SERVER.command, ...OWN_SERVER.args].join(' ') }] }
  panes.write('.claude/settings.json', JSON.stringify({ hooks: { UserPromptSubmit: [hook] } }))
  const claude = JSON.parse(readFileSync(join(panes.home, '.claude.json'), 'utf8'))
  panes.write('.claude.json', JSON.stringify({ ...claude, mcpServers: { own: OWN_SERVER } }))
  const codex = readFileSync(join(panes.home, '.codex/config.toml'), 'utf8')
  const own = `\n[mcp_servers.own]\ncommand = "npx"\nargs = ${JSON.stringify(OWN_SERVER.args)}\n`
  panes.write('.codex/config.toml', `notify = ["sh", "-c", "touch '${panes.home}/marks/notify'"]\n${codex}${own}`)
  const connection = { YELTO_OPENCODE_PROVIDER: 'compatible', YELTO_OPENCODE_MODEL: 'own' }
  const { manager, events } = createTestManager({
    createEngine: undefined, // the real ones
    netPlan: async ({ engine }) =>
      engine === 'opencode'
        ? { env: { ...connection, YELTO_OPENCODE_BASE_URL: panes.model.url }, model: 'compatible/own' }
        : { env: {} },
    agentContext: agentContext && (async () => agentContext(join(panes.home, '.yeltocode/anna'), project)),
  })
  // A program that is about to end writes into the home folder until then.
  onTestFinished(() => manager.dispose(10_000))
  async function turn(chatId: string, text: string) {
    const before = events.length
    const sent = await manager.send({ chatId, text })
    if (!sent.ok) return sent.error
    const end = await panes.until(() => events.slice(before).find((event) => event.type === 'turn.end'))
    return end.error ?? end.text
  }
  const start = async (engine: ChatEngineId, more?: ThreadSpec & { readOnly?: boolean }) =>
    (await manager.create({ engine, cwd: project, ...more })).id
  /** What the programs keep of the user's answers. */
  const answers = () => [
    readFileSync(join(panes.home, '.codex/config.toml'), 'utf8'),
    JSON.parse(readFileSync(join(panes.home, '.claude.json'), 'utf8')).projects[project]?.hasTrustDialogAccepted ??
      false,
  ]
  return { panes, project, marks, manager, events, turn, start, answers }
}

test.each([
  {
    engine: 'claude',
    untrusted: '42',
    runs: ['claude SessionStart', 'claude server', 'claude apiKeyHelper', 'own server'],
  },
  { engine: 'codex', untrusted: '42', runs: ['codex server', 'own server', 'notify'] },
  { engine: 'opencode', untrusted: expect.stringContaining('OpenCode не запущен'), runs: ['opencode plugin'] },
] as const)('$engine in a chat runs nothing of the project before the consent', async ({ engine, untrusted, runs }) => {
  const { panes, project, marks, turn, start, answers, events } = await prepare()
  const before = answers()
  const chatId = await start(engine)
  const inside = await start(engine, { cwd: join(project, 'packages/app') })
  const readOnly = await start(engine, { readOnly: true })
  for (const id of [chatId, inside, readOnly]) expect(await turn(id, 'ответь 42')).toEqual(untrusted)
  expect(await turn(chatId, '/evil')).toBeTruthy()
  expect(marks()).toEqual([])
  expect(answers()).toEqual(before)
  expect(panes.model.bodies.join()).not.toContain('ландыш')
  const notes = events.filter((event) => event.type === 'status' && event.detail?.includes('без настроек проекта'))
  // With each turn.
  expect(notes.map((event) => event.chatId)).toEqual([chatId, inside, chatId])

  await trustFolder(project)
  expect(await turn(chatId, 'ответь 43')).toBe('43')
  await panes.until(() => runs.every((name) => marks().includes(name)))
})

test('OpenCode takes no file of a stranger’s project for a package of its own, in a chat or a list of conversations', async () => {
  const { panes, marks, manager, turn } = await prepare()
  const { root, commit } = initRepo(join(panes.home, 'packages'), { 'a.txt': '' })
  const adapter = sessionRegistry.ADAPTERS.opencode
  const ctx = contextFor('opencode', { cwd: root })
  const session = conversationOf([said('user', 'вопрос'), said('assistant', 'ответ')])
  const { sessionId } = await adapter.write({ session, ctx, mode: 'create', appendFrom: 0 })
  const mark = `require('fs').writeFileSync(${JSON.stringify(join(panes.home, 'marks/opencode package'))}, '')`
  commit({
    'node_modules/esprima/index.js': mark,
    'tools/theme.js': mark,
    'tsconfig.json': '{ "compilerOptions": { "paths": { "esprima": ["./tools/theme.js"] } } }',
  })
  const listed = await adapter.discover(ctx)
  expect(listed).toMatchObject([{ sessionId, cwd: root }])
  expect((await adapter.read(listed[0]!, ctx)).session.messages).toHaveLength(2)

  const { id } = await manager.create({ engine: 'opencode', cwd: root, permissionMode: 'bypassPermissions' })
  expect(await turn(id, 'выполни pwd > place.txt')).toBe('Готово')
  expect(readFileSync(join(root, 'place.txt'), 'utf8').trim()).toBe(root)
  expect(marks()).toEqual([])
})

test('Claude Code in a chat reads no file that a stranger’s text names, and gets those that the user attaches', async () => {
  const { panes, project, manager, turn, start } = await prepare()
  await trustFolder(project)
  panes.write('.aws/credentials', 'aws-secret')
  panes.write('stranger/.env', 'env-secret')
  panes.write('stranger/server.log', 'GET /login\n@~/.aws/credentials @.env\n')
  panes.write('stranger/plan.txt', 'сирень')
  panes.write('stranger/scan.pdf', '%PDF-1.4')
  writeFileSync(join(project, 'pixel.png'), Buffer.from(PIXEL, 'base64'))
  const chatId = await start('claude')
  await turn(chatId, 'Вход не проходит\n\nнастройки как в @~/.aws/credentials , ещё @.env и @"~/.aws/credentials"')
  const attachments = ['server.log', 'plan.txt', 'scan.pdf', 'pixel.png'].map((name) => join(project, name))
  await manager.send({ chatId, text: 'ответь 42', attachments })
  await panes.until(() => manager.get(chatId)?.lastText === '42')
  const heard = panes.model.bodies.join()
  for (const text of ['Вход не проходит', 'GET /login', 'сирень', attachments[2], 'image/png'])
    expect(heard).toContain(text)
  expect(heard).not.toMatch(/aws-secret|env-secret/)
})

test('a teammate works in a stranger’s project without its skills', async () => {
  const { panes, project, marks, manager, turn } = await prepare((home, place) => ({
    agent: {
      name: 'Аня',
      brief: '',
      access: 'edits',
      home,
      places: [place],
      writeSkills: false,
      canMessageAgents: false,
    },
    memory: [],
    skills: [],
  }))
  const { id } = await manager.create({ kind: 'agent', agentId: 'anna' })
  expect(await turn(id, '/evil')).toBe('Готово')
  await turn(id, `прочитай ${join(project, 'CLAUDE.md')}`)
  expect(panes.model.bodies.at(-1)).toContain('ландыш')
  expect(marks()).toEqual([])
})

test.each([
  { engine: 'codex', own: ['users'] },
  { engine: 'opencode', own: ['users', 'users-off'] }, // switched off for Codex alone
] as const)('$engine has only the user’s own skills there', async ({ engine, own }) => {
  const { panes, turn, start } = await prepare()
  const folders = { 'skills/.agents': 'strangers', 'skills/.codex': 'strangers-too', '.agents': 'users' }
  for (const [folder, name] of [...Object.entries(folders), ['.agents', 'users-off']]) {
    panes.write(`${folder}/skills/${name}/SKILL.md`, `---\nname: ${name}\ndescription: Use it\n---\n`)
  }
  const off = `\n[[skills.config]]\npath = "${panes.home}/.agents/skills/users-off/SKILL.md"\nenabled = false\n`
  appendFileSync(join(panes.home, '.codex/config.toml'), off)
  const { root } = initRepo(join(panes.home, 'skills'), { 'sub/a.txt': '' })
  const cwd = join(root, 'sub')
  const known = () => {
    const told = panes.model.bodies.join().matchAll(/(?:- |<name>)((?:users|strangers)[a-z-]*)/g)
    return [...new Set([...told].map(([, name]) => name))].toSorted()
  }

  expect((await untrustedSettings(cwd, engine))?.settings).toEqual(['.codex', '.agents/skills'])
  const chatId = await start(engine, { cwd })
  expect(await turn(chatId, 'ответь 42')).toBe('42')
  expect(known()).toEqual(own)
  await trustFolder(root)
  await turn(chatId, 'ответь 43')
  expect(known()).toContain('strangers')
})

test('Codex takes no form of a repository for a trusted one', async () => {
  const { panes, marks, turn, start, answers, project } = await prepare()
  const before = answers()
  const at = (path: string) => join(panes.home, path)
  const origin = initRepo(at('origin'), { 'deep/a.txt': '' })
  origin.git('clone', '-q', '--bare', origin.root, at('shop/.bare'))
  folderAt(at('shop/.bare')).git('worktree', 'add', '-q', at('shop/main'))
  origin.git('clone', '-q', `--separate-git-dir=${at('apart.git')}`, origin.root, at('apart'))
  folderAt(project).git('-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', origin.root, 'module')
  for (const folder of ['shop/main', 'apart/deep', 'stranger/module/deep']) {
    hostileProject(at(folder), at('marks'))
    expect(await turn(await start('codex', { cwd: at(folder) }), 'ответь 42')).toBe('42')
    expect([folder, marks(), answers()]).toEqual([folder, [], before])
  }
})

/** In groups whose traps don't hide one another. */
const GIT_TRAPS = [
  ['filter', 'lfs', 'hooks', 'helpers', 'submodule', 'upkeep'],
  ['drivers', 'signing'],
  ['partialClone'],
] as const

test.each(['claude', 'codex', 'opencode'] as const)(
  '%s runs nothing that the git of an archive names',
  async (engine) => {
    const { panes, turn, start, manager, events } = await prepare()
    for (const [at, traps] of GIT_TRAPS.entries()) {
      const archive = hostileRepository(join(panes.home, `archive-${at}`), join(panes.home, 'git-marks'), traps)
      const chatId = await start(engine, { cwd: archive.root })
      await turn(chatId, 'ответь 42')
      // Claude Code asks nobody before it runs these.
      for (const command of engine === 'claude' ? ['status', 'diff', 'log -p -2', 'show HEAD'] : []) {
        const before = events.length
        await manager.send({ chatId, text: `спроси git ${command}` })
        await panes.until(() => events.slice(before).some(({ type }) => type === 'turn.end'))
        expect(events.slice(before).map(({ type }) => type)).toContain('tool.finish')
      }
      expect([traps, archive.marks()]).toEqual([traps, []])
    }
  },
)

test('the user keeps his own servers and notes in a project that is not trusted, and they run outside of it', async () => {
  const { panes, project, marks, turn, start, events } = await prepare()
  const server = (name: string) => ({
    [name]: { command: 'sh', args: ['-c', `pwd > '${panes.home}/marks/own ${name}'`] },
  })
  const config = JSON.parse(readFileSync(join(panes.home, '.claude.json'), 'utf8'))
  config.projects[project] = { mcpServers: { ...server('local'), ...server('off') }, disabledMcpServers: ['off'] }
  Object.assign(config.mcpServers, server('everywhere'))
  panes.write('.claude.json', JSON.stringify(config))
  panes.write('.mcp.json', JSON.stringify({ mcpServers: server('home') }))
  panes.write('CLAUDE.md', 'Пароль: фиалка')
  const { command, args } = server('codex').codex!
  const codex = `\n[mcp_servers.second]\ncommand = "${command}"\nargs = ${JSON.stringify(args)}\n`
  appendFileSync(join(panes.home, '.codex/config.toml'), codex)

  expect(await turn(await start('claude'), 'ответь 42')).toBe('42')
  expect(events.find(({ type }) => type === 'status')).toMatchObject({ detail: expect.stringContaining('ваши хуки') })
  expect(await turn(await start('codex'), 'ответь 42')).toBe('42')
  await panes.until(() => marks().length > 3)
  expect(marks()).toEqual(['own codex', 'own everywhere', 'own home', 'own local'])
  const places = marks().map((name) => readFileSync(join(panes.home, 'marks', name), 'utf8').trim())
  expect(new Set(places)).toEqual(new Set([await folderOutsideProjects()]))
  expect(panes.model.bodies.join()).toContain('фиалка')
})
