import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { platform } from '#shared/platform'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { runQualityCommand } from './command.ts'
import { enterOldContainer, runByCompose } from './containers.ts'
import { projectCommandPlan } from './plan.ts'
import { validateQuality } from './quality.ts'

const never = () => new AbortController().signal
const run = (command: string, ...more: [timeoutMs?: number, signal?: AbortSignal]) =>
  runQualityCommand(tmpdir(), command, more[0] ?? 0, more[1] ?? never())

test('a command gets no variable that was not approved', async () => {
  vi.stubEnv('SECRET_TOKEN', 'тайна')
  vi.stubEnv('API_TOKEN', 'ключ')
  const ports = { YELTO_PORT_WEB: '3000' }
  const { output } = await runQualityCommand(tmpdir(), 'env', 0, never(), ['API_TOKEN', 'MISSING'], ports)
  vi.unstubAllEnvs()
  const names = output.split('\n').map((line) => line.split('=')[0])
  expect(output).toContain('API_TOKEN=ключ')
  expect(names).toEqual(expect.arrayContaining(['PATH', 'HOME', 'CI', 'NO_COLOR', 'YELTO_PORT_WEB']))
  // The shell itself adds these.
  const allowed = /^(?:PATH|HOME|LANG|LC_ALL|TMP|TEMP|CI|NO_COLOR|API_TOKEN|YELTO_PORT_WEB|PWD|OLDPWD|SHLVL|_|)$/
  expect(names.filter((name) => !allowed.test(name ?? ''))).toEqual([])
})

test('an approved variable that names the project’s folder names that of the task for its check', async () => {
  const main = testRepo({ 'src/shop.py': '' })
  main.git('worktree', 'add', '-q', '../copy')
  vi.stubEnv('PYTHONPATH', main.path('src'))
  onTestFinished(() => void vi.unstubAllEnvs())
  const { output } = await runQualityCommand(main.path('../copy'), 'echo "$PYTHONPATH"', 0, never(), ['PYTHONPATH'])
  expect(output).toBe(`${main.path('../copy/src')}\n`)
})

const byPath = (root: string) => `import os\n${root}/src\n`
const byFinder = (root: string) => `MAPPING: dict[str, str] = {'shop': '${root}/src/shop'}`

test.each([
  ['env/lib/python3.14/site-packages/__editable__.shop-0.1.pth', 'env/bin', byPath],
  ['env/lib/python3.14/site-packages/__editable___shop_0_1_finder.py', 'env/bin', byFinder],
  ['.pyenv/versions/shop/lib/python3.14/site-packages/shop.pth', '.pyenv/shims', byPath],
  ['.asdf/installs/python/3.14.0/lib/python3.14/site-packages/shop.pth', '.asdf/shims', byPath],
  ['local/lib/python3.14/dist-packages/easy-install.pth', 'local/bin', byPath],
])(
  'a check takes the code of its task where an environment outside has the project installed by %s',
  async (place, programs, note) => {
    const main = testRepo({ 'src/shop/__init__.py': '' })
    main.git('worktree', 'add', '-q', '../copy')
    main.write({ [`../${place}`]: note(main.root), [`../${programs}/python`]: '' })
    vi.stubEnv('PATH', [main.path(`../${programs}`), process.env.PATH].join(delimiter))
    onTestFinished(() => void vi.unstubAllEnvs())
    const pathIn = async (folder: string) =>
      (await runQualityCommand(folder, 'echo "$PYTHONPATH"', 0, never())).output.trim()
    expect([await pathIn(main.path('../copy')), await pathIn(main.root)]).toEqual([main.path('../copy/src'), ''])
  },
)

test('electron-builder takes a command for one of a pull request, whose builds it uploads nowhere, and yet signs them', async () => {
  const { root, commit } = testRepo({ 'package.json': '{ "devDependencies": { "electron-builder-notarize": "1" } }' })
  const isPullRequest = async () =>
    (await runQualityCommand(root, 'test "$CI$BITRISE_PULL_REQUEST$CSC_FOR_PULL_REQUEST" = 11true', 0, never())).ok
  expect(await isPullRequest()).toBe(false)
  commit({ 'apps/desk/package.json': '{ "devDependencies": { "electron-builder": "^26.0.0" } }' })
  expect(await isPullRequest()).toBe(true)
})

test('a command runs on the Node.js that the user’s shell or nvm chooses for the project', async () => {
  const home = mkdtempSync(join(tmpdir(), 'node-'))
  onTestFinished(() => removeFolder(home))
  onTestFinished(() => void vi.unstubAllEnvs())
  for (const [name, value] of Object.entries({ HOME: home, SHELL: '/bin/bash' })) vi.stubEnv(name, value)
  const put = (path: string, text: string) => {
    mkdirSync(join(home, path, '..'), { recursive: true })
    writeFileSync(join(home, path), text, { mode: 0o755 })
  }
  for (const version of ['14', '16']) put(`${version}/node`, `#!/bin/sh\necho v${version}\n`)
  const use = 'PATH="$HOME/$(cat .nvmrc):$PATH"'
  const answers = async (startFile: string, project = 'project') => {
    put('.bash_profile', startFile)
    const { output } = await runQualityCommand(join(home, project), 'node --version', 0, never())
    return output.trim()
  }
  put('project/package.json', '{}')
  expect(await answers(`PATH="$HOME/16:$PATH"`)).toBe(process.version)
  put('project/.nvmrc', '14')
  expect(await answers(use)).toBe('v14')
  expect(await answers(`nvm() { [ "$1" = use ] && ${use}; }`)).toBe('v14')
  expect(await answers('exit 1')).toBe(process.version)
  // Some systems search their packages for a command that isn't there.
  expect(await answers(`${use}; command_not_found_handle() { touch "$HOME/searched"; }`)).toBe('v14')
  expect(existsSync(join(home, 'searched'))).toBe(false)

  // Any other project has the default one, also when the user changes that later.
  vi.stubEnv('PATH', process.env.PATH)
  const useDefault = 'PATH="$HOME/.nvm/versions/node/$(cat ~/.nvm/alias/default)/bin:$PATH"'
  for (const version of ['v18', 'v22']) put(`.nvm/versions/node/${version}/bin/node`, `#!/bin/sh\necho ${version}\n`)
  put('.nvm/alias/default', 'v18')
  put('.bash_profile', useDefault)
  await platform.prepareEnvironment()
  put('.nvm/alias/default', 'v22')
  put('other/package.json', '{}')
  expect(await answers(useDefault, 'other')).toBe('v22')
})

test.each<Record<string, string>>([{ YELTO_PORT_web: '3000' }, { YELTO_PORT_WEB: '80' }, { YELTO_PORT_WEB: '3000;x' }])(
  'the port %j is refused',
  async (ports) => {
    const started = runQualityCommand(tmpdir(), 'true', 0, never(), [], ports)
    await expect(started).rejects.toThrow('Некорректный runtime-порт')
  },
)

test('of a long output the end is kept, with both streams and no broken letters', async () => {
  const { ok, output } = await run(`head -c 300000 /dev/zero | tr '\\0' x; printf 'конец'; printf 'беда' >&2; exit 3`)
  expect([ok, output.length]).toEqual([false, 64_000])
  expect(output).toMatch(/x(?:конецбеда|бедаконец)$/)
  expect((await run('for i in $(seq 40000); do printf ы; done')).output).toBe('ы'.repeat(40_000))
})

test('the user reads an output without the signs that colour it in a terminal', async () => {
  const { output } = await run(String.raw`printf '\033[1;31mцена\033[0m не та\n'`)
  expect(output).toBe('цена не та\n')
})

test('the words of Windows itself are as readable as those of other programs', async () => {
  const { isWindows } = platform
  onTestFinished(() => void Object.assign(platform, { isWindows }))
  Object.assign(platform, { isWindows: true })
  expect((await run(`printf '\\210\\242\\240\\255\\r\\nМарья\\n'`)).output).toBe('Иван\r\nМарья\n')
})

const isRunning = (program: string) => execFileSync('ps', ['-A', '-o', 'args='], { encoding: 'utf8' }).includes(program)

test('a command ends with all that it started, at its limit and when it is stopped', async () => {
  const sleep = `sleep 611.${process.pid}`
  const limited = await run(`${sleep} & ${sleep}`, 1000)
  expect(limited).toMatchObject({ ok: false, output: '\nПревышено время проверки' })
  const stop = new AbortController()
  const stopped = run(`(setsid ${sleep} &); echo начато; ${sleep}`, 0, stop.signal)
  await vi.waitUntil(() => isRunning(sleep))
  stop.abort()
  expect(await stopped).toMatchObject({ ok: false, output: expect.stringMatching(/\nОстановлено$/) })
  await expect(run('true', 0, stop.signal)).rejects.toThrow('Проверка остановлена')
})

test('a command that is stopped while its environment is made ready does not start', async () => {
  const stop = new AbortController()
  const source = {
    get API_TOKEN() {
      stop.abort()
      return 'ключ'
    },
  }
  const started = runQualityCommand(tmpdir(), 'true', 0, stop.signal, ['API_TOKEN'], {}, source)
  await expect(started).rejects.toThrow('Проверка остановлена')
})

test('a check goes on after the machine has slept for longer than its limit', async () => {
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const checked = run('echo готово', 1_800_000)
  // What came due meanwhile fires as soon as the machine wakes.
  vi.advanceTimersToNextTimer()
  expect(await checked).toMatchObject({ ok: true, output: 'готово\n' })
})

test('a command that leaves a program running ends when it ends itself, and takes that along', async () => {
  const sleep = `sleep 612.${process.pid}`
  expect(await run(`${sleep} & echo готово`, 30_000)).toMatchObject({ ok: true, output: 'готово\n' })
  await vi.waitUntil(() => !isRunning(sleep))
})

test('on Windows the shell fits the command', () => {
  const env = { SystemRoot: 'D:\\Win\\' }
  expect(projectCommandPlan('npm ci && npm test', 'win32', env)).toMatchObject({
    bin: 'D:\\Win\\System32\\cmd.exe',
    args: ['/d', '/s', '/c', '"npm ci && npm test"'],
    verbatim: true,
  })
  const { bin, args } = projectCommandPlan('npm ci\r\n\r\nnpm test', 'win32', {})
  const stop = 'if ($LASTEXITCODE) { exit $LASTEXITCODE }'
  expect(bin).toBe('C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe')
  expect(args.at(-1)?.split('\n')).toEqual(["$ErrorActionPreference='Stop'", 'npm ci', stop, 'npm test', stop])
})

test.each([
  [{ commands: [] }],
  [{ commands: Array(21).fill('true') }],
  [{ commands: ['a\0b'] }],
  [{ timeoutMs: 999 }],
  [{ timeoutMs: 1_800_001 }],
  [{ maxFixAttempts: 1.5 }],
])('the checks %j are refused', (wrong) => {
  const quality = { commands: [' npm test '], timeoutMs: 1000, maxFixAttempts: 10 }
  expect(validateQuality(quality).commands).toEqual(['npm test'])
  expect(() => validateQuality({ ...quality, ...wrong })).toThrow()
})

test.each([
  ['docker exec shop_db pg_isready && npm test', false],
  ['docker compose exec -T -u postgres db psql -c "create database t"; pytest', false],
  ['docker exec db createdb t && docker exec mysql-app pytest', true],
  ['make up && docker compose exec -T app pytest', false],
  ['./vendor/bin/sail test', true],
  ['vendor/bin/sail up -d && vendor/bin/sail test', false],
  ['vendor/bin/sail run --rm laravel.test php artisan test', false],
  ['docker exec app goose up && docker exec app go test ./...', true],
])('whether %s tests code in a container that ran before: %s', (command, expected) => {
  expect(enterOldContainer([command])).toBe(expected)
})

test.each([
  ['docker compose -p check run --rm orders go test ./...', true],
  ['docker-compose up -d --build orders && go test ./e2e/...', true],
  ['docker compose run --rm app tail -f log/test.log', true],
  ['docker compose up -d postgres && go test ./...', false],
  ['docker compose run --rm db psql -c "create database t" && go test ./...', false],
  ['docker compose -p check -f test.yml run --rm orders go test ./...', false],
])('whether %s tests what the Compose file builds: %s', (command, expected) => {
  expect(runByCompose([command])).toBe(expected)
})
