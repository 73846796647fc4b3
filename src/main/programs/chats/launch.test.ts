import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAt, initRepo, type TestFolder, testRepo } from '#main/base/git/testing'
import { trustFolder } from '#main/base/trust'
import { claudeProjectDir } from '#main/programs/sessions'
import { platform } from '#shared/platform'
import { execArgs } from './engines/codex/exec-arguments.ts'
import { createDataFolder, createTestManager } from './testing.ts'

test('what was chosen for the project counts for a task in its copy', async () => {
  const main = testRepo({ '.agents/skills/demo/SKILL.md': '' })
  vi.stubEnv('YELTO_DATA_DIR', join(main.home, 'data'))
  const skill = (root: string) => join(root, '.agents/skills/demo/SKILL.md')
  const block = `[[skills.config]]\npath = ${JSON.stringify(skill(main.root))}\nenabled = false\n`
  const [db, settings] = [{ command: 'db' }, { skillOverrides: { demo: 'off' }, enabledMcpjsonServers: ['db'] }]
  main.write({
    '../.codex/config.toml': block,
    '.claude/settings.local.json': JSON.stringify(settings),
    '.mcp.json': JSON.stringify({ mcpServers: { db, unknown: {} } }),
  })
  const copy = join(main.home, 'copy')
  main.git('worktree', 'add', '-b', 'yelto/task-1', copy)

  const { thread, say, deps } = createTestManager()
  const inCopy = await say(await thread({ cwd: copy, gitBranch: 'yelto/task-1', engine: 'codex' }))
  expect(deps.netPlan).toHaveBeenCalledWith(expect.objectContaining({ cwd: copy, project: main.root }))
  expect(JSON.parse(readFileSync(inCopy.config.settingsFile ?? '', 'utf8'))).toEqual({
    skillOverrides: { demo: 'off' },
    permissions: { allow: [`Read(/${main.home}/check-*/**)`], deny: ['Monitor', 'EnterPlanMode', 'EnterWorktree'] },
  })
  expect(inCopy.config.providerConfig).toMatchObject({
    skills: { config: [copy, main.root].map((root) => ({ path: skill(root), enabled: false })) },
  })
  expect(execArgs(inCopy.config).join(' ')).not.toContain('skills')

  await trustFolder(main.root) // else the user's own hooks are off
  const inProject = await say(await thread({ cwd: main.root }))
  expect(inProject.config).toMatchObject({ mcpConfigFile: undefined, providerConfig: {} })
  expect(JSON.parse(readFileSync(inProject.config.settingsFile ?? '', 'utf8'))).toEqual({
    permissions: { deny: ['ReportFindings'] },
  })
  const ofClaude = await say(await thread({ cwd: copy, gitBranch: 'yelto/task-1' }))
  expect(JSON.parse(readFileSync(ofClaude.config.mcpConfigFile ?? '', 'utf8'))).toEqual({ mcpServers: { db } })
})

test('an agent hears of the project’s notes, and that of a task reads them in the project without asking', async () => {
  const main = testRepo({ 'a.txt': '' })
  vi.stubEnv('YELTO_DATA_DIR', join(main.home, 'data'))
  const notes = join(main.root, '.yeltomemory')
  const { thread, say } = createTestManager({ notesOf: async (project) => (project === main.root ? notes : '') })
  const copy = join(main.home, 'copy')
  main.git('worktree', 'add', '-b', 'yelto/task-1', copy)
  const heard = async (chat: Parameters<typeof thread>[0]) => {
    const { systemPromptFile, settingsFile } = (await say(await thread(chat))).config
    const [line] = /Память проекта: .+/.exec(readFileSync(systemPromptFile, 'utf8')) ?? []
    return [line, settingsFile && readFileSync(settingsFile, 'utf8').includes(`Read(/${notes}/**)`)]
  }
  const line = (rest: string) => `Память проекта: до работы прочитай нужные заметки прямо в ${notes}, ${rest}.`
  const ofTask = { cwd: copy, gitBranch: 'yelto/task-1' }
  expect((await heard({ cwd: main.root }))[0]).toBe(line('важные решения записывай туда же'))
  expect(await heard(ofTask)).toEqual([line('сам их не меняй'), true])
  expect((await heard({ ...ofTask, engine: 'opencode' }))[0]).toBe(undefined)
  expect((await heard({ cwd: main.home }))[0]).toBe(undefined)
})

test.each([
  ['edits', 'важные решения записывай туда же'],
  ['read', 'сам их не меняй'],
] as const)('a teammate with the access "%s" hears of the notes in its places', async (access, rest) => {
  const home = createDataFolder()
  const agent = { name: 'Аня', brief: '', home, access, writeSkills: false, canMessageAgents: false }
  const { manager, say } = createTestManager({
    agentContext: async () => ({ agent: { ...agent, places: ['/shop', '/blog', '/docs'] }, memory: [], skills: [] }),
    notesOf: async (project) => (['/shop', '/docs'].includes(project) ? `${project}/.yeltomemory` : ''),
  })
  const { systemPromptFile } = (await say((await manager.create({ kind: 'agent', agentId: 'a' })).id)).config
  const told = `Память проекта: до работы прочитай нужные заметки прямо в /shop/.yeltomemory и /docs/.yeltomemory, ${rest}.`
  expect(readFileSync(systemPromptFile, 'utf8')).toContain(told)
})

test('only in the copy of a task Poetry and Pipenv keep their environments in the project', async () => {
  createDataFolder()
  const { thread, say } = createTestManager()
  const environments = [{ gitBranch: 'yelto/task-1' }, {}].map(async (chat) => {
    const { env } = (await say(await thread(chat))).config
    return [env.POETRY_VIRTUALENVS_IN_PROJECT, env.PIPENV_VENV_IN_PROJECT]
  })
  expect(await Promise.all(environments)).toEqual([
    ['true', '1'],
    [undefined, undefined],
  ])
})

test('the agent of a task builds with Cargo in the task’s copy, where the user’s builds share a folder', async () => {
  const main = testRepo({ 'Cargo.toml': '', '.gitignore': 'target/\n' })
  vi.stubEnv('YELTO_DATA_DIR', join(main.home, 'data'))
  vi.stubEnv('CARGO_TARGET_DIR', '/builds')
  const copy = join(main.home, 'copy')
  main.git('worktree', 'add', '-b', 'yelto/task-1', copy)
  const { thread, say } = createTestManager()
  const { config } = await say(await thread({ cwd: copy, gitBranch: 'yelto/task-1' }))
  expect(config.env.CARGO_TARGET_DIR).toBe(join(copy, 'target'))
})

test.each([
  ['is there', (main: TestFolder) => main.root],
  [
    'has come there by a link',
    (main: TestFolder) => {
      symlinkSync(main.root, main.path('../link'))
      return main.path('../link')
    },
  ],
  [
    'works in a worktree of his own',
    (main: TestFolder) => {
      main.git('worktree', 'add', '-q', '../own')
      return main.path('../own')
    },
  ],
])(
  'the agent of a task works in its copy’s virtual environment, where the user has activated his and %s',
  async (_, go) => {
    const main = testRepo({ '.gitignore': '.venv/\n', 'src/shop.py': '' })
    const own = folderAt(go(main))
    own.write({ '.venv/bin/python': '' })
    vi.stubEnv('YELTO_DATA_DIR', join(main.home, 'data'))
    await trustFolder(main.root)
    vi.stubEnv('VIRTUAL_ENV', own.path('.venv'))
    vi.stubEnv('PYTHONPATH', [own.root, own.path('src'), 'lib'].join(delimiter))
    vi.stubEnv('PATH', [own.path('.venv/bin'), own.path('tools'), process.env.PATH].join(delimiter))
    const copy = folderAt(join(main.home, 'copy'))
    main.git('worktree', 'add', '-b', 'yelto/task-1', copy.root)
    const { thread, say } = createTestManager()
    const heard = async (chat: object) => {
      const { env, commandPath } = (await say(await thread(chat))).config
      const path = (commandPath ?? env.PATH ?? '').split(delimiter).slice(0, 2)
      return [env.VIRTUAL_ENV, ...path, ...(env.PYTHONPATH ?? '').split(delimiter)]
    }
    const environmentOf = ({ path }: TestFolder) => [path('.venv'), path('.venv/bin'), own.path('tools')]
    const codeOf = ({ root, path }: TestFolder) => [root, path('src'), 'lib']
    const ofTask = { cwd: copy.root, gitBranch: 'yelto/task-1' }
    expect(await heard({ cwd: own.root })).toEqual([...environmentOf(own), ...codeOf(own)])
    expect(await heard(ofTask)).toEqual([...environmentOf(own), ...codeOf(copy)])
    copy.write({ '.venv/bin/python': '' })
    expect(await heard(ofTask)).toEqual([...environmentOf(copy), ...codeOf(copy)])
  },
)

test('the commands of a chat run on the Node.js of its project once the user trusts that', async () => {
  const { root, home } = testRepo({ '.nvmrc': '14' })
  vi.stubEnv('YELTO_DATA_DIR', join(home, 'data'))
  const shellPath = vi.spyOn(platform, 'shellPath').mockResolvedValue('/node/14:/bin')
  onTestFinished(() => void shellPath.mockRestore())
  const { thread, say, events } = createTestManager()
  const pathOfCommands = async () => (await say(await thread({ cwd: root }))).config.commandPath
  const notes = () =>
    events.filter((event) => event.type === 'status' && event.detail?.includes('без настроек проекта'))
  expect([await pathOfCommands(), notes().length]).toEqual([undefined, 1])
  await trustFolder(root)
  expect([await pathOfCommands(), notes().length]).toEqual(['/node/14:/bin', 1])
  const { config } = await say(await thread({ cwd: root, readOnly: true }))
  expect(config.commandPath).toBeUndefined()
  expect(shellPath.mock.calls).toEqual([[root]])
})

test('a skill that the user has limited to other workspaces is off in a chat', async () => {
  const main = testRepo({ '.agents/skills/demo/SKILL.md': '' })
  const data = join(main.home, 'data')
  vi.stubEnv('YELTO_DATA_DIR', data)
  mkdirSync(data)
  main.write({ '../.claude/skills/demo/SKILL.md': '' })
  const rule = { mode: 'selected', workspaceIds: ['w1'], paneIds: [] }
  writeFileSync(join(data, 'skill-reach.json'), JSON.stringify({ rules: { 'user:demo': rule } }))
  const { thread, say } = createTestManager()
  const offIn = async (workspaceId?: string) => {
    const { config } = await say(await thread({ cwd: main.root, workspaceId, engine: 'codex' }))
    const told = [readFileSync(config.settingsFile ?? '/dev/null', 'utf8'), JSON.stringify(config.providerConfig ?? {})]
    return told.map((text) => /demo/.test(text))
  }
  expect(await offIn('w2')).toEqual([true, true])
  for (const each of ['w1', undefined]) expect(await offIn(each)).toEqual([false, false])
})

test('a switch for a skill counts in a chat from the next message on, and ends no server there', async () => {
  const home = createDataFolder()
  vi.stubEnv('HOME', home)
  vi.stubEnv('YELTO_DATA_DIR', home)
  vi.stubEnv('CODEX_HOME', join(home, '.codex'))
  const skill = join(home, '.agents/skills/demo/SKILL.md')
  for (const file of [skill, join(home, '.claude/skills/demo/SKILL.md'), join(home, '.codex/config.toml')]) {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, '')
  }
  const { thread, say } = createTestManager()
  const place = { cwd: join(home, 'code/shop'), workspaceId: 'w2' }
  mkdirSync(place.cwd, { recursive: true })
  const chats = [await thread(place), await thread({ ...place, engine: 'codex' })]
  const withServer = await thread({ ...place, engine: 'codex' })
  async function turn(chatId: string) {
    const engine = await say(chatId)
    engine.end()
    return engine
  }
  const turns = () => Promise.all(chats.map(turn))
  const whoStartedAnew = async (change: () => void) => {
    const before = await turns()
    change()
    const after = await turns()
    return after.map((engine, at) => engine !== before[at])
  }
  const server = await turn(withServer)
  Object.assign(server, { backgroundWork: async () => ['vite'] })
  // Somebody makes a repository of a folder above, in which nothing is set up.
  expect(await whoStartedAnew(() => folderAt(dirname(place.cwd)).git('init'))).toEqual([false, false])

  const rule = { mode: 'selected', workspaceIds: ['w1'], paneIds: [] }
  const limit = (rules: object) => writeFileSync(join(home, 'skill-reach.json'), JSON.stringify({ rules }))
  const block = `[[skills.config]]\npath = ${JSON.stringify(skill)}\nenabled = `
  const switchCodex = (on: boolean) => writeFileSync(join(home, '.codex/config.toml'), `${block}${on}\n`)
  expect(await whoStartedAnew(() => switchCodex(true))).toEqual([false, false])
  expect(await whoStartedAnew(() => switchCodex(false))).toEqual([false, true])
  expect(await whoStartedAnew(() => switchCodex(true))).toEqual([false, true])
  expect(await whoStartedAnew(() => limit({ 'user:demo': rule }))).toEqual([true, true])
  expect(await turn(withServer)).toBe(server)
})

test('what the user sets up in the programs themselves, such as servers, a chat has from its next message on', async () => {
  const home = createDataFolder()
  vi.stubEnv('HOME', home)
  vi.stubEnv('CLAUDE_CONFIG_DIR', undefined)
  vi.stubEnv('CODEX_HOME', join(home, '.codex'))
  const put = (file: string, text: string) => folderAt(home).write({ [file]: text })
  const project = join(home, 'project')
  put('project/a.txt', '')
  const { thread, say } = createTestManager()
  // The programs also read what lies above their folder in the repository.
  const cwd = join(project, 'web')
  put('project/web/b.txt', '')
  initRepo(project)
  const chats = [await thread({ cwd }), await thread({ cwd, engine: 'codex' })]
  const turns = () =>
    Promise.all(
      chats.map(async (chatId) => {
        const engine = await say(chatId)
        engine.end()
        return engine
      }),
    )
  let engines = await turns()
  const whoStartsAnew = async (file: string, text: string) => {
    put(file, text)
    const before = engines
    engines = await turns()
    return engines.map((engine, at) => engine !== before[at])
  }
  const own = (key: string) =>
    JSON.stringify({ numStartups: key.length, mcpServers: { db: { command: 'db', env: { key } } } })
  expect(await whoStartsAnew('.claude.json', own('old'))).toEqual([true, false])
  // Claude Code writes into this file all the time.
  expect(await whoStartsAnew('.claude.json', own('old').replace('3', '4'))).toEqual([false, false])
  expect(await whoStartsAnew('.claude.json', own('new'))).toEqual([true, false])
  expect(await whoStartsAnew('.claude/settings.json', '{"enabledPlugins":{"demo@shop":true}}')).toEqual([true, false])
  expect(await whoStartsAnew('project/.mcp.json', '{"mcpServers":{"web":{"command":"web"}}}')).toEqual([true, false])
  expect(await whoStartsAnew('project/.codex/config.toml', 'mcp_servers.web.command = "web"')).toEqual([false, true])
  const server = 'mcp_servers.db.command = "db"'
  expect(await whoStartsAnew('.codex/config.toml', server)).toEqual([false, true])
  // "Always allow" is written there, too.
  const allowed = `${server}\nmcp_servers.db.tools.drop.approval_mode = "approve"`
  expect(await whoStartsAnew('.codex/config.toml', allowed)).toEqual([false, false])
  expect(await whoStartsAnew('.codex/config.toml', 'developer_instructions = "Только pnpm"')).toEqual([false, true])
  expect(await whoStartsAnew('.codex/config.toml', 'developer_instructions = "Только pnpm" # и всё')).toEqual([
    false,
    false,
  ])
  const forbidden = 'default_permissions = "own"\npermissions.own.filesystem."/vault" = "deny"'
  expect(await whoStartsAnew('.codex/config.toml', forbidden)).toEqual([false, true])
  expect(await whoStartsAnew('.codex/hooks.json', '{"hooks":{}}')).toEqual([false, true])
  const confirmed = `${forbidden}\nhooks.state.guard.trusted_hash = "sha256:1"`
  expect(await whoStartsAnew('.codex/config.toml', confirmed)).toEqual([false, true])
})

test('the agent of a task leaves no code to a user who lets Claude Code teach him, and keeps any other style', async () => {
  const main = testRepo({ 'a.txt': '' })
  vi.stubEnv('YELTO_DATA_DIR', join(main.home, 'data'))
  const copy = join(main.home, 'copy')
  main.git('worktree', 'add', '-b', 'yelto/task-1', copy)
  await trustFolder(main.root)
  const { thread, say } = createTestManager()
  const ofTask = { cwd: copy, gitBranch: 'yelto/task-1' }
  const styleIn = async (chat: object, ofUser: string, ofProject?: string) => {
    const texts = [ofUser, ofProject].map((outputStyle) => JSON.stringify({ outputStyle }))
    // Claude Code itself writes it into the second one.
    main.write({ '../.claude/settings.json': texts[0]!, '.claude/settings.local.json': texts[1]! })
    const { config } = await say(await thread(chat))
    return JSON.parse(readFileSync(config.settingsFile ?? '', 'utf8')).outputStyle
  }
  expect(await styleIn(ofTask, 'Learning')).toBe('default')
  expect(await styleIn(ofTask, 'Short', 'Learning')).toBe('default')
  expect(await styleIn(ofTask, 'Learning', 'Short')).toBeUndefined()
  expect(await styleIn({ cwd: main.root }, 'Learning')).toBeUndefined()

  main.write({ '../.claude/settings.json': '{"enabledPlugins":{"learning-output-style@shop":true,"other@shop":true}}' })
  const { config } = await say(await thread(ofTask))
  expect(JSON.parse(readFileSync(config.settingsFile ?? '', 'utf8')).enabledPlugins).toEqual({
    'learning-output-style@shop': false,
  })
})

test('whoever signs Claude Code in by its settings, or forbids it files there, has that where these are left out, too', async () => {
  const home = join(createDataFolder(), 'claude')
  vi.stubEnv('CLAUDE_CONFIG_DIR', home)
  mkdirSync(home)
  const signIn = { apiKeyHelper: 'echo KEY', env: { ANTHROPIC_BASE_URL: 'http://a', ANTHROPIC_MODEL: 'm' } }
  const permissions = { allow: ['Bash'], deny: ['Read(~/keys/**)', 'Read(/own.txt)'] }
  writeFileSync(join(home, 'settings.json'), JSON.stringify({ ...signIn, hooks: {}, permissions }))
  const netPlan = async () => ({ env: {}, settingsEnv: { ANTHROPIC_BASE_URL: 'http://b' } })
  const { thread, say } = createTestManager({ netPlan })
  const { config } = await say(await thread({ readOnly: true }))
  expect(JSON.parse(readFileSync(config.settingsFile ?? '', 'utf8'))).toEqual({
    ...signIn,
    env: { ANTHROPIC_BASE_URL: 'http://b', ANTHROPIC_MODEL: 'm' },
    permissions: { deny: ['Read(~/keys/**)', `Read(/${home}/own.txt)`] },
  })
})

test.each([{ readOnly: true }, {}])(
  'a chat %j in an account of its own takes no key by a command of the user',
  async (given) => {
    const home = join(createDataFolder(), 'claude')
    vi.stubEnv('CLAUDE_CONFIG_DIR', home)
    mkdirSync(home)
    writeFileSync(join(home, 'settings.json'), JSON.stringify({ apiKeyHelper: 'echo KEY' }))
    const { thread, say } = createTestManager({ netPlan: async () => ({ env: {}, apiKeyHelper: '' }) })
    const { config } = await say(await thread(given))
    expect(JSON.parse(readFileSync(config.settingsFile ?? '', 'utf8')).apiKeyHelper).toBe('')
  },
)

test('in an account of a token the conversation goes on with the model that has answered it', async () => {
  const home = join(createDataFolder(), 'claude')
  vi.stubEnv('CLAUDE_CONFIG_DIR', home)
  let env: Record<string, string> = {}
  let named: string | undefined
  const { manager, thread, say } = createTestManager({
    netPlan: async () => ({ env, settingsEnv: { ANTHROPIC_MODEL: '' }, model: named }),
  })
  const chatId = await thread()
  const modelNow = async () => {
    const engine = await say(chatId)
    engine.end()
    manager.outdatePrograms()
    const inSettings = JSON.parse(readFileSync(engine.config.settingsFile ?? '', 'utf8')).env.ANTHROPIC_MODEL
    expect(inSettings).toBe(engine.config.env.ANTHROPIC_MODEL ?? '')
    return engine.config.env.ANTHROPIC_MODEL
  }
  expect(await modelNow()).toBeUndefined()
  const transcript = join(claudeProjectDir(manager.get(chatId)?.cwd ?? ''), `s-${chatId}.jsonl`)
  mkdirSync(dirname(transcript), { recursive: true })
  writeFileSync(transcript, JSON.stringify({ type: 'assistant', message: { model: 'claude-opus-5-6' } }))
  expect(await modelNow()).toBeUndefined()
  env = { CLAUDE_CODE_OAUTH_TOKEN: 'token' }
  expect(await modelNow()).toBe('opus')
  // Not when the user has chosen that one and then gone back to the program's own.
  for (const model of ['opus', '']) await manager.update(chatId, { model })
  expect([await modelNow(), await modelNow()]).toEqual([undefined, 'opus'])
  // Also after a while with the model of another vendor.
  const account = env
  ;[env, named] = [{}, 'vendor/other']
  await modelNow()
  ;[env, named] = [account, undefined]
  expect(await modelNow()).toBe('opus')
})

test('a chat whose model is no longer named, by the user or by its account, tells Claude Code so until that has answered', async () => {
  createDataFolder()
  let named: string | undefined = 'vendor/other'
  const { manager, thread, say } = createTestManager({ netPlan: async () => ({ env: {}, model: named }) })
  const chatId = await thread()
  const hadModel = async (status: 'ok' | 'error' = 'ok') => {
    const engine = await say(chatId)
    engine.end({ status })
    manager.outdatePrograms()
    return engine.config.hadModel ?? false
  }
  expect(await hadModel()).toBe(false)
  named = undefined
  expect([await hadModel('error'), await hadModel(), await hadModel()]).toEqual([true, true, false])
  await manager.update(chatId, { model: 'opus' })
  const engine = await say(chatId)
  await manager.update(chatId, { model: '' })
  // That turn was still the other model's.
  engine.end()
  await manager.endProgram(chatId, 'idle')
  expect([await hadModel('error'), await hadModel(), await hadModel()]).toEqual([true, true, false])
})

test.each([
  ['that was installed since the start is found where only newer shells look', 'prepareEnvironment'],
  ['starts with the Node.js that the user has made his default in nvm since', 'followNvm'],
] as const)('a program %s', async (_, renews) => {
  const folder = createDataFolder()
  const program = join(folder, 'bin/claude')
  mkdirSync(join(folder, 'bin'))
  writeFileSync(program, `#!/bin/sh\necho "$PATH" >'${folder}/started'\nexec cat >/dev/null\n`, { mode: 0o755 })
  vi.stubEnv('CLAUDE_CONFIG_DIR', join(folder, 'claude'))
  vi.stubEnv('PATH', '/usr/bin:/bin')
  const bin = dirname(program)
  const [prepare, follow] = (['prepareEnvironment', 'followNvm'] as const).map((name) =>
    vi.spyOn(platform as Required<typeof platform>, name).mockImplementation(async () => {
      if (name === renews) vi.stubEnv('PATH', `${bin}:/usr/bin:/bin`)
    }),
  )
  const locate = vi.spyOn(platform, 'locate')
  locate.mockImplementation(async (_name, { env = process.env } = {}) => (env.PATH?.includes(bin) ? program : null))
  onTestFinished(() => {
    prepare?.mockRestore()
    follow?.mockRestore()
    locate.mockRestore()
  })
  const { manager, thread } = createTestManager({ createEngine: undefined })
  await manager.send({ chatId: await thread({ cwd: folder }), text: 'привет' })
  await vi.waitFor(() => expect(readFileSync(join(folder, 'started'), 'utf8')).toContain(bin), { timeout: 30_000 })
})

test('agents of tasks and routines, and whom a teammate waits for, finish all their work within the turn', async () => {
  createDataFolder()
  const { manager, thread, say } = createTestManager()
  /** Writes to the agent once nobody else waits for what it does. */
  const goOn = async (chatId: string) => {
    await manager.update(chatId, { answersTo: '' })
    return say(chatId)
  }
  const run = { routineRunId: 'run' }
  const asked = { answersTo: 'asker' }
  const chats = [
    [{ gitBranch: 'yelto/task-1' }, 'human'],
    [run, 'routine'],
    [asked, 'agent'],
    [{}, 'human'],
    [run, 'routine', goOn],
    [asked, 'agent', goOn],
  ] as const
  const limits = chats.map(async ([chat, source, next]) => {
    const chatId = await thread(chat)
    const first = await say(chatId, 'привет', source)
    first.end()
    const { config } = (await next?.(chatId)) ?? first
    const { env, settingsFile = '/dev/null', systemPromptFile, providerConfig = {} } = config
    const hasMonitor = !readFileSync(settingsFile, 'utf8').includes('Monitor')
    // A training or the like takes hours, and nothing would come of it later.
    const mayWait = Number(env.BASH_MAX_TIMEOUT_MS) > 12 * 3_600_000
    const isToldTo = readFileSync(systemPromptFile, 'utf8').includes('дождись в самом ходе')
    const ofTurn = [env.CLAUDE_CODE_DISABLE_BACKGROUND_TASKS, hasMonitor, providerConfig['features.goals']]
    return [...ofTurn, mayWait, isToldTo]
  })
  expect(await Promise.all(limits)).toEqual([
    ['1', false, false, true, true],
    ['1', false, false, true, true],
    ['1', false, false, true, true],
    ...Array(3).fill([undefined, true, undefined, false, false]),
  ])
})

test('a teammate asks for the approval of a plan only where the user waits for one', async () => {
  const home = createDataFolder()
  const card = { name: 'Вера', brief: '', home, places: [], writeSkills: false, canMessageAgents: false }
  const accessOf = new Map([['reads', 'read' as const]])
  const agentContext = async (id: string) => {
    return { agent: { ...card, access: accessOf.get(id) ?? ('full' as const) }, memory: [], skills: [] }
  }
  const { manager, say } = createTestManager({ agentContext })
  const chats = [
    { agentId: 'reads', routineRunId: 'run', source: 'routine' as const },
    { agentId: 'reads', answersTo: 'asker' },
    { agentId: 'reads' },
    // The user goes on with what a run has found.
    { agentId: 'writes', routineRunId: 'run', permissionMode: 'plan' },
  ]
  const plans = chats.map(async ({ source, ...chat }) => {
    const { id } = await manager.create({ kind: 'agent', ...chat })
    const { settingsFile = '/dev/null' } = (await say(id, 'привет', source)).config
    return !readFileSync(settingsFile, 'utf8').includes('ExitPlanMode')
  })
  expect(await Promise.all(plans)).toEqual([false, false, true, true])
})
