import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAt, startWork, type TestFolder, testRepo } from '#main/base/git/testing'
import { openDatabase } from '#main/programs/sessions'
import { openProject, startCopies, trees } from '../testing.ts'
import { noteBrought } from './brought.ts'
import { copyDatabase, databasesInUse } from './databases.ts'
import { entriesOf } from './entries.ts'
import { ignoredWork } from './listing.ts'
import { taskPackages } from './task-packages.ts'

test('what Claude Code is to do every day it does only where the user has asked for it', async () => {
  const { main, app } = await openProject({ 'a.txt': '' })
  const [jobs, lock] = ['.claude/scheduled_tasks.json', '.claude/scheduled_tasks.lock'] as const
  // As Claude Code itself has it.
  main.write({ '.git/info/exclude': '**/.claude/scheduled_tasks.json\n**/.claude/scheduled_tasks.lock\n' })
  main.write({ [jobs]: '{"tasks":[{"id":"a"}]}' })
  const first = await app.launch('pane-a')
  expect(first.has(jobs)).toBe(false)
  rmSync(main.path(jobs))
  first.write({ [jobs]: '{"tasks":[{"id":"b"}]}', [lock]: '{"pid":1}', 'a.txt': 'работа' })
  const { text } = await app.ask('pane-a', 'start')
  expect([main.read('a.txt'), main.has(jobs), main.has(lock), text.includes('scheduled')]).toEqual([
    'работа',
    false,
    false,
    false,
  ])
})

test('packages and data are the copy’s own; a build folder, the virtual machine and the journal of jj are not', async () => {
  const { main, app } = await openProject({
    '.gitignore': 'node_modules/\ndata/\npublic/\ncmake-*/\n.vagrant/\n',
    'lib/a.js': '1',
  })
  main.write({
    'node_modules/dep/index.js': 'dep',
    'node_modules/.bin/dep': `#!/bin/sh\nexec ${main.root}/node_modules/dep ${main.root}-old ${main.root}.bak`,
    'node_modules/dep/engine.node': Buffer.alloc(17_000_000),
    'data/dev.sqlite': 'данные',
    'public/index.html': 'сайт',
    'cmake-debug/CMakeCache.txt': main.root,
    'box/.vagrant/machines/default/virtualbox/id': '1',
    // Not every project has a rule for it.
    'server/.kitchen/default-ubuntu.yml': 'server_id: 1',
    '.jj/.gitignore': '/*',
    '.jj/repo/store/type': 'git',
  })
  mkdirSync(main.path('../outside'))
  symlinkSync('../lib', main.path('node_modules/lib'))
  symlinkSync('../../outside', main.path('node_modules/linked'))
  symlinkSync('../../outside', main.path('data/outside'))

  const copy = await app.launch('pane-a')
  copy.write({ 'lib/a.js': '2', 'node_modules/dep/index.js': 'отладка', 'public/index.html': 'новый' })
  execFileSync('sh', ['-c', 'rm -rf data/*'], { cwd: copy.root })
  expect([copy.read('node_modules/lib/a.js'), copy.has('node_modules/linked/.')]).toEqual(['2', true])
  expect(copy.read('node_modules/.bin/dep')).toContain(
    `exec ${copy.root}/node_modules/dep ${main.root}-old ${main.root}.bak`,
  )
  expect(['cmake-debug', 'data/outside', 'box', 'server', '.jj'].filter(copy.has)).toEqual([])
  expect(['node_modules/dep/index.js', 'data/dev.sqlite', 'public/index.html'].map(main.read)).toEqual([
    'dep',
    'данные',
    'сайт',
  ])
  // Such programs take gigabytes, and nobody edits them.
  expect(statSync(copy.path('node_modules/dep/engine.node')).nlink).toBe(2)
})

test('packages that iCloud has doubled come into no copy, and hold up none that goes', async () => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules/\n' })
  main.write({
    'node_modules/dep/a.js': '',
    'node_modules 2/dep/a.js': '',
    'venv 2/pyvenv.cfg': '',
    'Build 2/a.md': '',
  })
  const copy = await app.launch('pane-a')
  expect(['node_modules', 'node_modules 2', 'venv 2', 'Build 2'].filter(copy.has)).toEqual([
    'node_modules',
    'venv 2',
    'Build 2',
  ])
  copy.write({ 'node_modules 2/dep/b.js': '' })
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
})

test.each(['compile_commands.json\n', ''])(
  'what checkers of C++ mend in a copy are its own sources, however many there are: .gitignore has %j',
  async (rules) => {
    const { main, app } = await openProject({ '.gitignore': rules, 'app.cpp': '' })
    const listFor = (folder: string) =>
      JSON.stringify(Array(3000).fill({ directory: folder, command: `c++ -I${folder}/lib`, file: `${folder}/app.cpp` }))
    main.write({ 'compile_commands.json': listFor(main.root) })
    const copy = await app.launch('pane-a')
    expect(copy.read('compile_commands.json') === listFor(copy.root)).toBe(true)
    copy.write({ 'app.cpp': 'новое' })
    const { text } = await app.ask('pane-a', 'start')
    expect([text.includes('compile_commands'), main.read('app.cpp')]).toEqual([false, 'новое'])
    expect(main.read('compile_commands.json') === listFor(main.root)).toBe(true)
  },
)

test.each(['CMakeUserPresets.json\n', ''])(
  'presets that Conan has made stay where it has, and those of the user reach his agents: .gitignore has %j',
  async (rules) => {
    const { main, app } = await openProject({ '.gitignore': `${rules}build/\n`, 'lib/a.cpp': '' })
    const [presets, own] = ['CMakeUserPresets.json', 'lib/CMakeUserPresets.json']
    const byConan = (type: string) =>
      `{"version":4,"vendor": {\n  "conan": {}\n},"include":["build/${type}/generators/CMakePresets.json"]}`
    const written = '{"version":4,"vendor":{"conan":{}},"configurePresets":[{"name":"my","inherits":"conan-debug"}]}'
    main.write({ [own]: written })
    const copy = await app.launch('pane-a')
    expect(copy.read(own)).toBe(written)
    copy.write({ [presets]: byConan('Debug'), 'lib/a.cpp': 'новое' })
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
    expect([main.read('lib/a.cpp'), main.has(presets), main.committed().includes(presets)]).toEqual([
      'новое',
      false,
      false,
    ])
    main.write({ [presets]: byConan('Release') })
    expect((await app.launch('pane-b')).has(presets)).toBe(false)
    expect([copy.read(presets), main.read(presets)]).toEqual([byConan('Debug'), byConan('Release')])
    await app.closeAll()
    expect([copy.has('.'), folderAt(main.home).has('trash')]).toEqual([false, false])
  },
)

test('settings go both ways: from the user when he answers, from the agent with a release', async () => {
  const { main, app } = await openProject({ '.gitignore': '.env\n.claude/\n*.local.md\n*.tfstate\n' })
  const state = (serial: number) => ({ 'infra/terraform.tfstate': `{"serial":${serial}}` })
  main.write({ '.env': `PAY_KEY=old\nDB=${main.root}/dev.db\n`, 'CLAUDE.local.md': 'Правила', ...state(1) })
  const whereToBuild = 'infra/.terraform/terraform.tfstate'
  main.write({ [whereToBuild]: 'dev', '../team/demo/SKILL.md': '', '.claude/a.txt': '' })
  symlinkSync('../../team', main.path('.claude/skills'))
  const copy = await app.launch('pane-a')
  expect(copy.read('.env')).toBe(`PAY_KEY=old\nDB=${copy.root}/dev.db\n`)

  copy.write({ '.env': `${copy.read('.env')}AGENT=1\n`, '.claude/settings.local.json': '{"permissions":["a"]}' })
  main.write({ '.env': `PAY_KEY=new\nDB=${main.root}/dev.db\nADDED=1\n`, ...state(2) })
  await app.refreshSettings(copy.root)
  expect(copy.read('infra/terraform.tfstate')).toBe('{"serial":2}')
  expect(copy.read('.env')).toBe(`PAY_KEY=new\nDB=${copy.root}/dev.db\nAGENT=1\nADDED=1\n`)

  copy.write({ 'a.txt': 'работа агента' })
  main.write({ '.env': `${main.read('.env')}ASKED_FOR=1\n` })
  app.beginTurn('pane-a')
  await vi.waitFor(() => expect(copy.read('.env')).toContain('AGENT=1\nADDED=1\nASKED_FOR=1\n'), 20_000)

  copy.write({ 'CLAUDE.local.md': 'Правила агента', ...state(3), [whereToBuild]: 'trial' })
  copy.write({ '.claude/skills/new/SKILL.md': 'Для всех проектов?' })
  main.write({ 'CLAUDE.local.md': 'Правила пользователя' })
  const { text } = await app.ask('pane-a', 'start')
  expect(main.read('.env')).toBe(`PAY_KEY=new\nDB=${main.root}/dev.db\nAGENT=1\nADDED=1\nASKED_FOR=1\n`)
  expect([main.read('CLAUDE.local.md'), text]).toEqual([
    'Правила пользователя',
    expect.stringContaining('остались у него прежними: .claude/skills/new/SKILL.md, CLAUDE.local.md'),
  ])
  expect(main.has('../team/new')).toBe(false)
  expect(main.read('.claude/settings.local.json')).toBe('{"permissions":["a"]}')
  expect([main.read('infra/terraform.tfstate'), main.read(whereToBuild)]).toEqual(['{"serial":3}', 'dev'])

  // Whoever lacks what the agent has built would build it once more.
  const built = JSON.stringify({ serial: 4, built: 'x'.repeat(300_000) })
  const grown = 'Правило\n'.repeat(30_000)
  copy.write({ 'infra/terraform.tfstate': built, 'CLAUDE.local.md': grown })
  await app.ask('pane-a', 'start')
  expect(main.read('infra/terraform.tfstate') === built).toBe(true)
  main.write({ 'CLAUDE.local.md': 'Новые правила' })
  await app.refreshSettings(copy.root)
  expect(copy.read('CLAUDE.local.md') === grown).toBe(true)
})

test('what a site is built with reaches git, and of a file that may hold a secret its agent hears that git lacks it', async () => {
  const { main, app } = await openProject({ '.gitignore': '' })
  const copy = await app.launch('pane-a')
  const settings = 'VITE_API_URL=https://api.shop.ru\n'
  copy.write({ '.env.production': settings, '.env.staging': 'APP_NAME=Магазин\n', '.env.local': 'PORT=3001\n' })
  const { text } = await app.ask('pane-a', 'start')
  const inGit = () => main.committed().filter((path) => path.startsWith('.env'))
  expect(inGit()).toEqual(['.env.production'])
  expect(text).toContain('но в git их нет, их имена похожи на секреты: .env.staging. ')

  // From then on it gets any other setting, and no password.
  const more = `${settings}VITE_APP_TITLE=Магазин\n`
  copy.write({ '.env.production': more })
  await app.ask('pane-a', 'start')
  copy.write({ '.env.production': `${more}DB_PASSWORD=zimazima\n`, 'a.txt': 'работа' })
  expect((await app.ask('pane-a', 'start')).text).toContain('.env.production (внутри ключ, токен или пароль)')
  expect(main.git('show', 'HEAD:a.txt', 'HEAD:.env.production')).toBe(`работа${more.trim()}`)

  copy.git('add', '-f', '.env.staging')
  copy.git('commit', '-q', '-m', 'настройки')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('.env.staging'), inGit()]).toEqual(['APP_NAME=Магазин\n', ['.env.production', '.env.staging']])
})

test('settings for a build that the user has not committed stay so, and take what an agent adds to them', async () => {
  const { main, app } = await openProject({ '.gitignore': '' })
  const settings = 'VITE_API_URL=https://api.shop.ru\n'
  main.write({ '.env.production': settings })
  const copy = await app.launch('pane-a')
  copy.write({ '.env.production': `${settings}VITE_APP_TITLE=Магазин\n` })
  expect((await app.ask('pane-a', 'start')).text).toContain(
    'но в git их нет, их имена похожи на секреты: .env.production',
  )
  expect(main.read('.env.production')).toBe(`${settings}VITE_APP_TITLE=Магазин\n`)
  expect(main.committed()).not.toContain('.env.production')
})

test('what the user saves in his settings just as a release writes them stays', async () => {
  const { main, app } = await openProject({ '.gitignore': '.env\n' })
  main.write({ '.env': 'KEY=1\n' })
  const copy = await app.launch('pane-a')
  copy.write({ '.env': 'KEY=1\nAGENT=1\n' })
  const handle = await open(main.path('.env'))
  await handle.close()
  const files = Object.getPrototypeOf(handle)
  const { sync } = files
  onTestFinished(() => void vi.restoreAllMocks())
  vi.spyOn(files, 'sync').mockImplementation(function (this: typeof handle) {
    const isWritten = readdirSync(main.root).some((name) => /^\.env\..+\.tmp$/.test(name))
    if (isWritten) main.write({ '.env': 'KEY=1\nUSER=1\n' })
    return sync.call(this)
  })
  const { text } = await app.ask('pane-a', 'start')
  expect(main.read('.env')).toBe('KEY=1\nUSER=1\n')
  expect(text).toContain('остались у него прежними: .env')
})

test('a file of keys that the user has closed to others on the machine stays closed', async () => {
  const { main, app } = await openProject({ '.gitignore': '.env\n' })
  main.write({ '.env': 'KEY=1\n' })
  const copy = await app.launch('pane-a')
  chmodSync(main.path('.env'), 0o600)
  copy.write({ '.env': 'KEY=1\nAGENT=1\n' })
  await app.ask('pane-a', 'start')
  expect([main.read('.env'), statSync(main.path('.env')).mode & 0o777]).toEqual(['KEY=1\nAGENT=1\n', 0o600])
})

test('keys that the user has in an older encoding outlast what an agent saves in its own file', async () => {
  const { main, app } = await openProject()
  const keys = Buffer.concat([Buffer.from('PAY_KEY=1 # '), Buffer.from([0xea, 0xeb, 0xfe, 0xf7])])
  main.write({ '.env': keys })
  const copy = await app.launch('pane-a')
  copy.write({ '.env': 'PORT=4000\n' })
  expect((await app.ask('pane-a', 'start')).text).toContain('остались у него прежними: .env')
  expect(readFileSync(main.path('.env'))).toEqual(keys)
})

/** Root may read everything, and Windows knows no such files. */
test.runIf(process.getuid?.())(
  'settings that only root may read hold up nothing else, and outlast a release',
  async () => {
    const { main, app } = await openProject()
    main.write({ '.env': 'KEY=1' })
    chmodSync(main.path('.env'), 0)
    const copy = await app.launch('pane-a')
    expect(['.env', 'deps/keep.txt'].map(copy.has)).toEqual([false, true])
    copy.write({ '.env': 'PORT=4000\n' })
    expect((await app.ask('pane-a', 'start')).text).toContain('остались у него прежними: .env')
    chmodSync(main.path('.env'), 0o600)
    expect(main.read('.env')).toBe('KEY=1')
  },
)

test('a port that an agent has changed for its own run stays out of the user’s settings', async () => {
  const { main, app } = await openProject({ '.gitignore': '.env.local\n' })
  main.write({ '.env.local': 'PORT=3000\nDB=dev\n' })
  const copy = await app.launch('pane-a')
  const own = 'PORT=3001\nDB=dev\nNEW=1\n'
  copy.write({ '.env.local': own })
  const { text } = await app.ask('pane-a', 'start')
  expect([main.read('.env.local'), copy.read('.env.local')]).toEqual(['PORT=3000\nDB=dev\nNEW=1\n', own])
  expect(text).toContain('остались прежними: .env.local.')

  // Nor does his own change of it keep others from the copy.
  main.write({ '.env.local': 'PORT=4000\nDB=new\nNEW=1\nKEY=1\n' })
  await app.refreshSettings(copy.root)
  expect(copy.read('.env.local')).toBe('PORT=3001\nDB=new\nNEW=1\nKEY=1\n')
  rmSync(copy.path('.env.local'))
  main.write({ '.env.local': 'PORT=5000\n' })
  await app.refreshSettings(copy.root)
  expect(copy.read('.env.local')).toBe('PORT=5000\n')
})

test('a database that an agent has set for its trial stays out of the user’s other local settings too', async () => {
  const { main, app } = await openProject({ '.gitignore': '.envrc\nlocal_settings.py\n*.local.md\n' })
  const files = (db: string) => ({ '.envrc': `export DB=${db}\n`, 'local_settings.py': `DB = "${db}"\nKEY = ""\n` })
  main.write({ ...files('shop'), 'CLAUDE.local.md': 'Правила' })
  const copy = await app.launch('pane-a')
  copy.write({ ...files('trial'), 'CLAUDE.local.md': 'Новые правила' })
  const { text } = await app.ask('pane-a', 'start')
  expect(Object.keys(files('')).map(main.read)).toEqual(Object.values(files('shop')))
  expect([main.read('CLAUDE.local.md'), text]).toEqual([
    'Новые правила',
    expect.stringContaining('остались прежними: .envrc, local_settings.py.'),
  ])

  // Nor does the trial keep from the copy what he sets there later, also when his editor writes other line ends.
  main.write({ 'local_settings.py': 'DB = "shop"\r\nKEY = "new"\r\n' })
  await app.refreshSettings(copy.root)
  expect(copy.read('local_settings.py')).toBe('DB = "trial"\nKEY = "new"\n')
})

test('a key that the user has set in a file of his own reaches the copy, and what a test sets there stays in it', async () => {
  const { main, app } = await openProject({ '.gitignore': 'config.py\n*keys.json\nnuget.config\n' })
  main.write({
    'nuget.config': 'old',
    'profiles.yml': 'password: Zima2024\n',
    'config.py': `TOKEN = ""\nDB = "${main.root}/dev.db"\n`,
    'keys.json': '{"pay":"live"}',
  })
  const copy = await app.launch('pane-a')
  main.write({ 'nuget.config': 'new', 'config.py': `TOKEN = "new"\nDB = "${main.root}/dev.db"\n` })
  main.write({ 'profiles.yml': 'password: Leto2025\n' })
  await app.refreshSettings(copy.root)
  expect([copy.read('nuget.config'), copy.read('profiles.yml')]).toEqual(['new', 'password: Leto2025\n'])
  expect(copy.read('config.py')).toBe(`TOKEN = "new"\nDB = "${copy.root}/dev.db"\n`)

  main.write({
    'keys.json': '{"pay":"new"}',
    '.gitignore': `${main.read('.gitignore')}secrets.ini\n`,
    'secrets.ini': 'a',
  })
  await app.refreshSettings(copy.root)
  expect(copy.read('keys.json')).toBe('{"pay":"new"}')
  // There git would offer it to the agent as a new file.
  expect(existsSync(`${copy.root}/secrets.ini`)).toBe(false)

  copy.write({ 'keys.json': '{"pay":"test"}', 'google-keys.json': '{"key":"a"}' })
  // Downloaded long ago, and moved here with its date.
  utimesSync(copy.path('google-keys.json'), 0, 0)
  const { text } = await app.ask('pane-a', 'start')
  expect(main.read('keys.json')).toBe('{"pay":"new"}')
  expect(text).toContain('осталось только в твоей копии: google-keys.json, keys.json.')
})

test('what the user sets for his board in menuconfig reaches the copy of an agent that has set something else there', async () => {
  const { main, app } = await openProject({ '.gitignore': '.config\nsdkconfig*\n' })
  const settings = (chip: string, size: number, log: string) =>
    `CONFIG_IDF_TARGET="${chip}"\n#\n# Flash\n#\nCONFIG_FLASH_MB=${size}\n#\n# Log\n#\n${log}\n`
  const names = ['sdkconfig', 'sdkconfig.s3-board', '.config']
  const writeAll = (folder: Pick<typeof main, 'write'>, text: string) =>
    folder.write(Object.fromEntries(names.map((name) => [name, text])))
  writeAll(main, settings('esp32', 2, 'CONFIG_LOG=3'))
  const copy = await app.launch('pane-a')
  writeAll(copy, settings('esp32c3', 2, 'CONFIG_LOG=5'))
  writeAll(main, settings('esp32s3', 8, 'CONFIG_LOG=3'))
  await app.refreshSettings(copy.root)
  expect(names.map(copy.read)).toEqual(names.map(() => settings('esp32s3', 8, 'CONFIG_LOG=5')))
})

test('keys that the user gives an agent at work are hidden from git there too', async () => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\n' })
  const copy = await app.launch('pane-a')
  const keys = { '.env': 'A=1\n', 'android/key.properties': 'storePassword=a\n' }
  main.write({ '.gitignore': 'deps/\n.env\nkey.properties\n', ...keys })
  await app.refreshSettings(copy.root)
  expect(Object.keys(keys).map(copy.read)).toEqual(Object.values(keys))
  expect(copy.git('status', '--porcelain')).toBe('')
})

test('a copy that has no native project gets no settings of one while its agent is at work', async () => {
  const { main, app } = await openProject({ '.gitignore': '/android/\n/ios/\n' })
  const copy = await app.launch('pane-a')
  main.write({ 'ios/Podfile': '', 'ios/.xcode.env.local': 'export A=1\n' })
  main.write({ 'android/build.gradle': '', 'android/local.properties': 'sdk.dir=/sdk\n' })
  await app.refreshSettings(copy.root)
  // Expo makes none where a folder is.
  expect([copy.has('ios'), copy.has('android')]).toEqual([false, false])
})

test('a release names what git ignores and only the copy has, a folder as a whole', async () => {
  const { main, app } = await openProject({
    '.gitignore': 'data/\nlocal*\n*.png\n*.aux\n*.out\n*.synctex.gz\n~$*\n',
    'shots/a.txt': '',
    'thesis.tex': '',
  })
  const generated = ({ root }: Pick<TestFolder, 'root'>) => ({ 'local_client/index.js': `"${root}/local_client"` })
  main.write({ 'shots/old.png': 'old', '~$Глава 3.docx': 'открыт', ...generated(main) })
  const copy = await app.launch('pane-a')
  expect(copy.has('~$Глава 3.docx')).toBe(false)
  copy.write({ 'thesis.aux': '1', 'thesis.out': '1', 'thesis.synctex.gz': '1', ...generated(copy) })
  copy.write({ 'data/own/a.sqlite': 'a', 'data/own/b.sqlite': 'b', 'shots/new.png': 'new' })
  copy.write({ 'local.db': '\0', 'local_files/a.txt': 'a', 'local_tokens.json': 'a'.repeat(300_000) })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain(
    'осталось только в твоей копии: data, local_files, local.db, local_tokens.json, shots/new.png.',
  )
})

/** Root may read everything, and Windows knows no such files. */
test.runIf(process.getuid?.())('a release names data that only its container may read', async () => {
  const { main, app } = await openProject({ '.gitignore': 'redis/\n' })
  main.write({ 'redis/dump.rdb': 'раз' })
  const copy = await app.launch('pane-a')
  copy.write({ 'redis/dump.rdb': 'новое' })
  chmodSync(copy.path('redis/dump.rdb'), 0)
  expect((await app.ask('pane-a', 'start')).text).toContain('осталось только в твоей копии: redis.')
})

test('an agent hears when Terraform would build elsewhere from the main folder than it has planned', async () => {
  const { main, app } = await openProject({ '.gitignore': '**/.terraform/*\n' })
  const backend = (config: object) => JSON.stringify({ version: 3, backend: { type: 's3', config } })
  const chosen = (workspace: string, config: object) => ({
    'infra/.terraform/environment': workspace,
    'infra/.terraform/terraform.tfstate': backend({ path: main.root, ...config }),
  })
  main.write(chosen('staging', { bucket: 'one' }))
  const copy = await app.launch('pane-a')
  const heard = async () => {
    const { text } = await app.ask('pane-a', 'start')
    return [/другое окружение \((.*?)\)/.exec(text)?.[1], text.includes('осталось только в твоей копии')]
  }
  expect(await heard()).toEqual([undefined, false])
  main.write(chosen('prod', { bucket: 'one' }))
  expect(await heard()).toEqual(['infra: workspace prod, в копии staging', false])
  main.write(chosen('staging', { bucket: 'two' }))
  expect(await heard()).toEqual(['infra: другой backend', false])
  main.write(chosen('staging', { bucket: 'one', region: null }))
  expect(await heard()).toEqual([undefined, false])
  copy.write({ 'infra/.terraform/environment': 'trial' })
  expect(await heard()).toEqual(['infra: workspace staging, в копии trial', false])
})

test('a copy follows the packages of the main folder until its agent installs its own', async () => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules/\n.pnp.cjs\n' })
  const install = (folder: typeof main | Awaited<ReturnType<typeof app.launch>>, name: string, version: string) =>
    folder.write({ [`node_modules/${name}/package.json`]: JSON.stringify({ version }) })
  install(main, 'left', '1.0.0')
  const copy = await app.launch('pane-a')
  install(main, 'left', '2.0.0')
  install(main, 'right', '1.0.0')
  await app.launch('pane-a')
  expect(copy.read('node_modules/left/package.json')).toContain('2.0.0')
  expect(copy.has('node_modules/right')).toBe(true)

  install(copy, 'own', '3.0.0')
  copy.write({ '.pnp.cjs': '["own", "npm:3.0.0"],["odd", "virtual:0a#npm:1.0.0"]' })
  install(main, 'late', '1.0.0')
  await app.launch('pane-a')
  expect([copy.has('node_modules/own'), copy.has('node_modules/late')]).toEqual([true, false])
  // Also where nothing is built: the user's server there would miss them.
  const told = 'если только переносишь, до done (node_modules: own@3.0.0; .pnp.cjs: odd@1.0.0, own@3.0.0)'
  expect((await app.ask('pane-a', 'start')).text).toContain(told)
})

test.each([
  ['pnpm', '.pnpm'],
  ['Bun', '.bun'],
])('a copy follows what %s installs for one package of the project into the store of all', async (_, store) => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules/\n' })
  const install = (version: string) => {
    const place = `node_modules/${store}/left@${version}/node_modules/left`
    main.write({ [`${place}/package.json`]: JSON.stringify({ version }), 'web/node_modules/.modules.yaml': '' })
    rmSync(main.path('web/node_modules/left'), { force: true })
    symlinkSync(`../../${place}`, main.path('web/node_modules/left'))
  }
  install('1.0.0')
  const copy = await app.launch('pane-a')
  install('2.0.0')
  await app.launch('pane-a')
  expect(copy.read('web/node_modules/left/package.json')).toContain('2.0.0')
})

test('where the agent has installed others with pnpm, no package loses what it is a link to', async () => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules/\n' })
  const install = (folder: Pick<typeof main, 'write' | 'path'>, user: string, name: string, version: string) => {
    const place = `node_modules/.pnpm/${name}@${version}/node_modules/${name}`
    folder.write({ [`${place}/package.json`]: JSON.stringify({ version }), [`${user}/node_modules/.modules.yaml`]: '' })
    rmSync(folder.path(`${user}/node_modules/${name}`), { force: true })
    symlinkSync(`../../${place}`, folder.path(`${user}/node_modules/${name}`))
  }
  install(main, 'api', 'left', '1.0.0')
  install(main, 'web', 'right', '1.0.0')
  const copy = await app.launch('pane-a')
  install(copy, 'web', 'own', '1.0.0')
  install(main, 'api', 'left', '2.0.0')
  await app.launch('pane-a')
  expect(['api/node_modules/left', 'web/node_modules/own'].map((path) => copy.has(`${path}/package.json`))).toEqual([
    true,
    true,
  ])
})

test.each<[string, boolean, (copy: TestFolder) => unknown]>([
  ['only run the project', false, (copy) => copy.write({ 'node_modules/.vite/cache.js': '' })],
  ['installed one more', true, (copy) => copy.write({ 'node_modules/new/package.json': '{"version":"1.0.0"}' })],
  ['removed one', true, (copy) => rmSync(copy.path('node_modules/dep'), { recursive: true })],
  ['changed one', true, (copy) => copy.write({ 'node_modules/dep/index.js': 'исправлено' })],
  [
    'left work that the user goes on with',
    true,
    (copy) => utimesSync(copy.path('a.txt'), 0, Date.now() / 1000 + 432_000),
  ],
  ['left a program at work', true, (copy) => startWork(copy.root)],
  ['installed some where the project has none', true, (copy) => copy.write({ 'web/node_modules/own/index.js': '' })],
])('a week after its pane was closed, packages of an agent that has %s stay: %j', async (_name, expected, works) => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules\n', 'site/a.txt': '' })
  main.write({ 'node_modules/dep/package.json': '{"version":"1.0.0"}', 'node_modules/dep/index.js': 'dep' })
  main.write({ 'node_modules/other/package.json': '{"version":"1.0.0"}' })
  symlinkSync('../node_modules', main.path('site/node_modules'))
  const copy = await app.launch('pane-a')
  copy.write({ 'a.txt': 'работа' })
  await works(copy)
  onTestFinished(() => void vi.useRealTimers())
  const leftAfter = async (days: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * 86_400_000 })
    await app.closeAll()
    return copy.has('node_modules/other')
  }
  expect([await leftAfter(0), await leftAfter(6), await leftAfter(2)]).toEqual([true, true, expected])
  expect([copy.read('a.txt'), main.read('node_modules/dep/index.js')]).toEqual(['работа', 'dep'])
  expect(readdirSync(main.path('../app-worktrees'))).toEqual([basename(copy.root)])

  // Whatever the user starts there has them again.
  await app.launch('pane-b', { agent: 'shell', cwd: copy.root })
  expect(copy.has('node_modules/other')).toBe(true)
})

test('a week after its pane was closed, a copy with work has only the programs of what Cargo has built', async () => {
  const { app } = await openProject({ '.gitignore': 'target/\n', 'Cargo.toml': '' })
  const copy = await app.launch('pane-a')
  copy.write({
    'a.txt': 'работа',
    'target/debug/.fingerprint/app': '',
    'target/debug/deps/app': '',
    'target/debug/app': '',
  })
  onTestFinished(() => void vi.useRealTimers())
  const leftAfter = async (days: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * 86_400_000 })
    await app.closeAll()
    return readdirSync(copy.path('target/debug')).sort()
  }
  const all = ['.fingerprint', 'app', 'deps']
  expect([await leftAfter(0), await leftAfter(6), await leftAfter(2)]).toEqual([all, all, ['app']])
})

test('packages that are just being installed are waited for', async () => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules/\n' })
  const names = ['a', 'b', 'c', 'd']
  // All folders come first, as with npm: between two packages a busy machine may stand still for long.
  const folders = names.map((name) => `node_modules/${name}`)
  const fill = folders.map((folder) => `sleep 0.4; echo {} > ${folder}/package.json`)
  const steps = [`mkdir -p ${folders.join(' ')}`, ...fill]
  const installer = spawn('sh', ['-c', steps.join(';')], { cwd: main.root, stdio: 'ignore' })
  const ended = once(installer, 'exit')
  await vi.waitFor(() => expect(main.has('node_modules/d')).toBe(true), 10_000)
  const copy = await app.launch('pane-a')
  expect(names.filter((name) => !copy.has(`node_modules/${name}/package.json`))).toEqual([])
  await ended
})

test('an agent who starts or ends its own server in a copy does not meet that of the user', async () => {
  const { main, app } = await openProject({
    '.gitignore': '.devenv\n.pg\n*.pid\n.astro/\n.trigger\n',
    artisan: '',
    'storage/logs/.gitignore': '*\n!.gitignore\n',
  })
  const ofTools = {
    'web/.astro/dev.json': '{"pid":4714,"port":4321}',
    '.trigger/dev.lock': '4715',
    '.convex/.gitignore': '/*\n',
    '.convex/local/default/config.json': '{"ports":{"cloud":3210}}',
    'storage/logs/octane-server-state.json': '{"masterProcessId":4716}',
  }
  main.write({
    ...ofTools,
    '.devenv/state/postgres/postmaster.pid': '4711',
    '.devenv/state/postgres/base/1/112': '',
    '.devenv/processes.pid': '4710',
    '.devenv/state/minio/a.txt': 'данные',
    '.pg/postmaster.pid': '4712',
    'web.pid': '4713',
  })
  const copy = await app.launch('pane-a')
  // An empty folder would pass for a database that is set up.
  expect([readdirSync(copy.path('.devenv')), readdirSync(copy.path('.devenv/state'))]).toEqual([['state'], ['minio']])
  expect(['.pg', 'web.pid', ...Object.keys(ofTools)].filter(copy.has)).toEqual([])
})

test('a copy has the core of 1C-Bitrix, and neither backups of the site nor what it makes anew', async () => {
  const { main, app } = await openProject({ '.gitignore': '/bitrix/\n' })
  const core = ['bitrix/header.php', 'bitrix/modules/main/include.php', 'bitrix/php_interface/init.php']
  const made = ['backup/site.tar.gz', 'cache/a.php', 'managed_cache/MYSQL/a.php', 'stack_cache/a.php', 'tmp/a']
  main.write(Object.fromEntries([...core, ...made.map((path) => `bitrix/${path}`)].map((path) => [path, '<?php'])))
  const copy = await app.launch('pane-a')
  expect([core.filter(copy.has), readdirSync(copy.path('bitrix')).sort()]).toEqual([
    core,
    ['header.php', 'modules', 'php_interface'],
  ])
})

test('a copy that an older version has left without the core of 1C-Bitrix, or given it as a whole, has it like others', async () => {
  const { main, app } = await openProject({ '.gitignore': '/bitrix/\n' })
  const core = 'bitrix/modules/main.php'
  main.write({ [core]: '<?php' })
  const copy = await app.launch('pane-a')
  rmSync(copy.path('bitrix'), { recursive: true })
  const trees = { file: copy.git('rev-parse', '--path-format=absolute', '--git-path', 'yelto-contents.json').trim() }
  const note = (news: object) =>
    writeFileSync(trees.file, JSON.stringify({ trees: [], noRoom: [], leftOut: [], ...news }))
  note({ leftOut: ['bitrix'] })
  await app.launch('pane-a')
  expect([copy.has(core), JSON.parse(readFileSync(trees.file, 'utf8')).leftOut]).toEqual([true, []])

  note({ trees: [{ path: 'bitrix', kind: 'data', packages: [], at: Date.now() + 1000 }] })
  // He has updated it since.
  main.write({ [core]: '<?php // 2' })
  copy.write({ 'a.txt': 'работа' })
  expect((await app.ask('pane-a', 'start')).text).not.toContain('bitrix')
})

test('an agent’s checks are not answered by a daemon that watches the user’s files', async () => {
  const { main, app } = await openProject({
    '.gitignore': '/.nx/workspace-data\n/web/.nx\nnode_modules\n.dmypy.json\n.nrepl-port\n',
    'nx.json': '{}',
    'web/nx.json': '{}',
  })
  const ofNx = ['.nx/workspace-data', 'web/.nx/workspace-data', 'node_modules/.cache/nx-workspace-data']
  const notes = [...ofNx.map((folder) => `${folder}/d/server-process.json`), '.dmypy.json', 'api/.nrepl-port']
  main.write({ ...Object.fromEntries(notes.map((path) => [path, '{}'])), 'node_modules/nx/package.json': '{}' })
  const task = folderAt(main.path('../task'))
  main.git('worktree', 'add', '-q', task.root)
  await (await taskPackages(trees).newIn({ repo: main.root, copy: task.root }))?.()
  const copy = await app.launch('pane-a')
  for (const { has } of [copy, task]) expect([...notes, 'node_modules/nx'].filter(has)).toEqual(['node_modules/nx'])

  // What the copy's own daemon keeps is no data of the agent's.
  copy.write({ 'a.txt': 'работа', '.nx/workspace-data/file-map.json': '{"a":1}', 'web/.nx/workspace-data/a.db': '1' })
  expect((await app.ask('pane-a', 'start')).text).not.toContain('workspace-data')
})

test.each([
  ['those of the user', false, 1000],
  ['its own', true, -1000],
])('a copy to which an older version has brought the notes of daemons keeps %s: %j', async (_name, expected, since) => {
  const { main, app } = await openProject({ '.gitignore': '.nx\n.dmypy.json\nbazel-*\n', 'web/nx.json': '{}' })
  symlinkSync(main.root, main.path('bazel-bin'))
  const copy = await app.launch('pane-a')
  const notes = ['web/.nx/workspace-data/d/server-process.json', '.dmypy.json', 'bazel-bin/app']
  copy.write(Object.fromEntries(notes.map((path) => [path, '{}'])))
  const brought = ['web/.nx', '.dmypy.json', 'bazel-bin'].map((path) => ({
    path,
    kind: 'data' as const,
    packages: [],
    at: Date.now() + since,
  }))
  await noteBrought(copy.root, { brought, leftOut: [], noRoom: [] })
  await app.launch('pane-a')
  expect(notes.map(copy.has)).toEqual(notes.map(() => expected))
})

test('an agent finds its own program where Bazel links what it has built, and not that of the user', async () => {
  const { main, app } = await openProject({ '.gitignore': '/bazel-*\n' })
  main.write({ '../bazel/bin/app': 'старая' })
  symlinkSync(main.path('../bazel/bin'), main.path('bazel-bin'))
  const copy = await app.launch('pane-a')
  expect(copy.has('bazel-bin')).toBe(false)
  symlinkSync(main.path('../bazel/bin'), copy.path('bazel-bin'))
  copy.write({ 'a.txt': 'работа', 'bazel-план.md': 'по тому же правилу вне git' })
  const { text } = await app.ask('pane-a', 'start')
  expect(['bazel-bin', 'bazel-план.md'].filter((name) => text.includes(name))).toEqual(['bazel-план.md'])
})

test('a database in which a program writes is brought as it is at one moment', () => {
  const main = testRepo()
  main.write({ 'notes.txt': '', 'dev.db': '' })
  const server = openDatabase(main.path('dev.db'))
  server.exec('pragma journal_mode = wal; create table sales (price)')
  const listed = entriesOf(main.root, () => {})
  expect(databasesInUse(listed)).toEqual([])
  server.exec('insert into sales values (1)')
  expect(databasesInUse(listed)).toEqual([main.path('dev.db')])

  main.write({ 'copy.db-wal': 'of another moment' })
  copyDatabase(main.path('dev.db'), main.path('copy.db'))
  server.close()
  const copy = openDatabase(main.path('copy.db'))
  expect(copy.prepare('select price from sales').pluck().all()).toEqual([1])
  copy.close()
})

test('what leads out of the project, or into it, works in a copy', async () => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules\n.venv\n.env\ndata\n.pnp.*\n' })
  main.write({
    '../venv/pyvenv.cfg': '',
    '../venv/bin/activate': `VIRTUAL_ENV=${main.path('../venv')}`,
    '../secrets/.env': 'PAY_KEY=1',
    '../files/a.txt': 'данные',
    '.pnp.cjs': '"packageLocation": "./lib/", "packageLocation": "../cache/left.zip/", "../"',
    // By this TypeScript would build nothing into a folder that the copy hasn't got.
    'node_modules/.cache/lib.tsbuildinfo': '{}',
    'node_modules/left/left.tsbuildinfo': '{}',
  })
  symlinkSync('lib', main.path('../venv/lib64'))
  for (const [name, target] of Object.entries({ '.venv': '../venv', '.env': '../secrets/.env', data: '../files' })) {
    symlinkSync(target, main.path(name))
  }
  vi.stubEnv('VIRTUAL_ENV', main.path('.venv'))

  const copy = await app.launch('pane-a')
  copy.write({ 'data/a.txt': 'иначе', '.venv/new.txt': '' })
  expect(copy.read('.venv/bin/activate')).toBe(`VIRTUAL_ENV=${copy.path('.venv')}`)
  expect(readlinkSync(copy.path('.venv/lib64'))).toBe('lib')
  expect([copy.read('.env'), copy.extras.env.VIRTUAL_ENV]).toEqual(['PAY_KEY=1', copy.path('.venv')])
  expect([main.read('data/a.txt'), main.has('.venv/new.txt')]).toEqual(['данные', false])
  expect(copy.read('.pnp.cjs')).toBe('"packageLocation": "./lib/", "packageLocation": "../../cache/left.zip/", "../"')
  expect([copy.has('node_modules/.cache/lib.tsbuildinfo'), copy.has('node_modules/left/left.tsbuildinfo')]).toEqual([
    false,
    true,
  ])
})

test('an agent has the virtual environment of its copy also where the user came to the project by a link', async () => {
  const { main, app } = await openProject({ '.gitignore': '.venv\n' })
  main.write({ '.venv/pyvenv.cfg': '' })
  symlinkSync(main.root, main.path('../link'))
  vi.stubEnv('VIRTUAL_ENV', main.path('../link/.venv'))
  const copy = await app.launch('pane-a')
  expect(copy.extras.env.VIRTUAL_ENV).toBe(copy.path('.venv'))
})

test.each([
  ['that ignores itself', 'venv', 'pyvenv.cfg', ''],
  ['that direnv has made', '.direnv/python-3.13', 'pyvenv.cfg', '.direnv\n'],
  ['that devenv has made', '.devenv/state/venv', 'pyvenv.cfg', '.devenv\n'],
  // Pixi runs nothing in one that names another place.
  ['that Pixi has made', '.pixi/envs/default', 'conda-meta/pixi_env_prefix', '.pixi\n'],
])('a virtual environment %s has its Python in the copies of panes and tasks', async (_, venv, note, rules) => {
  const { main, app } = await openProject({ '.gitignore': rules })
  main.write({ [`${venv}/.gitignore`]: '*', [`${venv}/${note}`]: main.path(venv) })
  main.write({ [`${venv}/bin/pip`]: `#!${main.path(venv)}/bin/python` })
  symlinkSync(process.execPath, main.path(`${venv}/bin/python`))
  const task = folderAt(main.path('../tasks/one'))
  main.git('worktree', 'add', '-q', task.root)
  await (await taskPackages(trees).newIn({ repo: main.root, copy: task.root }))?.()
  for (const copy of [await app.launch('pane-a'), task]) {
    expect(readlinkSync(copy.path(`${venv}/bin/python`))).toBe(process.execPath)
    expect(copy.read(`${venv}/bin/pip`)).toBe(`#!${copy.path(venv)}/bin/python`)
    expect(copy.read(`${venv}/${note}`)).toBe(copy.path(venv))
  }
  // It goes with the task's copy, and is no work of the agent's.
  expect(await ignoredWork({ repo: main.root, copy: task.root })).toEqual([])
})

test('tox and Nix get nothing in a copy with which they would fail there', async () => {
  const { main, app } = await openProject({ '.gitignore': '.tox\n.direnv\n' })
  main.write({ '.tox/py313/pyvenv.cfg': '', '.direnv/ruby/gems/a.rb': '', '../store/shell-env': '' })
  symlinkSync(main.path('../store/shell-env'), main.path('.direnv/flake-profile'))
  const copy = await app.launch('pane-a')
  expect(['.tox', '.direnv/flake-profile', '.direnv/ruby/gems/a.rb'].map(copy.has)).toEqual([false, false, true])
})

test('a pane’s Poetry environment lies in its copy, and a release does not miss it in the main folder', async () => {
  const { main, app } = await openProject({ 'poetry.lock': '' })
  const copy = await app.launch('pane-a')
  // With Pipenv's, an agent that releases would hide the user's own environment from him.
  const { POETRY_VIRTUALENVS_IN_PROJECT, PIPENV_VENV_IN_PROJECT } = copy.extras.env
  expect([POETRY_VIRTUALENVS_IN_PROJECT, PIPENV_VENV_IN_PROJECT]).toEqual(['true', undefined])
  copy.write({ '.venv/.gitignore': '*', '.venv/pyvenv.cfg': '', '.venv/lib/python3/site-packages/six.py': '', a: '' })
  const { text } = await app.ask('pane-a', 'start')
  expect([main.has('a'), text]).toEqual([true, expect.not.stringContaining('.venv')])
})

test('a copy of an older version gets its own in place of its links, with what its agent has installed', async () => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules/\ndata/\n.env\n' })
  main.write({ 'node_modules/dep/a.js': 'dep', 'data/a.txt': 'данные' })
  const copy = await app.launch('pane-a')
  const shelf = main.path('.git/worktrees/p-9f285aecdca3/yelto-shared/node_modules')
  mkdirSync(join(shelf, 'own'), { recursive: true })
  symlinkSync(main.path('node_modules/dep'), join(shelf, 'dep'))
  for (const [name, target] of [
    ['node_modules', shelf],
    ['data', main.path('data')],
  ] as const) {
    execFileSync('rm', ['-r', copy.path(name)])
    symlinkSync(target, copy.path(name))
  }
  const heading = '# YeltoCode: папки, подключённые ссылкой в копии окон'
  main.write({ '.git/info/exclude': `own\n\n${heading}\n/node_modules\n/data\n` })

  await (await startCopies(main.root)).launch('pane-a')
  copy.write({ 'data/a.txt': 'иначе', 'node_modules/dep/a.js': 'иначе' })
  expect(lstatSync(copy.path('node_modules')).isDirectory()).toBe(true)
  expect([
    existsSync(copy.path('node_modules/own')),
    main.read('data/a.txt'),
    main.read('node_modules/dep/a.js'),
  ]).toEqual([true, 'данные', 'dep'])
  expect(main.read('.git/info/exclude')).not.toContain('/data')
})

test('what can’t be read, or is too much for every pane, stays out alone, and the agent is told', async () => {
  const { main, app } = await openProject({ '.gitignore': 'data/\ndumps/\nnode_modules/\n' })
  main.write({ 'node_modules/dep/a.js': 'dep', 'data/a.txt': 'данные', 'dumps/all.sql': '' })
  truncateSync(main.path('dumps/all.sql'), 1_100_000_000)
  symlinkSync('loop', main.path('data/loop'))
  const copy = await app.launch('pane-a')
  expect(['node_modules/dep/a.js', 'data/a.txt', 'dumps'].map(copy.has)).toEqual([true, true, false])
  expect(readFileSync(copy.extras.promptFiles?.plain ?? '', 'utf8')).toContain(
    'остались только в основной папке: dumps.',
  )
})

test('newer code and data of the user stay out of a copy with work, and its agent knows of them', async () => {
  const { main, app } = await openProject({ '.gitignore': 'data/\n', 'a.txt': 'раз' })
  main.write({ 'data/sales.csv': 'январь' })
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': 'работа агента' })
  main.write({ 'a.txt': 'два', 'data/sales.csv': 'февраль' })
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort') // comes after what the turn brings
  const { extras } = await app.launch('pane-a')
  expect([copy.read('a.txt'), copy.read('data/sales.csv')]).toEqual(['раз', 'январь'])
  expect(readFileSync(extras.promptFiles?.plain ?? '', 'utf8')).toContain('Там же бывают новее код')
})

test('what an agent trains with DVC stays in the project when its copy goes, and no copy downloads the data anew', async () => {
  const { main, app } = await openProject({ '.dvc/config': '', '.dvc/.gitignore': '/config.local\n/tmp\n/cache\n' })
  const cache = '.dvc/cache/files/md5'
  const copy = await app.launch('pane-a')
  copy.write({ [`${cache}/data`]: 'данные' })
  expect(main.read(`${cache}/data`)).toBe('данные')
  expect((await app.launch('pane-b')).read(`${cache}/data`)).toBe('данные')
  copy.write({ [`${cache}/model`]: 'веса', 'dvc.lock': 'model' })
  expect((await app.ask('pane-a', 'start')).text).not.toContain('осталось только')
  // As in a project that was moved.
  rmSync(copy.path('.dvc/cache'))
  symlinkSync(main.path('gone'), copy.path('.dvc/cache'))
  expect((await app.launch('pane-a')).read(`${cache}/model`)).toBe('веса')
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  expect([main.committed().includes('dvc.lock'), main.read(`${cache}/model`)]).toEqual([true, 'веса'])
  expect(main.read(`${cache}/data`)).toBe('данные')
})
