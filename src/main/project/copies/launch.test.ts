import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAt, initRepo, type TestFolder, testRepo } from '#main/base/git/testing'
import { globalPath } from '#main/base/platform'
import { trustFolder } from '#main/base/trust'
import { claudeProjectDir } from '#main/programs/sessions'
import { platform } from '#shared/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { bringInstalled } from './installed.ts'
import { openProject, startCopies } from './testing.ts'

test('two starts of a pane share one copy, which it keeps after a restart and with the mode switched off', async () => {
  const main = testRepo({ 'web/a.txt': '' })
  folderAt(main.home).write({ '.yeltocode/name-prompt.txt': ' Назови окно.\n' })
  const app = await startCopies(main.path('web'))
  const [first, second] = await Promise.all([app.launch('pane-a'), app.launch('pane-a', { agent: 'codex' })])
  const cwd = `${main.root}-worktrees/p-9f285aecdca3/web`
  expect([first.root, second.root, app.notes.length]).toEqual([cwd, cwd, 1])
  expect(app.broadcast).toHaveBeenCalledWith('parallel:paneCwd', { paneId: 'pane-a', cwd })

  const { plain = '', withNaming = '' } = first.extras.promptFiles ?? {}
  const text = readFileSync(plain, 'utf8')
  expect(text).toContain(`ПАРАЛЛЕЛЬНАЯ РАБОТА (YeltoCode). Окно работает в своей копии проекта ${cwd};`)
  expect(text).toContain('Сервер, который уже отвечает на localhost,')
  expect(readFileSync(withNaming, 'utf8')).toBe(`Назови окно.\n\n${text}`)
  expect(second.extras.configOverrides.join()).toContain(`developer_instructions=${JSON.stringify(text).slice(0, -1)}`)

  removeFolder(cwd)
  const next = await startCopies(main.path('web'))
  next.save(['pane-a'], { parallel: false })
  expect([(await next.launch('pane-a', { cwd })).has('.'), next.notes]).toEqual([true, []])
  rmSync(`${main.root}-worktrees`, { recursive: true })
  expect((await next.launch('pane-a', { cwd })).root).toBe(main.path('web'))
})

test.each([
  [
    'all of them for an ordinary project',
    { 'package.json': '{ "lint-staged": "^16.1.0" }', 'compose.yml': '', '.nvmrc': '' },
    false,
  ],
  [
    'the file with the rest',
    { 'compose.yml': '', 'app/pom.xml': '', 'app/pubspec.yaml': '', 'go.mod': '', 'manage.py': '' },
    true,
  ],
])('on Windows the instructions for Codex leave room on its command line, and hold %s', async (_, files, isLong) => {
  const { main, app } = await openProject(files)
  for (const key of ['name', 'email']) main.git('config', `user.${key}`, 'x')
  const { isWindows } = platform
  Object.assign(platform, { isWindows: true })
  onTestFinished(() => void Object.assign(platform, { isWindows }))
  const { extras } = await app.launch('pane-a', { agent: 'codex' })
  const text = extras.configOverrides.join(' ')
  // Of 8191 letters: quotes get longer there, and our hooks and the user's settings take the rest.
  expect(text.length).toBeLessThan(5000)
  // Some launchers have the command interpreter read it once more, which would act on these.
  expect(text).not.toMatch(/[<>|&^]/)
  const [, file = ''] = /Остальные правила — в файле (\S+): прочитай/.exec(text) ?? []
  expect(file !== '').toBe(isLong)
  expect(isLong ? readFileSync(file, 'utf8') : text).toContain(isLong ? 'Телефоны и эмуляторы' : 'docker compose up')
})

test('agents with and without a copy hear of the notes that somebody has written, where the project is trusted', async () => {
  const { main, app } = await openProject()
  const heard = async (paneId: string, agent = 'claude', more = {}) => {
    const { extras } = await app.launch(paneId, { agent, ...more })
    const file = extras.promptFiles?.plain
    const text = file ? readFileSync(file, 'utf8') : extras.configOverrides.join()
    return /Память проекта: .+? прямо в ([^ ,]+), важные решения записывай туда же/.exec(text)?.[1]
  }
  main.write({ '.yeltomemory/.gitignore': '*\n', '.yeltomemory/Память.md': 'Руководство' })
  const opencode = { customCommand: 'opencode', engineId: 'opencode' }
  expect([await heard('pane-a'), await heard('pane-o', 'custom', opencode)]).toEqual([undefined, undefined])
  main.write({ '.yeltomemory/база.md': 'Таблицу orders не трогать' })
  expect([await heard('pane-a'), await heard('pane-b', 'codex')]).toEqual(['.yeltomemory', '.yeltomemory'])
  expect(await heard('pane-o', 'custom', opencode)).toBe('.yeltomemory')
  app.save(['pane-c'], { parallel: false })
  expect(await heard('pane-c')).toBe('.yeltomemory')

  app.save(['pane-d'])
  main.git('add', '-f', '.yeltomemory/база.md')
  main.git('commit', '-q', '-m', 'заметки')
  expect(await heard('pane-d')).toBe(main.path('.yeltomemory'))
})

test('of what agents share, each hears what its project has, in whatever folder or submodule', async () => {
  const { main, app } = await openProject({
    'board/platformio.ini': '',
    'shop/manage.py': '',
    'blog/bin/rails': '',
    'crm/artisan': '',
    'crm/composer.json': '{ "require-dev": { "laravel/sail": "^1.26" } }',
    'site/.ddev/config.yaml': '',
    'site/Makefile': 'dev:\n\tfuser -k 8000/tcp; php -S localhost:8000\n',
    'crm/ecosystem.config.cjs': '',
    'lefthook.yml': '',
  })
  initRepo(main.path('../api'), {
    'orders/pom.xml': '<artifactId>testcontainers</artifactId> flyway',
    'mail/package.json': '{"dependencies":{"node-cron":"4","telegraf":"4"}}',
  })
  main.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', main.path('../api'))
  main.commit({})
  // Not in git, and for several repositories.
  main.write({ '.git/info/exclude': 'Vagrantfile\n', Vagrantfile: '', '../docker-compose.yml': '' })
  const { extras } = await app.launch('pane-a')
  const text = readFileSync(extras.promptFiles?.plain ?? '', 'utf8')
  const there = [
    'composer run dev',
    'впиши её в phpunit.xml',
    'bin/rails db:create',
    'TOX_PARALLEL_ENV=p-',
    'при запуске сам меняет базу',
    'Задания по расписанию',
    'тестовый токен',
    '~/.m2',
    'Testcontainers',
    'Платы на USB',
    'ddev',
    'Vagrant',
    'docker compose up',
    'WWWUSER=$(id -u)',
    'освобождают порт',
    'PM2',
    'Lefthook',
  ]
  const subjects = [...there, 'go.work', 'Телефоны', 'lint-staged', 'nvm', 'PYTHONPATH']
  expect(subjects.filter((subject) => text.includes(subject))).toEqual(there)
})

test.each([
  ['apps/api/package.json', '{"dependencies":{"@nestjs/typeorm":"11.0.0"}}', false],
  ['package.json', '{"dependencies":{"@strapi/strapi":"5.54.0"}}', false],
  ['api/api.csproj', '<PackageReference Include="Microsoft.EntityFrameworkCore" />', true],
])(
  'an agent hears that the server of its branch may drop what another has added to the database: %s',
  async (path, text, isDotnet) => {
    const { app } = await openProject({ [path]: text })
    const { extras } = await app.launch('pane-a')
    const heard = readFileSync(extras.promptFiles?.plain ?? '', 'utf8')
    expect(['при запуске сам меняет базу', 'user-secrets'].map((part) => heard.includes(part))).toEqual([
      true,
      isDotnet,
    ])
  },
)

test.each([
  ['lint-staged', 'lint-staged до 15.3', ['~15.2.10', '^16.1.0']],
  ['lefthook', 'Lefthook до 2.2.1', ['^1.13.6', '2.1.17', '~2.2.1', '^2.10.0']],
])('an agent hears of a %s that takes the edits of others only in its older versions', async (name, told, versions) => {
  const { main, app } = await openProject({ 'lefthook.yml': '' })
  const warned: string[] = []
  for (const version of versions) {
    main.commit({ 'package.json': `{ "devDependencies": { "${name}": "${version}" } }` })
    const { extras } = await app.launch(`pane-${version.replace(/\W/g, '')}`)
    if (readFileSync(extras.promptFiles?.plain ?? '', 'utf8').includes(told)) warned.push(version)
  }
  expect(warned).toEqual(versions.slice(0, versions.length / 2))
})

test('an agent hears that a desktop application keeps the user’s real data outside the project', async () => {
  const { main, app } = await openProject({ 'package.json': '{ "dependencies": { "electron-to-chromium": "1" } }' })
  const hears = async (paneId: string) =>
    readFileSync((await app.launch(paneId)).extras.promptFiles?.plain ?? '', 'utf8').includes('настоящие данные')
  expect(await hears('pane-a')).toBe(false)
  main.commit({ 'package.json': '{ "devDependencies": { "electron": "^33.2.0" } }' })
  expect(await hears('pane-b')).toBe(true)
  main.commit({ 'package.json': '{}', 'src-tauri/tauri.conf.json': '{}' })
  expect(await hears('pane-c')).toBe(true)
})

test('an agent hears how its commits get the number of the user’s task where a hook takes it from the branch', async () => {
  const { main, app } = await openProject()
  const hear = async (paneId: string) => {
    const copy = await app.launch(paneId)
    const told = /коммить в ветке.*/.exec(readFileSync(copy.extras.promptFiles?.plain ?? '', 'utf8'))?.[0] ?? ''
    return { copy, steps: [...told.matchAll(/git ((?:switch -c|checkout -B) [\w/-]*)/g)].map(([, step = '']) => step) }
  }
  main.write({ '.husky/_/.gitignore': '*', '.husky/commit-msg': 'npx --no -- commitlint --edit "$1"' })
  main.git('config', 'core.hooksPath', '.husky/_')
  expect((await hear('pane-a')).steps).toEqual([])
  main.write({ '.husky/prepare-commit-msg': 'npx jira-prepare-commit-msg "$1"' })
  expect((await hear('pane-a')).steps).toHaveLength(2)
  main.git('config', '--unset', 'core.hooksPath')
  const number = '$(git branch --show-current | grep -oiE "[a-z]+-[0-9]+")'
  main.hook('prepare-commit-msg', `said=$(cat "$1"); echo "[${number}] $said" > "$1"`)
  const { copy, steps } = await hear('pane-b')
  const own = copy.git('branch', '--show-current')
  copy.git(...steps[0]!.split(' '))
  copy.commit({ 'b.txt': '' }, 'feat: скидки')
  copy.git(...steps[1]!.trim().split(' '), own)
  expect((await app.ask('pane-b', 'start')).code).toBe(0)
  expect(main.git('log', '-1', '--format=%s')).toBe('[SHOP-412] feat: скидки')
})

test('an agent hears of a list of Go modules above the project, and which one holds for its copy', async () => {
  const { main, app } = await openProject({ 'go.mod': 'module orders\n' })
  main.write({ '../go.work': 'go 1.22.0\nuse ./app\n' })
  const copy = await app.launch('pane-a')
  const text = readFileSync(copy.extras.promptFiles?.plain ?? '', 'utf8')
  const [, file = ''] = /GOWORK="([^"]+)"/.exec(text) ?? []
  expect(readFileSync(file, 'utf8')).toContain(copy.root)
  expect(text).toContain('Соседние репозитории')
})

test('an agent hears where to build with Cargo in its copy, and builds in the main folder as the user does', async () => {
  const { main, app } = await openProject({ 'Cargo.toml': '', '.gitignore': 'target/\n' })
  vi.stubEnv('CARGO_TARGET_DIR', main.path('../builds'))
  const { extras, path } = await app.launch('pane-a')
  expect(readFileSync(extras.promptFiles?.plain ?? '', 'utf8')).toContain(`CARGO_TARGET_DIR="${path('target')}"`)
  expect(extras.env.CARGO_TARGET_DIR).toBeUndefined()
})

test('an agent is told to leave a repository beside the project to the user where the project names it', async () => {
  const { main, app } = await openProject({ 'a.txt': 'see ../lib/a.js' })
  const hears = async (paneId: string) =>
    readFileSync((await app.launch(paneId)).extras.promptFiles?.plain ?? '', 'utf8').includes('Соседние репозитории')
  initRepo(main.path('../other'), { 'a.js': '' })
  expect(await hears('pane-a')).toBe(false)
  initRepo(main.path('../lib'), { 'a.js': '' })
  expect(await hears('pane-b')).toBe(true)
})

test('an agent in a plain folder hears that the copies there are those of others', async () => {
  const { main } = await openProject()
  const app = await startCopies(main.home)
  expect((await app.launch('pane-a')).extras.promptFiles).toBeUndefined()
  main.write({ '../app-worktrees/p-1/a.txt': '' })
  const { root, extras } = await app.launch('pane-b')
  expect([root, readFileSync(extras.promptFiles?.plain ?? '', 'utf8')]).toEqual([
    main.home,
    expect.stringContaining('*-worktrees'),
  ])
})

test('an agent whose copy lies in our own data hears that Express serves no files from there', async () => {
  const { main, app } = await openProject({ 'package.json': '{"dependencies":{"express":"5"}}' }, 'notes/app')
  const heard = async (paneId: string) =>
    readFileSync((await app.launch(paneId)).extras.promptFiles?.plain ?? '', 'utf8').includes('Express отвечает 404')
  folderAt(main.home).write({ 'notes/.obsidian/app.json': '' })
  expect(await heard('pane-a')).toBe(true)
  main.commit({ 'package.json': '{}', Makefile: '# By a regular expression:' })
  expect(await heard('pane-b')).toBe(false)
  main.git('revert', '--no-edit', 'HEAD')
  rmSync(main.path('../.obsidian'), { recursive: true })
  expect(await heard('pane-c')).toBe(false)
})

test.each([
  ['Playwright starts the project’s server hears', 'playwright.config.ts', '  webServer: { port: 3000 },', true],
  ['Playwright only goes to staging does not hear', 'playwright.config.ts', '  // webServer: {', false],
  ['tests go to Storybook hears', 'package.json', '"scripts": { "test:ui": "test-storybook" }', true],
])('an agent whose %s that it would test the user’s code', async (_, file, line, isTold) => {
  const { main, app } = await openProject({ [`e2e/${file}`]: `{\n${line}\n}` })
  main.git('config', 'grep.lineNumber', 'true')
  const { extras } = await app.launch('pane-a')
  expect(readFileSync(extras.promptFiles?.plain ?? '', 'utf8').includes('молча проверяют сервер')).toBe(isTold)
})

test('an agent hears how to get answers from an API that lets in only the port of the user’s Vite', async () => {
  const { app } = await openProject({ 'web/vite.config.ts': '' })
  const { extras } = await app.launch('pane-a')
  expect(readFileSync(extras.promptFiles?.plain ?? '', 'utf8')).toContain('где proxy ставит прежний Origin')
})

test('an agent hears that an Arduino sketch is not built in its copy, whose folder has another name', async () => {
  const { app } = await openProject({ 'app.ino': '' })
  const { extras } = await app.launch('pane-a')
  expect(readFileSync(extras.promptFiles?.plain ?? '', 'utf8')).toContain('во временную папку app и собирай там')
})

test('Codex keeps the user’s own instructions, and OpenCode is told how to release when it goes on in a copy', async () => {
  const { main, app } = await openProject()
  folderAt(main.home).write({ '.codex/config.toml': 'developer_instructions = "Отвечай кратко."\n' })
  const opencode = { agent: 'custom', customCommand: 'opencode', engineId: 'opencode' } as const
  expect((await app.launch('pane-a', opencode)).extras.promptFiles).toBeUndefined()
  const { root, extras } = await app.launch('pane-a', { agent: 'codex' })
  const instructions = extras.configOverrides.join()
  expect(instructions).toContain('developer_instructions="Отвечай кратко.\\n\\nПАРАЛЛЕЛЬНАЯ РАБОТА')
  const goesOn = await app.launch('pane-a', { ...opencode, cwd: root })
  const told = `в своей копии проекта ${root};`
  const heard = readFileSync(goesOn.extras.promptFiles?.plain ?? '', 'utf8')
  expect(heard).toContain(told)
  for (const text of [instructions, heard]) expect(text).toContain('или откатили эту, копия следует за ней')
  // Others can't be told at their start.
  const untold = async (agent: string, customCommand: string) => {
    app.save([{ id: 'pane-a', title: '', agent, customCommand }])
    return app.requests['parallel:instructions']('pane-a')
  }
  expect([await untold('custom', 'gemini'), await untold('codex', '')]).toEqual([expect.stringContaining(told), ''])
})

test('a release of Codex knows its pane also where the user keeps the environment from the agent’s commands', async () => {
  const { main, app } = await openProject()
  const settings = async (policy: string) => {
    folderAt(main.home).write({ '.codex/config.toml': `[shell_environment_policy]\n${policy}\n` })
    const { configOverrides } = (await app.launch('pane-a', { agent: 'codex' })).extras
    return configOverrides.filter((setting) => setting.startsWith('shell_environment_policy'))
  }
  const known = [
    'shell_environment_policy.set.YELTO_PANE_ID="pane-a"',
    expect.stringMatching(/^shell_environment_policy\.set\.YELTO_CONTROL_FILE=".*control\.json"$/),
  ]
  expect(await settings('inherit = "core"')).toEqual(known)
  const names = 'shell_environment_policy.include_only=["PATH","YELTO_PANE_ID","YELTO_CONTROL_FILE"]'
  expect(await settings('include_only = ["PATH"]')).toEqual([...known, names])
})

test('an agent in a copy hears which servers of tools still work on the user’s own files and data', async () => {
  const { main, app } = await openProject()
  const [db, serena] = [main.path('app.db'), `--project=${main.root}`]
  const off = `[mcp_servers.off]\nenabled = false\nargs = ["${db}"]\n`
  const beside = `[mcp_servers.beside]\nargs = ["${main.root}-old/app.db"]\n`
  const web = `[mcp_servers.web]\ncwd = "${main.path('web')}"\n`
  const editor = '[mcp_servers.idea]\nurl = "http://localhost:64342/stream"\n'
  const claude = {
    mcpServers: { docs: { args: ['docs'] }, idea: { command: 'java', env: { IJ_MCP_SERVER_PORT: '64342' } } },
    projects: { [main.root]: { mcpServers: { serena: { args: [serena] } } } },
  }
  folderAt(main.home).write({
    '.codex/config.toml': `[mcp_servers.db]\nargs = ["--db-path", "${db}"]\n${off}${beside}${web}${editor}`,
    '.claude.json': JSON.stringify(claude),
  })
  const codex = await app.launch('pane-a', { agent: 'codex' })
  expect(codex.extras.configOverrides.join()).toContain('MCP-серверам db, web, idea указана основная папка')
  const { promptFiles } = (await app.launch('pane-b')).extras
  expect(readFileSync(promptFiles?.plain ?? '', 'utf8')).toContain('MCP-серверам idea, serena указана основная папка')
})

test('git shows none of the user’s uncommitted edits in a copy, and its agent hears where to look for them', async () => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'правка', 'new.txt': 'новый' })
  const copy = await app.launch('pane-a', { agent: 'codex' })
  expect([copy.read('a.txt'), copy.read('new.txt'), copy.git('status', '--porcelain')]).toEqual(['правка', 'новый', ''])
  expect(copy.extras.configOverrides.join()).toMatch(/git diff HEAD\) или закоммитить — делай это в основной папке/)
})

test('the project’s hooks check the agent’s own commits also where its settings name .git/hooks', async () => {
  const { main, app } = await openProject()
  main.git('config', 'core.hooksPath', '.git/hooks')
  main.hook('pre-commit', 'echo "не проверено" >&2; exit 1 # --config=.pre-commit-config.yaml')
  // As Nix does it.
  main.write({ '.git/info/exclude': '.pre-commit-config.yaml\n', '../store/config.json': '{}' })
  symlinkSync(main.path('../store/config.json'), main.path('.pre-commit-config.yaml'))
  const { root, extras } = await app.launch('pane-a')
  const commit = ['-c', 'user.name=x', '-c', 'user.email=x@example.invalid', 'commit', '--allow-empty', '-m', 'x']
  const { stderr } = spawnSync('git', commit, { cwd: root, env: { ...process.env, ...extras.env }, encoding: 'utf8' })
  expect(stderr).toBe('не проверено\n')
  expect((await app.launch('pane-b', { agent: 'shell', cwd: root })).extras.env).toEqual({})
})

test('a project that other users of the computer can’t open has copies that they can’t open either', async () => {
  const { main, app } = await openProject()
  chmodSync(main.root, 0o700)
  const { root } = await app.launch('pane-a')
  expect(statSync(dirname(root)).mode & 0o077).toBe(0)
})

test('the same pane of a copied profile gets a copy of its own', async () => {
  onTestFinished(() => void vi.unstubAllEnvs())
  const ofProfile = (profile: string) => {
    vi.resetModules() // a process keeps its first profile
    vi.stubEnv('YELTO_PROFILE', profile)
    return import('./pane-copy.ts')
  }
  const first = (await ofProfile('default')).copyLocation('/app', 'pane-a')
  const { copyLocation, inOwnCopy } = await ofProfile('work')
  const second = copyLocation('/app', 'pane-a')
  expect(second.branch).not.toBe(first.branch)
  // The copied pane's saved folder is the other one's copy.
  expect([first, second].map(({ copy }) => inOwnCopy(copy, 'pane-a'))).toEqual([false, true])
})

test('a session of a closed pane, whose copy is gone, goes on in the project', async () => {
  const { main, app } = await openProject()
  const session = { cwd: `${main.root}-worktrees/p-0123456789ab`, freshSession: false, agentSessionId: 's' }
  const { root, extras } = await app.launch('pane-a', session)
  expect(root).toBe(`${main.root}-worktrees/p-9f285aecdca3`)
  expect(readFileSync(extras.resumeNoteFile ?? '', 'utf8')).toContain(`в своей копии проекта ${root};`)
  const codex = await app.launch('pane-b', { ...session, agent: 'codex' })
  expect(codex.root).toBe(main.root)
  expect(readFileSync(codex.extras.resumeNoteFile ?? '', 'utf8')).toContain('ВЫПУСК (YeltoCode)')
})

test.each(['claude', 'codex'])(
  '%s hears of its new folder also after further starts without a prompt',
  async (agent) => {
    const { main, app } = await openProject()
    const launch = (cwd: string) => app.launch('pane-a', { agent, freshSession: false, agentSessionId: 's', cwd })
    const { root: cwd, extras: first } = await launch(`${main.root}-worktrees/p-0123456789ab`)
    const note = first.resumeNoteFile ?? expect.fail('no note')
    const noteNow = async () => (await launch(cwd)).extras.resumeNoteFile
    expect(await noteNow()).toBe(note)
    const text = readFileSync(note, 'utf8')
    writeFileSync(note, text.replace(cwd, '/elsewhere'))
    expect(await noteNow()).toBeUndefined()
    writeFileSync(note, text)
    expect(await noteNow()).toBe(note)
    rmSync(note) // as the hook does that has told it
    expect(await noteNow()).toBeUndefined()

    // A new conversation is moved into its copy as well, but was never told of another folder.
    const { root, extras } = await app.launch('pane-b', { agent, freshSession: false })
    expect([root === main.root, extras.resumeNoteFile]).toEqual([false, undefined])
  },
)

test('Claude Code that the user starts anew in a pane hears of the copy, unless he has left that', async () => {
  const { main, app } = await openProject()
  const noteOf = async (paneId: string, folder = '') => {
    const { root, extras } = await app.launch(paneId)
    app.startAnew(paneId, folder || root)
    return join(dirname(extras.promptFiles?.plain ?? ''), `${paneId}.anew.txt`)
  }
  const [none, note] = [await noteOf('pane-b', main.root), await noteOf('pane-a')]
  await vi.waitFor(() => expect(readFileSync(note, 'utf8')).toContain('ПАРАЛЛЕЛЬНАЯ РАБОТА'), 10_000)
  expect(existsSync(none)).toBe(false)
  // Ours hears it at its start.
  await app.launch('pane-a')
  expect(existsSync(note)).toBe(false)
})

test('an agent whose user has chosen the conversation of a closed pane in Claude Code hears where its work is', async () => {
  const { app } = await openProject()
  const [former, copy] = [await app.launch('pane-a'), await app.launch('pane-b')]
  former.write({ 'b.txt': 'работа' })
  folderAt(claudeProjectDir(former.root)).write({ 'earlier.jsonl': '' })
  await app.closeAll(['pane-b'])
  const note = join(dirname(copy.extras.promptFiles?.plain ?? ''), 'pane-b.anew.txt')
  app.resume('pane-b', 'earlier')
  await vi.waitFor(() => expect(readFileSync(note, 'utf8')).toContain(`в его прежней копии ${former.root},`), 10_000)
})

test('a conversation of a project that was opened by a link goes on in a copy, in that workspace', async () => {
  const { main } = await openProject()
  const link = `${main.root}-link`
  symlinkSync(main.root, link)
  const app = await startCopies(link)
  // Claude Code names the folder behind the link.
  for (const [paneId, cwd] of [
    ['pane-a', main.root],
    ['pane-b', `${main.root}-worktrees/p-0123456789ab`],
  ] as const) {
    const { root } = await app.launch(paneId, { cwd, freshSession: false, agentSessionId: 's' })
    expect(dirname(root)).toBe(`${main.root}-worktrees`)
  }
  expect(await app.requests['parallel:placeToGoOn'](main.root)).toEqual({ folder: link, project: link })
})

test('work that was begun in a folder goes on in the project when its worktree is gone', async () => {
  const { main, app } = await openProject({ 'web/a.txt': '' })
  main.git('worktree', 'add', `${main.root}-worktrees/there`)
  const placeOf = async (end: string) => {
    const { folder, project } = await app.requests['parallel:placeToGoOn'](main.root + end)
    return [folder, project].map((place) => place.replace(main.root, '…'))
  }
  expect(await Promise.all(['', '/web', '-worktrees/there', '-worktrees/p-0123456789ab'].map(placeOf))).toEqual([
    ['…', '…'],
    ['…/web', '…/web'],
    ['…-worktrees/there', '…'],
    ['…-worktrees/p-0123456789ab', '…'],
  ])
  const gone = ['-worktrees/gone', '-worktrees/gone/web', '-worktrees/gone/new', '-moved']
  expect(await Promise.all(gone.map(placeOf))).toEqual([
    ['…', '…'],
    ['…/web', '…/web'],
    ['', ''],
    ['', ''],
  ])
  // A copy whose project was moved belongs to no workspace by its name.
  renameSync(main.root, `${main.root}-moved`)
  expect(await placeOf('-worktrees/there')).toEqual(['…-worktrees/there', ''])
})

test('the copy of a closed pane goes by itself twenty seconds after the state was saved', async () => {
  const { app } = await openProject()
  const [closed, open] = [await app.launch('pane-a'), await app.launch('pane-b')]
  for (const paneId of ['pane-a', 'pane-b']) app.exit(paneId)
  vi.useFakeTimers()
  app.save(['pane-b'])
  vi.advanceTimersByTime(20_000)
  vi.useRealTimers()
  await vi.waitUntil(async () => !(await app.view('pane-a')), { timeout: 60_000 })
  await app.closeAll(['pane-b']) // waits for the clean-up that is under way
  expect([closed.has('.'), open.has('a.txt')]).toEqual([false, true])
})

test('other panes stay where they are, and nothing is committed for them', async () => {
  const { main, app } = await openProject({ 'web/a.txt': '' })
  main.write({ 'a.txt': 'правка' })
  main.git('worktree', 'add', '../linked')
  const unmoved = async (options: object, cwd = main.root) => {
    const { root, extras } = await app.launch('pane-a', { cwd, ...options })
    expect(root).toBe(cwd)
    return extras.configOverrides.at(-1) ?? extras.promptFiles
  }
  expect(await unmoved({ agent: 'shell' })).toBeUndefined()
  expect(await unmoved({}, main.path('web'))).toBeUndefined()
  expect(await unmoved({ agent: 'codex', freshSession: false, agentSessionId: 's' })).toMatch('="ВЫПУСК (YeltoCode).')
  for (const workspace of [
    { parallel: false },
    { root: main.home },
    { root: main.path('deps') },
    { root: main.path('../linked') },
  ]) {
    app.save(['pane-a'], workspace)
    expect(await unmoved({}, workspace.root)).toBeUndefined()
  }
  expect([app.notes, main.git('status', '--porcelain')]).toEqual([[], ' M a.txt'])
})

test.each<[string, (main: TestFolder) => unknown]>([
  ['в репозитории ещё нет ни одного коммита', (main) => main.git('checkout', '--orphan', 'new')],
  ['в основной папке не выбрана ветка: detached HEAD', (main) => main.git('checkout', '--detach')],
  [
    'В основной папке проекта не закончено слияние',
    (main) => {
      main.write({ 'a.txt': 'отложено' })
      main.git('stash')
      main.commit({ 'a.txt': 'иначе' })
      expect(() => main.git('stash', 'pop')).toThrow()
    },
  ],
  [
    'В основной папке 3001 новый файл вне git',
    (main) => main.write(Object.fromEntries(Array.from({ length: 3001 }, (_, at) => [`many/${at}`, '']))),
  ],
])('no copy is made, and the pane says so: %s', async (reason, prepare) => {
  const { main, app } = await openProject()
  prepare(main)
  const state = () => [main.git('status', '--porcelain'), main.git('for-each-ref')]
  const before = state()
  expect((await app.launch('pane-a')).root).toBe(main.root)
  expect(app.notes.at(-1)).toContain(`Своя копия проекта не получилась (${reason}`)
  expect(state()).toEqual(before)
})

test('work on a project that was cloned on Windows changes no line ends once the user has done as its first pane says', async () => {
  const { main, app } = await openProject()
  const cloned = 'one\r\ntwo\r\nthree\r\n'
  rmSync(main.path('a.txt'))
  rmSync(main.path('.gitignore'))
  main.git('-c', 'core.autocrlf=true', 'checkout', '--', '.')
  // On another system git reads the files anew.
  for (const file of ['a.txt', '.gitignore']) utimesSync(main.path(file), 1, 1)
  main.git('config', 'core.filemode', 'false')
  expect(main.git('status', '--porcelain')).toBe(' M .gitignore\n M a.txt')
  expect((await app.launch('pane-a')).root).toBe(main.root)
  const [, command = ''] = /Выполните в папке проекта git (.+) и повторите/.exec(app.notes.join()) ?? []
  main.git(...command.split(' '))
  const copy = await app.launch('pane-b')
  expect(copy.read('a.txt')).toBe(cloned)
  copy.write({ 'a.txt': cloned.replace('two', 'два') })
  expect(await app.ask('pane-b', 'start')).toMatchObject({ code: 0 })
  expect(main.git('diff', '--numstat', 'HEAD~', 'HEAD')).toBe('1\t1\ta.txt')
  expect([main.read('a.txt'), main.git('status', '--porcelain')]).toEqual(['one\r\nдва\r\nthree\r\n', ''])
})

test('a file that the user has given Windows’ line ends himself is in each copy, also on a disk without modes', async () => {
  const { main, app } = await openProject({ 'b.txt': 'b\n', 'run.bat': 'dir\n' })
  main.git('config', 'core.filemode', 'false')
  main.write({ 'run.bat': 'dir\r\n' })
  expect((await app.launch('pane-a')).read('run.bat')).toBe('dir\r\n')
})

test('a pane in a folder of another user tells why it has no copy', async () => {
  const { main, app } = await openProject()
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1')
  expect((await app.launch('pane-a')).root).toBe(main.root)
  expect(app.notes.join()).toContain(`git config --global --add safe.directory ${main.root})`)
})

test('a project with a submodule that has loose edits gets a copy and its release, and the edits stay', async () => {
  const { main, app } = await openProject()
  initRepo(main.path('../lib'), { 'lib.txt': '' })
  main.git('-c', 'protocol.file.allow=always', 'submodule', 'add', main.path('../lib'))
  main.commit({})
  main.write({ 'lib/lib.txt': 'правка' })
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': '' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  await app.closeAll()
  expect([copy.has('.'), main.committed(), main.read('lib/lib.txt')]).toEqual([
    false,
    ['.gitignore', '.gitmodules', 'a.txt', 'b.txt', 'lib'],
    'правка',
  ])
})

test('a project in which the repository of a submodule is gone still gets a copy', async () => {
  const { main, app } = await openProject()
  const lib = initRepo(main.path('../lib'), { 'lib.txt': '' })
  main.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', lib.root)
  main.commit({})
  rmSync(main.path('.git/modules/lib'), { recursive: true })
  expect((await app.launch('pane-a')).root).not.toBe(main.root)
})

test('Claude Code trusts a copy as it or the user trusts the project, and its file keeps its mode and stays a link', async () => {
  const { main, app } = await openProject()
  const home = folderAt(main.home)
  const config = (trusted: boolean) => ({
    key: 'k',
    projects: { [main.root]: { hasTrustDialogAccepted: trusted, allowedTools: ['Bash'], history: [1] } },
  })
  const stored = () => JSON.parse(home.read('real.json'))
  home.write({ 'real.json': JSON.stringify(config(false)) })
  chmodSync(home.path('real.json'), 0o600)
  symlinkSync('real.json', home.path('.claude.json'))
  home.write({ '.data/trusted-folders.json': '{}' })
  const { root } = await app.launch('pane-b')
  expect(stored()).toEqual(config(false))
  await trustFolder(main.root)
  await app.launch('pane-b')
  expect(stored()).toEqual({
    key: 'k',
    projects: { ...config(false).projects, [root]: { hasTrustDialogAccepted: true } },
  })

  // The last one lay in our own data, as where the user may not write beside the project.
  const gone = {
    [`${main.root}-worktrees/t-0123456789ab-worktrees/t-ba9876543210`]: {},
    [globalPath('worktrees', `${main.root}-worktrees`, 'p-0123456789ab')]: {},
  }
  home.write({ 'real.json': JSON.stringify({ key: 'k', projects: { ...config(true).projects, ...gone } }) })
  const copy = await app.launch('pane-a')
  expect(stored().projects[copy.root]).toEqual({ hasTrustDialogAccepted: true, allowedTools: ['Bash'] })
  await app.closeAll()
  expect(stored()).toEqual(config(true))
  expect(lstatSync(home.path('.claude.json')).isSymbolicLink()).toBe(true)
  expect(statSync(home.path('real.json')).mode & 0o777).toBe(0o600)
})

test('a change for a project reaches its copies, but not what an agent changed, and no release commits it', async () => {
  const { main, app } = await openProject({ 'web/a.txt': '' })
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  expect(first.extras.mainFolder).toBe(main.root)
  second.write({ '.mcp.json': 'своё' })
  const change = (files: Record<string, string>) =>
    app.changeProject(main.root, ['.mcp.json', '.claude/skills/demo'], async () => main.write(files))

  await change({ '.mcp.json': '1', '.claude/skills/demo/SKILL.md': 'Раз', '.claude/skills/demo/more/a.txt': '' })
  expect([
    first.read('.mcp.json'),
    first.read('.claude/skills/demo/SKILL.md'),
    first.has('.claude/skills/demo/more/a.txt'),
  ]).toEqual(['1', 'Раз', true])
  expect([second.read('.mcp.json'), second.has('.claude/skills/demo/SKILL.md')]).toEqual(['своё', true])
  // In the project the user sees what is new, and may commit it.
  expect(main.git('status', '--porcelain')).toBe('?? .claude/')

  const failing = app.changeProject(main.root, ['.mcp.json'], async () => {
    main.write({ '.mcp.json': 'наполовину' })
    throw new Error('отказ')
  })
  await expect(failing).rejects.toThrow('отказ')
  expect(first.read('.mcp.json')).toBe('наполовину')
  const moved = app.changeProject(main.path('moved'), ['.mcp.json'], async () => main.write({ 'moved/.mcp.json': '' }))
  await expect(moved).rejects.toThrow('больше нет на месте')

  await app.changeProject(main.root, ['.mcp.json', '.claude/skills/demo'], async () => {
    main.write({ '.mcp.json': '2' })
    first.write({ '.mcp.json': 'тем временем' })
    removeFolder(main.path('.claude/skills/demo'))
  })
  expect([first, second].map((copy) => copy.has('.claude/skills/demo'))).toEqual([false, false])
  expect(first.read('.mcp.json')).toBe('тем временем')
})

test('a skill that the user commits stands in the way of no agent', async () => {
  const { main, app } = await openProject({ 'a.txt': 'раз' })
  const skill = '.claude/skills/demo/SKILL.md'
  const [busy, idle] = [await app.launch('pane-a'), await app.launch('pane-b')]
  busy.write({ 'b.txt': 'работа' })
  await app.changeProject(main.root, ['.claude/skills/demo'], async () => main.write({ [skill]: 'Раз' }))
  main.git('add', '-A')
  main.git('commit', '-q', '-m', 'навык')
  for (const paneId of ['pane-a', 'pane-b']) {
    expect((await app.ask(paneId, 'start')).code).toBe(0)
    await app.ask(paneId, 'done')
  }
  expect([busy.read(skill), idle.has(skill), main.read('b.txt')]).toEqual(['Раз', true, 'работа'])
})

test('what the user changes for his agents in his editor reaches the copies that have work, but for what their agents have changed', async () => {
  const [settings, old, added] = [
    '.claude/settings.json',
    '.claude/commands/old.md',
    '.claude/commands/new.md',
  ] as const
  const { main, app } = await openProject({ 'CLAUDE.md': 'Раз', [settings]: '{}', [old]: '' })
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  first.commit({ 'b.txt': 'работа' })
  second.write({ 'CLAUDE.md': 'Своё' })
  const textsIn = (copy: typeof first) =>
    ['CLAUDE.md', settings, added, old].map((path) => copy.has(path) && copy.read(path))
  const answer = async (paneId: string) => {
    app.beginTurn(paneId)
    await app.ask(paneId, 'abort') // comes after it
  }
  main.write({ 'CLAUDE.md': 'Два', [settings]: '{"permissions":{"deny":["Bash"]}}', [added]: 'Новая' })
  rmSync(main.path(old))
  await answer('pane-a')
  expect(textsIn(first)).toEqual(['Два', '{"permissions":{"deny":["Bash"]}}', 'Новая', false])
  main.write({ [settings]: '{"permissions":{"deny":["Edit"]}}' })
  app.useTool('pane-a')
  await app.ask('pane-a', 'abort') // comes after it
  expect(first.read(settings)).toContain('Edit')
  main.commit({ [settings]: '{"permissions":{}}' })
  main.write({ 'CLAUDE.md': 'Три' })
  await answer('pane-a')
  expect(textsIn(first)).toEqual(['Три', '{"permissions":{}}', 'Новая', false])
  // As agents do with changes that they haven't made.
  first.git('checkout', 'CLAUDE.md')
  await answer('pane-a')
  expect(first.read('CLAUDE.md')).toBe('Три')
  await app.launch('pane-b')
  expect(textsIn(second)).toEqual(['Своё', '{"permissions":{}}', 'Новая', false])

  const before = main.head()
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.git('status', '--porcelain'), main.read('CLAUDE.md')]).toEqual([' M CLAUDE.md', 'Три'])
  expect(main.git('diff', '--name-only', before, 'HEAD')).toBe('b.txt')
})

test('what the user tells the agents of one package of his project reaches the copies that have work', async () => {
  const [rules, added, other] = ['packages/api/CLAUDE.md', 'packages/web/AGENTS.md', 'packages/api/notes.md'] as const
  const { main, app } = await openProject({ [rules]: 'Раз', [other]: 'Раз', 'packages/web/a.txt': '' })
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': 'работа' })
  main.write({ [rules]: 'Схему базы не меняй', [added]: 'Новое', [other]: 'Два' })
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort') // comes after it
  expect([copy.read(rules), copy.read(added), copy.read(other)]).toEqual(['Схему базы не меняй', 'Новое', 'Раз'])
})

test('what was written for the agent into a copy without work makes none of it when the user changes it again', async () => {
  const [rules, command] = ['CLAUDE.md', '.claude/commands/new.md'] as const
  const { main, app } = await openProject({ [rules]: 'Раз' })
  const panes = ['pane-a', 'pane-b']
  const copies = await Promise.all(panes.map((paneId) => app.launch(paneId)))
  const texts = () => copies.map((copy) => [copy.read(rules), copy.read(command)])
  main.write({ [rules]: 'Два', [command]: 'Раз' })
  for (const paneId of panes) await app.launch(paneId)
  expect(texts()).toEqual(panes.map(() => ['Два', 'Раз']))
  main.write({ [rules]: 'Три', [command]: 'Два' })
  expect(await app.unreleased(...panes)).toEqual([])
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort') // comes after it
  expect(texts()[0]).toEqual(['Три', 'Два'])
  await app.closeAll()
  expect(copies.map((copy) => copy.has('.'))).toEqual([false, false])
})

test.each([
  ['', {}],
  [' beside a new commit', { 'b.txt': '' }],
])('what the user takes back of his rules and commands%s also goes from the copies', async (_, since) => {
  const [rules, command] = ['CLAUDE.md', '.claude/commands/new.md'] as const
  const { main, app } = await openProject({ [rules]: 'Раз' })
  await app.launch('pane-a')
  main.write({ [rules]: 'Два', [command]: 'Раз' })
  const copy = await app.launch('pane-a')
  expect([copy.read(rules), copy.has(command)]).toEqual(['Два', true])
  main.git('checkout', rules)
  rmSync(main.path(command))
  if (Object.keys(since).length > 0) main.commit(since)
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort') // comes after it
  expect([copy.read(rules), copy.has(command)]).toEqual(['Раз', false])
  expect(await app.unreleased('pane-a')).toEqual([])
})

test('an agent starts while something is installed into its project', async () => {
  const { main, app } = await openProject({ '.claude/settings.json': '{}' })
  await app.launch('pane-a')
  let end = () => {}
  const change = vi.fn(() => new Promise<void>((done) => (end = done)))
  const install = app.changeProject(main.root, ['.claude/settings.json'], change)
  await vi.waitFor(() => expect(change).toHaveBeenCalled())
  main.write({ 'CLAUDE.md': 'Раз' })
  expect((await app.launch('pane-a')).read('CLAUDE.md')).toBe('Раз')
  end()
  await install
})

test('a skill that is installed and changed beside the agents’ work stays loose after a release, until an agent works on it', async () => {
  const { main, app } = await openProject({ '.claude/settings.json': '{}' })
  const skill = '.claude/skills/demo/SKILL.md'
  // Hidden by an older version.
  const heading = '# YeltoCode: локальные файлы проекта (секреты, крупные файлы) — не версионируются'
  main.write({ '.git/info/exclude': `${heading}\n/.claude/skills/demo\n`, [skill]: 'Раз' })
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  const loose = () => main.git('status', '--porcelain', '-uall')
  expect([first.read(skill), second.read(skill), loose()]).toEqual(['Раз', 'Раз', `?? ${skill}`])

  const change = (text: string) =>
    app.changeProject(main.root, ['.claude/skills/demo', '.claude/skills/new', '.claude/settings.json'], async () =>
      main.write({ [skill]: text, '.claude/skills/new/SKILL.md': text, '.claude/settings.json': `"${text}"` }),
    )
  await change('Два')
  first.commit({ 'b.txt': 'работа' })
  await change('Три')
  first.git('add', '-A')
  first.git('commit', '-q', '-m', 'всё')
  second.write({ 'c.txt': 'работа', '.claude/skills/new/SKILL.md': 'Четыре' })
  const left = ` M .claude/settings.json\n?? ${skill}`
  for (const [paneId, status] of [
    ['pane-a', `${left}\n?? .claude/skills/new/SKILL.md`],
    ['pane-b', left],
  ] as const) {
    expect((await app.ask(paneId, 'start')).code).toBe(0)
    await app.ask(paneId, 'done')
    expect(loose()).toBe(status)
  }
  expect([main.read(skill), first.read(skill), second.read(skill)]).toEqual(['Три', 'Три', 'Три'])
  expect(main.git('show', 'HEAD:.claude/skills/new/SKILL.md')).toBe('Четыре')
  expect(main.committed()).toEqual(expect.arrayContaining(['b.txt', 'c.txt']))
})

test('an answer about a new server reaches a copy that has permissions of its own, and both reach the copy of a task', async () => {
  const { main, app } = await openProject({ 'web/a.txt': '' })
  const copy = await app.launch('pane-a')
  const answers = '.claude/settings.local.json'
  copy.write({ [answers]: '{"permissions":{"allow":["Bash(ls)"]}}' })
  await app.changeProject(main.root, ['.mcp.json', answers], async () =>
    main.write({ '.mcp.json': '{}', [answers]: '{"enabledMcpjsonServers":["demo"]}' }),
  )
  expect(JSON.parse(copy.read(answers))).toEqual({
    permissions: { allow: ['Bash(ls)'] },
    enabledMcpjsonServers: ['demo'],
  })

  main.write({ 'web/.mcp.json': '{}', 'web/.claude/skills/demo/SKILL.md': 'Раз' })
  main.write({ [`web/${answers}`]: '{"enabledMcpjsonServers":["demo"],"permissions":{"allow":["Bash"]}}' })
  main.git('worktree', 'add', '-q', '../task')
  await bringInstalled(main.path('web'), main.path('../task/web'))
  expect(['.mcp.json', '.claude/skills/demo/SKILL.md'].map((path) => main.read(`../task/web/${path}`))).toEqual([
    '{}',
    'Раз',
  ])
  expect(JSON.parse(main.read(`../task/web/${answers}`))).toEqual({ enabledMcpjsonServers: ['demo'] })

  // What has changed since comes too, but for what the task's agent has changed.
  const skill = 'web/.claude/skills/demo/SKILL.md'
  main.write({ 'web/.mcp.json': '{"mcpServers":{}}', [skill]: 'Два', [`../task/${skill}`]: 'Своё' })
  main.write({ [`web/${answers}`]: '{"enabledMcpjsonServers":["demo","new"]}' })
  await bringInstalled(main.path('web'), main.path('../task/web'))
  expect(['web/.mcp.json', skill].map((path) => main.read(`../task/${path}`))).toEqual(['{"mcpServers":{}}', 'Своё'])
  expect(JSON.parse(main.read(`../task/web/${answers}`))).toEqual({ enabledMcpjsonServers: ['demo', 'new'] })

  // Also an answer that he has taken back, beside what he has allowed the task's agent.
  const permissions = { allow: ['Bash(ls)'] }
  main.write({ [`../task/web/${answers}`]: JSON.stringify({ permissions, enabledMcpjsonServers: ['demo', 'new'] }) })
  main.write({ [`web/${answers}`]: '{"disabledMcpjsonServers":["demo"]}' })
  await bringInstalled(main.path('web'), main.path('../task/web'))
  expect(JSON.parse(main.read(`../task/web/${answers}`))).toEqual({ permissions, disabledMcpjsonServers: ['demo'] })
  expect(main.git('-C', '../task', 'status', '--porcelain')).toBe('')
})

test('a file of servers that a task’s agent writes is part of its work', async () => {
  const main = testRepo({ 'a.txt': '' })
  main.git('worktree', 'add', '-q', '../task')
  const task = folderAt(main.path('../task'))
  main.write({ '.claude/skills/demo/SKILL.md': 'Раз' })
  await bringInstalled(main.root, task.root)
  task.write({ 'plugin/.mcp.json': '{}' })
  expect(task.git('status', '--porcelain', '-uall')).toBe('?? plugin/.mcp.json')
})

test('what the user tells agents outside git reaches his own worktrees, and no task without his consent', async () => {
  const { main, app } = await openProject({ '.gitignore': 'CLAUDE.*\n' })
  const [feat, task] = [folderAt(`${main.root}-worktrees/feat`), folderAt(`${main.root}-worktrees/task`)]
  for (const { root } of [feat, task]) main.git('worktree', 'add', '-q', root)
  main.write({ 'CLAUDE.local.md': 'Только pnpm', 'AGENTS.md': 'Черновик' })
  symlinkSync('AGENTS.md', main.path('CLAUDE.md'))
  const start = () => app.launch('pane-a', { cwd: feat.root })
  await start()
  expect(['CLAUDE.local.md', 'CLAUDE.md'].map((name) => feat.read(name))).toEqual(['Только pnpm', 'Черновик'])
  // Git would offer it as new.
  expect([feat.has('AGENTS.md'), feat.git('status', '--porcelain')]).toEqual([false, ''])
  await bringInstalled(main.root, task.root)
  expect(task.has('CLAUDE.local.md')).toBe(false)

  main.write({ 'CLAUDE.local.md': 'Только npm' })
  await start()
  expect([feat.read('CLAUDE.local.md'), await app.hiddenWork(feat.root)]).toEqual(['Только npm', []])
  feat.write({ 'CLAUDE.local.md': 'Только npm, а тесты через make' })
  expect(await app.hiddenWork(feat.root)).toEqual(['CLAUDE.local.md'])
})

test('whatever form a loose skill has, no copy of a task offers it to git as its agent’s work', async () => {
  const main = testRepo({
    'a.txt': '',
    'web/.claude/skills/.gitignore': 'drafts/\n',
    'old/.claude/settings.local.json': '{}',
  })
  main.git('worktree', 'add', '-q', '../task')
  const task = folderAt(main.path('../task'))
  main.write({
    '.agents/skills/own-rules/SKILL.md': 'Раз',
    '.agents/skills/own-rules/.gitignore': 'node_modules/\n',
    '.claude/skills/.DS_Store': '',
    '.claude/skills/.gitignore': 'drafts/\n',
    'web/.claude/skills/plain/SKILL.md': 'Два',
    'web/.claude/settings.local.json': '{"enabledMcpjsonServers":["demo"]}',
    'old/.agents/skills/demo/SKILL.md': 'Три',
    'old/.claude/settings.local.json': '{"enabledMcpjsonServers":["demo"]}',
  })
  symlinkSync('../../.agents/skills/own-rules', main.path('.claude/skills/[link]'))
  symlinkSync('../.agents/skills', main.path('old/.claude/skills'))
  initRepo(main.path('.claude/skills/cloned'), { 'SKILL.md': 'Четыре' })
  for (const folder of ['', 'web', 'old']) await bringInstalled(main.path(folder), task.path(folder))
  const skills = [
    '.claude/skills/[link]',
    '.claude/skills/cloned',
    'web/.claude/skills/plain',
    'old/.claude/skills/demo',
  ]
  expect(skills.map((skill) => task.read(`${skill}/SKILL.md`))).toEqual(['Раз', 'Четыре', 'Два', 'Три'])
  expect(task.read('.agents/skills/own-rules/.gitignore')).toBe('node_modules/\n')
  expect(task.git('status', '--porcelain', '-uall')).toBe('')

  task.write({ '.claude/skills/new/SKILL.md': '' })
  expect(task.git('status', '--porcelain', '-uall')).toBe('?? .claude/skills/new/SKILL.md')
})

test.each<[string, (main: TestFolder) => unknown]>([
  ['a repository of their own', (main) => initRepo(main.path('.claude/skills'), { 'demo/SKILL.md': 'Раз' })],
  [
    'a link to what the user has for all his projects',
    (main) => {
      main.write({ '../../team/demo/SKILL.md': 'Раз' })
      mkdirSync(main.path('.claude'))
      symlinkSync('../../../team', main.path('.claude/skills'))
    },
  ],
  [
    'a link to folders that are committed',
    (main) => {
      main.commit({ 'skills/demo/SKILL.md': 'Раз' })
      mkdirSync(main.path('.claude'))
      symlinkSync('../skills', main.path('.claude/skills'))
    },
  ],
])('skills that are %s as a whole reach all copies, and are nobody’s work there', async (_, make) => {
  const { main, app } = await openProject({}, 'projects/app')
  make(main)
  const worktrees = ['task', 'feat'].map((name) => folderAt(`${main.root}-worktrees/${name}`))
  for (const { root } of worktrees) main.git('worktree', 'add', '-q', root)
  const [task, feat] = worktrees as [TestFolder, TestFolder]
  const skill = '.claude/skills/demo/SKILL.md'
  const start = async () => {
    await bringInstalled(main.root, task.root)
    await app.launch('pane-b', { cwd: feat.root })
  }
  await start()
  const copies = [task, feat, await app.launch('pane-a')]
  expect(copies.map((copy) => copy.read(skill))).toEqual(['Раз', 'Раз', 'Раз'])
  expect(copies.map((copy) => copy.git('status', '--porcelain', '-uall'))).toEqual(['', '', ''])

  main.write({ [skill]: 'Два' })
  await start()
  const isCommitted = main.has('skills')
  expect([task, feat].map((copy) => copy.read(skill))).toEqual(isCommitted ? ['Раз', 'Раз'] : ['Два', 'Два'])
  expect(await app.hiddenWork(feat.root)).toEqual([])
})

test('what an agent has made of skills and servers that git doesn’t show is known before its worktree goes', async () => {
  const { main, app } = await openProject({ '.gitignore': '.agents/\n', 'web/a.txt': '' })
  const [skill, used] = ['.claude/skills/demo/SKILL.md', '.claude/skills/used/SKILL.md']
  main.write({ [skill]: 'Раз', [used]: 'Раз', '.mcp.json': '{}' })
  const worktree = folderAt(`${main.root}-worktrees/feat`)
  main.git('worktree', 'add', '-q', worktree.root)
  const { root: copy } = await app.launch('pane-a')
  await app.launch('pane-b', { cwd: worktree.root })
  const hidden = () => Promise.all([worktree.root, copy].map(app.hiddenWork))
  expect(await hidden()).toEqual([[], []])

  main.write({ [used]: 'Два' })
  const work = { [skill]: 'Лучше', '.agents/skills/new/SKILL.md': 'Новый', '.mcp.json': '{"mcpServers":{}}' }
  worktree.write({ ...work, '.claude/skills/used/__pycache__/a.pyc': '' })
  folderAt(copy).write({ '.agents/skills/new/SKILL.md': 'Новый', '.agents/cache.bin': '\0' })
  expect(await hidden()).toEqual([
    ['.mcp.json', '.agents/skills/new', '.claude/skills/demo'],
    ['.agents/skills/new/SKILL.md'],
  ])
  main.write(work)
  expect(await hidden()).toEqual([[], []])
})

test('the packages of a loose skill are brought with it, and not read again at each start', async () => {
  const main = testRepo({ 'a.txt': '' })
  main.git('worktree', 'add', '-q', '../task')
  const task = folderAt(main.path('../task'))
  const [code, part] = ['.claude/skills/demo/run.js', '.claude/skills/demo/node_modules/part/index.js']
  main.write({ [code]: 'Раз', [part]: 'Раз' })
  expect(await bringInstalled(main.root, task.root)).toBe(true)
  expect([code, part].map(task.read)).toEqual(['Раз', 'Раз'])
  main.write({ [part]: 'Два' })
  expect(await bringInstalled(main.root, task.root)).toBe(false)
  main.write({ [code]: 'Два' })
  expect(await bringInstalled(main.root, task.root)).toBe(true)
  expect([code, part].map(task.read)).toEqual(['Два', 'Два'])

  // An agent that only uses the skill has not changed it.
  task.write({ '.claude/skills/demo/__pycache__/a.pyc': '', '.claude/skills/demo/.venv/pyvenv.cfg': '' })
  main.write({ '.claude/skills/demo/__pycache__/b.pyc': '' })
  expect(await bringInstalled(main.root, task.root)).toBe(false)
  main.write({ [code]: 'Три' })
  expect(await bringInstalled(main.root, task.root)).toBe(true)
  expect(task.read(code)).toBe('Три')
})

test('what is installed for a project reaches a worktree of the user’s, and never his branch', async () => {
  const { main, app } = await openProject({ 'web/a.txt': '' })
  main.git('worktree', 'add', '-q', `${main.root}-worktrees/feat`)
  const cwd = `${main.root}-worktrees/feat`
  const skill = '.claude/skills/demo/SKILL.md'
  const install = (text: string) =>
    app.changeProject(main.root, ['.mcp.json', '.claude/skills/demo'], async () => {
      main.write({ '.mcp.json': text, [skill]: text, '.claude/settings.local.json': '{"enabledMcpjsonServers":["a"]}' })
    })
  await install('1')
  const worktree = await app.launch('pane-a', { cwd })
  const state = () => [worktree.read('.mcp.json'), worktree.read(skill), worktree.git('status', '--porcelain', '-uall')]
  expect([worktree.root, worktree.extras.mainFolder, ...state()]).toEqual([cwd, main.root, '1', '1', ''])
  const codex = (await app.launch('pane-b', { cwd, agent: 'codex' })).extras.configOverrides.join()
  // The branch there is the user's own choice.
  expect([codex.includes('РАБОЧАЯ КОПИЯ'), codex.includes('копия переходит')]).toEqual([true, false])
  await install('2')
  expect(state()).toEqual(['2', '2', ''])
  await app.changeProject(main.root, ['.claude/skills/demo'], async () =>
    removeFolder(main.path('.claude/skills/demo')),
  )
  expect(worktree.has(skill)).toBe(false)

  // Where the branch has rules of its own everywhere, nothing can be hidden.
  const rules = ['.claude/.gitignore', '.claude/skills/.gitignore']
  worktree.write(Object.fromEntries(rules.map((path) => [path, ''])))
  worktree.git('add', '-f', ...rules)
  worktree.git('commit', '-qm', 'rules')
  await install('3')
  expect([worktree.has(skill), worktree.git('status', '--porcelain', '-uall')]).toEqual([false, ''])
  // Somebody else's repository is no worktree, whatever its name.
  const other = initRepo(`${main.root}-worktrees/other`, { 'b.txt': '' })
  const stranger = await app.launch('pane-b', { cwd: other.root })
  expect([stranger.extras.mainFolder, stranger.has('.mcp.json')]).toEqual([undefined, false])
})

test('an agent hears which Firebase project the user has chosen: in its copy the tools would take the default one', async () => {
  const { main, app } = await openProject()
  const activeProjects: Record<string, string> = {
    [main.root]: 'staging',
    [main.path('admin')]: 'shop-test',
    [main.path('site')]: 'shop-site',
    [`${main.root}-2`]: 'other',
  }
  main.write({ 'site/.firebaserc': JSON.stringify({ projects: { default: 'shop-site', staging: 'site-2' } }) })
  const note = () =>
    folderAt(main.home).write({ '.config/configstore/firebase-tools.json': JSON.stringify({ activeProjects }) })
  const cwd = `${main.root}-worktrees/feat`
  main.git('worktree', 'add', '-q', cwd)
  const heardIn = async (place: string) => {
    const { extras } = await app.launch(`pane-${place.length}`, { cwd: place })
    return /выполни у себя: (.*)\./.exec(readFileSync(extras.promptFiles?.plain ?? '', 'utf8'))?.[1]
  }
  note()
  const both = 'firebase use staging, firebase use shop-test (в папке admin)'
  expect([await heardIn(main.root), await heardIn(cwd)]).toEqual([both, both])
  // The user has chosen another one for this worktree.
  activeProjects[cwd] = 'dev'
  note()
  expect(await heardIn(cwd)).toBe('firebase use shop-test (в папке admin)')
})

test('an agent in a worktree of the user’s hears what it shares with all others, and has containers of its own', async () => {
  const { main } = await openProject({ 'compose.yml': '', 'apps/web/a.txt': '' })
  const app = await startCopies(main.path('apps/web'))
  main.git('worktree', 'add', '-q', `${main.root}-worktrees/feat`)
  const cwd = `${main.root}-worktrees/feat/apps/web`
  const [claude, codex] = [await app.launch('pane-a', { cwd }), await app.launch('pane-b', { cwd, agent: 'codex' })]
  const texts = [readFileSync(claude.extras.promptFiles?.plain ?? '', 'utf8'), codex.extras.configOverrides.join()]
  expect(texts).toEqual(texts.map(() => expect.stringContaining('git stash не используй')))
  const [first, second] = texts.map((text) => /docker compose up, run и down — только с -p ([^,]+)/.exec(text)?.[1])
  expect(first).toMatch(/^p-/)
  expect([second, 'feat']).not.toContain(first)
})

test('where git tracks the servers and settings, new servers and plugins reach a worktree beside them', async () => {
  const settings = (plugins: object) => JSON.stringify({ enabledPlugins: plugins })
  const servers = (...names: string[]) =>
    JSON.stringify({ mcpServers: Object.fromEntries(names.map((name) => [name, { command: name }])) })
  const files = { '.mcp.json': servers('a'), '.claude/settings.json': settings({ 'one@m': true, 'two@m': true }) }
  const { main, app } = await openProject(files)
  const worktree = folderAt(`${main.root}-worktrees/feat`)
  main.git('worktree', 'add', '-q', worktree.root)
  const local = '.claude/settings.local.json'
  main.write({
    '.mcp.json': servers('a', 'b', 'c', 'd'),
    '.claude/settings.json': settings({ 'one@m': true, 'two@m': false, 'three@m': true }),
    [local]: '{"enabledMcpjsonServers":["a","b","d"],"disabledMcpjsonServers":["d"]}',
  })
  const start = async () => (await app.launch('pane-a', { cwd: worktree.root })).extras.mcpServers
  expect(await start()).toEqual({ b: { command: 'b' } })
  const plugins = () => JSON.parse(worktree.read(local)).enabledPlugins
  expect([plugins(), worktree.git('status', '--porcelain')]).toEqual([{ 'two@m': false, 'three@m': true }, ''])

  // What the user answers there about servers is his word there, and plugins still come.
  worktree.write({ [local]: JSON.stringify({ ...JSON.parse(worktree.read(local)), enabledMcpjsonServers: [] }) })
  main.write({
    '.claude/settings.json': files['.claude/settings.json'],
    [local]: '{"enableAllProjectMcpServers":true}',
  })
  expect(Object.keys((await start()) ?? {})).toEqual(['b', 'c', 'd'])
  expect([plugins(), JSON.parse(worktree.read(local)).enabledMcpjsonServers]).toEqual([undefined, []])
})

test('on the user’s branch git overlooks nothing but loose skills of the project', async () => {
  const { main, app } = await openProject({ 'skills/.gitignore': 'tmp\n' })
  const worktree = folderAt(`${main.root}-worktrees/feat`)
  main.git('worktree', 'add', '-q', worktree.root)
  const skill = '.claude/skills/demo/SKILL.md'
  main.write({ [skill]: '1' })
  const rules = '.claude/skills/.gitignore'
  worktree.write({ [rules]: 'own\n' })
  const start = () => app.launch('pane-a', { cwd: worktree.root })
  const seen = () => worktree.git('status', '--porcelain', '-uall')
  await start()
  expect([worktree.read(skill), worktree.read(rules), seen()]).toEqual(['1', 'own\n', `?? ${rules}`])

  worktree.git('add', '-f', skill, rules)
  worktree.git('commit', '-qm', 'skill')
  await start()
  worktree.write({ '.claude/skills/demo/more.md': '' })
  expect(seen()).toBe('?? .claude/skills/demo/more.md')

  // Rules behind a link are the branch's, too.
  removeFolder(worktree.path('.claude'))
  worktree.write({ '.claude/a.txt': '' })
  symlinkSync('../skills', worktree.path('.claude/skills'))
  worktree.git('add', '-A')
  worktree.git('commit', '-qm', 'link')
  await start()
  expect([worktree.read('skills/.gitignore'), seen()]).toEqual(['tmp\n', ''])
})

test('two changes at once miss neither one another nor the copies', async () => {
  const { main, app } = await openProject({ 'a.txt': '' })
  const copy = await app.launch('pane-a')
  const add = (letter: string) => async () => {
    const before = main.has('.mcp.json') ? main.read('.mcp.json') : ''
    await setImmediate()
    main.write({ '.mcp.json': before + letter })
  }
  const paths = ['.mcp.json', '.claude/settings.local.json']
  await Promise.all([
    app.changeProject(main.root, paths, add('a')),
    app.changeProject(main.root, paths.toReversed(), add('b')),
    app.changeProject(main.root, ['.mcp.json'], add('c')),
  ])
  expect([main.read('.mcp.json').split('').sort().join(''), copy.read('.mcp.json')]).toEqual([
    'abc',
    main.read('.mcp.json'),
  ])
})

test('a copy that shares a folder with the project through a link loses nothing', async () => {
  const { main, app } = await openProject({ '.gitignore': '.claude/\n' })
  main.write({ '.claude/settings.json': '{}' })
  const copy = await app.launch('pane-a')
  await app.changeProject(main.root, ['.claude/skills/demo'], async () =>
    main.write({ '.claude/skills/demo/SKILL.md': 'Раз' }),
  )
  expect([main, copy].map((folder) => folder.read('.claude/skills/demo/SKILL.md'))).toEqual(['Раз', 'Раз'])
})
