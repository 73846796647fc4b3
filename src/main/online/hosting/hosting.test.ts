import { execFileSync, spawn } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { buffer, text } from 'node:stream/consumers'
import { Parser } from 'tar'
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { folderAt, testRepo } from '#main/base/git/testing'
import { testKeychain } from '#main/base/platform/testing'
import { trustFolder } from '#main/base/trust'
import { hidePrivateIn } from '#main/project/copies'
import { type HostedApp, type HostingServer, hostingAppName, isOutdated, isPaymentPage } from '#shared/online/hosting'
import { platform, shellWord } from '#shared/platform'
import { startCloud } from '../../../../tests/hosting/cloud.ts'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createChecks } from './checks.ts'
import { createCloud } from './cloud/client.ts'
import { createMoney } from './cloud/money.ts'
import { createOverview } from './cloud/overview.ts'
import { createCloudToken } from './cloud/token.ts'
import { CloudError, HostError } from './errors.ts'
import { createJobs } from './jobs.ts'
import { createLink } from './link.ts'
import { machineCommand, machineOutcome } from './machine-command.ts'
import { createOwnServers } from './own-servers.ts'
import { packProject } from './project/archive.ts'
import { collectProject } from './project/collect.ts'
import { parseDotenv } from './project/dotenv.ts'
import { parseIgnore, skipReason } from './project/ignore.ts'
import { hostingRequests } from './requests.ts'
import { createServers } from './servers.ts'
import { createHostingService, type HostingService, type HostingServiceDeps } from './service.ts'
import { armoured, publicFromPrivate, readOrMakeKey } from './ssh/key.ts'
import { parseHostReply } from './ssh/reply.ts'
import { openProject } from './testing.ts'

/** Nobody sits out the pauses between two looks at a server that is still starting. */
vi.mock('node:timers/promises', async (original) => {
  const actual = await original<typeof import('node:timers/promises')>()
  return { ...actual, setTimeout: (ms: number) => actual.setTimeout(Math.min(ms, 20)) }
})

const folder = mkdtempSync(join(tmpdir(), 'hosting-'))
afterAll(() => removeFolder(folder))

function project(files: Record<string, string>) {
  const root = mkdtempSync(join(folder, 'project-'))
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  return root
}

test.each([
  ['Мой Сайт 2024', 'moy-sayt-2024'],
  ['--- !', 'app'],
  [`${'a'.repeat(31)}-b`, 'a'.repeat(31)],
  ['Щука_Ёж', 'schuka-ezh'],
  ['Мой ёж'.normalize('NFD'), 'moy-ezh'],
  ['C:\\Проекты\\Лавка', 'lavka'],
  ['/home/u/.yeltocode/threads/3f2504e0-4f89-41d3-9a0c-0305e82c3301/files', '3f2504e0'],
  ['/home/u/.yeltocode/agents/ag-9b1deb4d/home', 'ag-9b1deb4d'],
])('a folder "%s" becomes the app %s', (name, app) => expect(hostingAppName(name)).toBe(app))

test('the application makes its key once, and never replaces a damaged one', async () => {
  const seed = Buffer.alloc(32)
  const known = 'ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIDtqJ7zOtqQtYqOo0CpvDXNlMhV3HeJDpjrASKGLWdop yeltocode-app'
  const publicKey = Buffer.from(known.split(' ')[1]!, 'base64').subarray(-32)
  expect(armoured(seed, publicKey, 'yeltocode-app').publicKey).toBe(known)
  expect(publicFromPrivate(armoured(seed, publicKey, 'x').privateKey, 'yeltocode-app')).toBe(known)

  const keys = join(folder, 'keys')
  const made = await readOrMakeKey(keys)
  expect(execFileSync('ssh-keygen', ['-y', '-f', made.key], { encoding: 'utf8' }).trim()).toBe(made.publicKey)
  writeFileSync(`${made.key}.pub`, 'ssh-ed25519 AAAA other')
  expect(await readOrMakeKey(keys)).toEqual(made)
  expect(readFileSync(`${made.key}.pub`, 'utf8')).toBe(`${made.publicKey}\n`)
  writeFileSync(made.key, 'garbage')
  await expect(readOrMakeKey(keys)).rejects.toThrow('Ключ хостинга повреждён')
  expect(readFileSync(made.key, 'utf8')).toBe('garbage')
  // As a power cut leaves it.
  writeFileSync(made.key, '')
  const [one, other] = await Promise.all([readOrMakeKey(keys), readOrMakeKey(keys)])
  expect(one).toEqual(other)
})

test.each([
  ['шаг\nYELTO_RESULT {"a":1}\nещё', { ok: true, data: { a: 1 } }],
  [
    'YELTO_RESULT {"a":1}\r\nYELTO_ERROR {"code":"BUSY"}',
    { ok: false, code: 'BUSY', message: 'Ошибка на сервере', log: '' },
  ],
  ['YELTO_RESULT {"a":1}\nYELTO_ERROR {', undefined],
  ['  YELTO_RESULT {}', undefined],
])('the last reply line decides: %j', (output, reply) => expect(parseHostReply(output)).toEqual(reply))

test('a user without sudo is told so, and nothing of a command is lost on the way', async () => {
  const sshBinary = () => join(folder, 'ssh')
  writeFileSync(sshBinary(), '#!/bin/sh\nfor last; do :; done\nprintf %s "$last" | sed "s/^sudo -n//" | sh\n', {
    mode: 0o755,
  })
  const link = createLink({ folder, sshBinary, runtime: () => import('./server/index.ts') })
  const server = { id: 'own:1', host: '10.0.0.1', port: 22, user: 'deploy' } as HostingServer
  expect((await link.raw(server, `echo "it's" '$HOME'`)).stdout).toBe("it's $HOME\n")
  const answer = (text: string) => writeFileSync(sshBinary(), `#!/bin/sh\n${text}\n`)
  answer('echo "sudo: a password is required" >&2; exit 1')
  await expect(link.host(server, ['info'])).rejects.toThrow('Пользователю сервера нужен sudo без пароля')
  answer('echo "sudo: unable to resolve host vps: Name or service not known" >&2; exit 1')
  await expect(link.host(server, ['info'])).rejects.toThrow('yelto-host на сервере не ответил')
  answer('echo "Welcome to vps 12!"; echo 6')
  expect(await link.installedVersion(server)).toBe(6)
  // Windows and macOS have words of their own for a network that is away.
  answer('echo "ssh: connect to host vps port 22: Unknown error" >&2; exit 255')
  await expect(link.host(server, ['info'])).rejects.toThrow('Сервер не отвечает по SSH')
  // The computer has slept meanwhile.
  answer('echo "client_loop: send disconnect: Broken pipe" >&2; exit 255')
  await expect(link.host(server, ['info'])).rejects.toThrow('Связь с сервером прервалась')
  // Whoever takes a rented server off the list deletes it.
  answer('echo "Host key verification failed." >&2; exit 255')
  await expect(link.host(server, ['info'])).rejects.toThrow('удалите его из списка и добавьте снова')
  const rented: HostingServer = { ...server, id: 'cloud:7', source: 'cloud', name: 'vps' }
  await expect(link.host(rented, ['info'])).rejects.toThrow(
    `удалите строку yelto-cloud-7 из файла ${join(folder, 'known_hosts')}`,
  )
})

test('a server can be used whatever shell its user has chosen there, and whatever his start files do', async () => {
  const root = project({ python3: `#!/bin/sh\necho 'YELTO_RESULT {"a":1}'\n`, given: '' })
  chmodSync(join(root, 'python3'), 0o755)
  const sshBinary = () => join(root, 'ssh')
  const begin = (file: string) => {
    const says = `for last; do :; done\nprintf %s "$last" > ${root}/given\nPATH=${root}:$PATH\n${file}\neval "$last"\n`
    writeFileSync(sshBinary(), `#!/bin/sh\n${says}`, { mode: 0o755 })
  }
  const script = {
    RUNTIME_SCRIPT: `touch ${root}/ran\n`,
    RUNTIME_VERSION: 7,
    INSTALL_COMMAND: 'cat; echo YELTO_INSTALLED',
  }
  const link = createLink({ folder: root, sshBinary, runtime: async () => script })
  const server = { id: 'own:1', host: '10.0.0.1', port: 22, user: 'root' } as HostingServer
  begin(`printf '\\033]0;vps\\007'`)
  expect(await link.host(server, ['info'])).toEqual({ a: 1 })
  const signs = `'a\\b'\\''!!\r\n\\\\0041$(c)"`
  expect((await link.raw(server, `printf %s ${shellWord(signs)}`)).stdout).toContain(signs)
  // Between quotes, these have a meaning for fish or tcsh.
  expect(readFileSync(join(root, 'given'), 'utf8')).toMatch(/^sh -c '[^'\\!\n]*' sh '(?:[^'\\!\r\n]|\\0)*'$/)

  for (const shell of ['exec sh', 'sh']) {
    begin(shell)
    await expect(link.ensureScript(server)).rejects.toThrow('запускает другую оболочку')
    expect(existsSync(join(root, 'ran'))).toBe(false)
  }
  begin('')
  await link.ensureScript(server)
})

test('an earlier script that another computer has put on the server is replaced before the next use', async () => {
  const sshBinary = () => join(folder, 'two-computers')
  const runtime = async () => ({ RUNTIME_SCRIPT: '', RUNTIME_VERSION: 7, INSTALL_COMMAND: 'install' })
  const link = createLink({ folder, sshBinary, runtime })
  const server = { id: 'own:1', host: '10.0.0.1', port: 22, user: 'root' } as HostingServer
  const installed = (version: number) => {
    const says = `case "$*" in *install*) echo YELTO_INSTALLED;; *) echo ${version};; esac`
    writeFileSync(sshBinary(), `#!/bin/sh\n${says}\n`, { mode: 0o755 })
  }
  const told: string[] = []
  for (const version of [7, 8, 6]) {
    installed(version)
    await link.installedVersion(server)
    await link.ensureScript(server, (line) => told.push(`${version}: ${line}`))
  }
  expect(told).toEqual(['6: Обновляю yelto-host на сервере...'])
})

test('a command on the machine itself tells its status, whatever it leaves running', async () => {
  const command = machineCommand('(sleep 0.2; echo later) & echo now; exit 3', 9)
  const child = spawn('sh', ['-c', command], { stdio: ['pipe', 'pipe', 'ignore'] })
  const stdout = await text(child.stdout)
  child.stdin.end()
  expect(machineOutcome({ stdout, stderr: '', code: 0 })).toEqual({ output: 'now\nlater\n', exitCode: 3 })
})

test('what is known of an app is doubted after each change, and kept while Docker itself is away', async () => {
  const checks = createChecks({ runtime: async () => ({ RUNTIME_VERSION: 1 }) } as never)
  const server = { id: 'own:1' } as HostingServer
  const known = () => [checks.of('own:1').apps.length, isOutdated(checks.of('own:1').runtime)]
  await checks.noteInfo(server, 1, { ready: true, apps: [{ name: 'bot' }] })
  expect(known()).toEqual([1, false])
  checks.noteApp(server, { name: 'bot', state: 'running' } as HostedApp)
  expect(known()).toEqual([1, true])
  await checks.noteInfo(server, 1, { ready: false, docker: false, apps: [] })
  expect(known()).toEqual([1, false])
})

test('an answer from before a change does not undo it', async () => {
  const server = { id: 'own:1', host: '10.0.0.1' } as HostingServer
  const info = { ready: true, apps: [{ name: 'bot', state: 'running' }, { name: 'old' }] }
  let meanwhile = () => {}
  const host = async () => {
    meanwhile()
    return info
  }
  const checks = createChecks({
    runtime: async () => ({ RUNTIME_VERSION: 1 }),
    installedVersion: async () => 1,
    host,
  } as never)
  await checks.run(server)
  meanwhile = () => {
    checks.noteApp(server, { name: 'bot', state: 'stopped' } as HostedApp)
    checks.forgetApp(server, 'old')
  }
  await checks.run(server)
  expect(checks.of('own:1').apps).toEqual([{ name: 'bot', state: 'stopped' }])
  meanwhile = () => {}
  await checks.run(server)
  expect(checks.of('own:1').apps).toHaveLength(2)
})

test('a page hears of each line once, however fast a build prints them', () => {
  vi.useFakeTimers()
  const told: (string | undefined)[] = []
  const jobs = createJobs(({ line, state }) => told.push(line ?? state))
  const job = jobs.start({ kind: 'prepare', serverId: 's' })
  for (const line of ['a', '\x1b[31mb\r']) jobs.line(job, line)
  vi.advanceTimersByTime(50)
  jobs.line(job, 'c')
  const [listed] = jobs.newest(1)
  jobs.line(job, 'd')
  jobs.finish(job)
  vi.runAllTimers()
  vi.useRealTimers()
  expect(told).toEqual(['running', 'a\nb', 'c', 'd', 'done'])
  expect(listed).toMatchObject({ lines: ['a', 'b', 'c'], state: 'running' })
  // Only what is being published is lost when the application ends.
  for (const kind of ['prepare', 'deploy'] as const) jobs.start({ kind, serverId: 's', app: kind })
  expect(jobs.publishing()).toEqual(['deploy'])
})

/** Reaches its servers by a script that stands in for ssh. */
const serviceWith = (deps: Partial<HostingServiceDeps> & Pick<HostingServiceDeps, 'folder' | 'cloud' | 'sshBinary'>) =>
  createHostingService({
    paymentHosts: [],
    addressDomain: 'apps.example',
    tls: '',
    mirror: '',
    runtime: () => import('./server/index.ts'),
    openProject: () => Promise.reject(new Error('not here')),
    emit() {},
    openUrl() {},
    ...deps,
  })

test('a rented server is waited for while it starts, and is ready also when the cloud does not answer just then', async () => {
  const ssh = join(folder, 'ready-ssh')
  const { RUNTIME_VERSION: version } = await import('./server/index.ts')
  const apps = [{ name: 'of an earlier script' }]
  const info = JSON.stringify({ version, ready: true, domain: '10-0-0-1.apps.example', apps })
  // The machine is still starting when the cloud calls it active.
  const starting = 'if [ ! -e "$0.on" ]; then touch "$0.on"; echo "connect: Connection refused" >&2; exit 255; fi'
  const says = `case "$*" in *VERSION*) echo ${version};; *) echo 'YELTO_RESULT ${info}';; esac`
  writeFileSync(ssh, `#!/bin/sh\n${starting}\n${says}\n`, { mode: 0o755 })
  const services = [{ id: '1', hostname: 'vps', ipv4: '10.0.0.1', status: 'active' }]
  const cloud = vi.fn().mockResolvedValueOnce({ services }).mockRejectedValue(new Error('нет связи'))
  const told: string[] = []
  const service: HostingService = serviceWith({
    folder: join(folder, 'ready'),
    cloud,
    sshBinary: () => ssh,
    emit({ state, line }) {
      // Lines that follow each other closely come together.
      told.push(...(line?.split('\n') ?? [state]))
      // Has the cloud asked again.
      service.server('cloud:unknown').catch(() => {})
    },
  })
  expect(await service.prepare('cloud:1')).toMatchObject({
    runtime: { state: 'ready' },
    apps: [{ domains: [], addons: [] }],
  })
  const lines = ['Сервер ещё запускается. Жду, когда он ответит...', 'Сервер готов к публикации приложений']
  expect(told).toEqual(['running', ...lines, 'done'])
})

test('a rented server that refuses this computer is waited for only by whoever has just ordered it', async () => {
  const own = mkdtempSync(join(folder, 'refused-'))
  const { RUNTIME_VERSION: version } = await import('./server/index.ts')
  const info = JSON.stringify({ version, ready: true, domain: '10-0-0-1.apps.example', apps: [] })
  const ssh = join(own, 'ssh')
  const refuses = `echo x >>"$0.$1"; if [ $(wc -l <"$0.$1") -lt 4 ]; then echo "Permission denied" >&2; exit 255; fi`
  const says = `case "$*" in *VERSION*) echo ${version};; *) echo 'YELTO_RESULT ${info}';; esac`
  writeFileSync(ssh, `#!/bin/sh\n${refuses}\n${says}\n`, { mode: 0o755 })
  const tries = () => readFileSync(`${ssh}.-F`, 'utf8').length / 2
  const services = [{ id: '1', hostname: 'shop', ipv4: '10.0.0.1', status: 'active' }]
  const answers: Record<string, unknown> = { '/v1/quotes': { id: 'q' }, '/v1/orders/checkout': { kind: 'order' } }
  const cloud = async (path: string) => answers[path] ?? { services }
  const service = serviceWith({ folder: own, cloud: cloud as never, sshBinary: () => ssh })
  await expect(service.prepare('cloud:1')).rejects.toThrow(/заказали его с другого.* Сам сервер не удаляйте/)
  expect(tries()).toBe(1)
  await service.money.order({ planId: 'p', billingMode: 'monthly', location: 'de', hostname: 'Shop' })
  expect(await service.prepare('cloud:1')).toMatchObject({ runtime: { state: 'ready' } })
})

test.each([
  ['203.0.113.9', '203-0-113-7.apps.example', 'setup --domain 203-0-113-9.apps.example'],
  // The server has both addresses.
  ['203.0.113.9', '203-0-113-8.apps.example', ''],
  ['203.0.113.9', 'apps.mine.example', ''],
  ['10.0.0.1', '203-0-113-7.apps.example', ''],
  ['2a00::1', '203-0-113-7.apps.example', ''],
])('an own server at %s with the domain %s gets: %s', async (host, domain, expected) => {
  const own = mkdtempSync(join(folder, 'moved-'))
  const { RUNTIME_VERSION: version } = await import('./server/index.ts')
  const info = JSON.stringify({ version, ready: true, domain, apps: [] })
  const answers = [
    '*203.0.113.7*) echo "Host key verification failed." >&2; exit 255;;',
    `*VERSION*) echo ${version};;`,
    `*setup*) for last; do :; done; printf %s "$last" >"$0.setup"; echo 'YELTO_RESULT {}';;`,
    `*) echo 'YELTO_RESULT ${info}';;`,
  ]
  const ssh = join(own, 'ssh')
  writeFileSync(ssh, `#!/bin/sh\ncase "$*" in ${answers.join('\n')} esac\n`, { mode: 0o755 })
  const cloud = () => Promise.reject(new CloudError('SIGNED_OUT', 'Войдите'))
  const startService = () => serviceWith({ folder: own, cloud, sshBinary: () => ssh })
  const service = startService()
  const { id } = await service.addOwnServer({ name: 'vps', host })
  // In the next run of the application nobody has looked at the server yet.
  for (const run of [service, startService()]) {
    await run.prepare(id)
    const asked = existsSync(`${ssh}.setup`) ? readFileSync(`${ssh}.setup`, 'utf8').replace(/\\0047|'/g, '') : ''
    expect(asked.trim().replace(/.*(?=setup)/, '')).toBe(expected)
  }
})

test('what is published is the project as it is once a new server is ready', async () => {
  const own = mkdtempSync(join(folder, 'new-'))
  const root = project({ 'a.html': '', 'index.html': '', 'notes.txt': '', '.env': 'A=1\n' })
  const { RUNTIME_VERSION: version } = await import('./server/index.ts')
  const info = JSON.stringify({ version, ready: false, apps: [] })
  const meanwhile = 'rm a.html; echo >b.html; echo notes.txt >.yeltoignore; echo B=2 >>.env'
  const answers = [
    `*VERSION*) echo ${version};;`,
    `*info*) echo 'YELTO_RESULT ${info}';;`,
    `*setup*) cd '${root}'; ${meanwhile}; echo 'YELTO_RESULT {}';;`,
    `*deploy*) tar -tz >"$0.sent"; echo 'YELTO_RESULT {}';;`,
    "*) echo 'YELTO_RESULT {}';;",
  ]
  const ssh = join(own, 'ssh')
  writeFileSync(ssh, `#!/bin/sh\ncase "$*" in ${answers.join('\n')} esac\n`, { mode: 0o755 })
  const lines: string[] = []
  const service = serviceWith({
    folder: own,
    cloud: () => Promise.reject(new CloudError('SIGNED_OUT', 'Войдите')),
    sshBinary: () => ssh,
    openProject,
    emit: ({ line }) => lines.push(...(line?.split('\n') ?? [])),
  })
  const { id } = await service.addOwnServer({ name: 'vps', host: '10.0.0.1' })
  expect(await service.deploy({ serverId: id, root, name: 'shop' })).toMatchObject({ files: 3, envKeys: ['A', 'B'] })
  expect(readFileSync(`${ssh}.sent`, 'utf8')).toBe('.yeltoignore\nb.html\nindex.html\n')
  expect(lines.filter((line) => line.startsWith('Файлов'))).toEqual(['Файлов: 3, 0 КБ', 'Файлов: 3, 1 КБ'])
})

test.each([
  ['dist/a.js', true, 'junk'],
  ['dist/a.js', false, undefined],
  ['dist', true, undefined],
  ['.env.example', false, undefined],
  ['.env.staging', false, 'env'],
  ['.env copy', false, 'env'],
  ['prod.env', false, 'secret'],
  ['src/node_modules/pkg/readme.md', false, 'junk'],
  ['keys/ID_RSA', false, 'secret'],
  ['service-account-x.json', false, 'secret'],
  ['android/app/debug.keystore', false, 'secret'],
  ['client_secret_12.apps.googleusercontent.com.json', false, 'secret'],
  ['api/shop-firebase-adminsdk-x1.json', false, 'secret'],
])('%s (built anew: %s) is %s', (path, rebuilds, reason) => expect(skipReason(path, rebuilds, [])).toBe(reason))

test.each([
  ['/build', ['build', 'build/x'], ['src/build']],
  ['logs/', ['logs/a', 'x/logs/a'], ['logs']],
  ['*.log', ['a.log', 'x/a.log'], ['a.logs']],
  ['!keep.txt', [], ['keep.txt']],
  ['a/**/b', ['a/x/y/b'], ['x/a/y/b']],
])('the ignore rule %s', (rule, ignored, sent) => {
  const [match = /$^/] = parseIgnore(rule)
  expect([...ignored, ...sent].filter((path) => match.test(path))).toEqual(ignored)
  expect(
    parseIgnore('/x\ny', 'sub').map((nested) => ['sub/x', 'sub/z/y', 'x'].filter((path) => nested.test(path))),
  ).toEqual([['sub/x'], ['sub/z/y']])
})

test('variables as a file gives them', () => {
  const skipped: string[] = []
  const text = [
    '# note',
    'export A=1 # note',
    'JSON="{\\"a\\":1}"',
    "B='x # y' tail",
    'KEY="one',
    'two"',
    String.raw`PEM="-----BEGIN\nMII=\r\n"`,
    String.raw`RAW='a\nb'`,
    'C=2',
    'COLOUR=#fff',
    'EMPTY= # note',
    'OPEN="never',
    'C=3',
  ].join('\n')
  expect(Object.fromEntries(parseDotenv(text, skipped))).toEqual({
    A: '1',
    JSON: '{"a":1}',
    B: 'x # y',
    KEY: 'one\ntwo',
    PEM: '-----BEGIN\nMII=\n',
    RAW: String.raw`a\nb`,
    C: '3',
    COLOUR: '#fff',
    EMPTY: '',
  })
  expect(skipped).toEqual(['OPEN'])
})

test('a variable that is too long for a server stays at home, and so does what names it', async () => {
  const long = 'x'.repeat(32_769)
  const root = project({
    'index.html': '',
    '.env': 'LONG=dev\nNAMES=$LONG\nSHORT=1',
    '.env.production': `LONG=${long}\nWIDE=${'ы'.repeat(32_768)}`,
    '.env.local': `SHORT=${long}`,
  })
  expect(await collectProject(root)).toMatchObject({ env: { SHORT: '1' }, envSkipped: ['LONG', 'NAMES', 'WIDE'] })
})

test('variables that name others arrive as frameworks read them, and passwords as they are', async () => {
  const root = project({
    'index.html': '',
    '.env': [
      'API=https://dev.example',
      `URL=$\{API}/v1`,
      'DEEP="$URL/x"',
      `QUOTED='$\{API}'`,
      `PASSWORD=pa$word$\{1}`,
      String.raw`ESCAPED=a\$API`,
      'ROUND=$ROUND',
      'EMPTY=',
      `HALF=${'x'.repeat(20_000)}`,
      'WHOLE=$HALF$HALF',
    ].join('\n'),
    '.env.production': 'API=https://example.org',
    '.env.local': 'EMPTY=http://localhost\nAPI=http://localhost',
  })
  const { env, envSkipped } = await collectProject(root)
  expect(env).toMatchObject({
    URL: 'https://example.org/v1',
    DEEP: 'https://example.org/v1/x',
    QUOTED: `$\{API}`,
    PASSWORD: `pa$word$\{1}`,
    ESCAPED: 'a$API',
    ROUND: '$ROUND',
    EMPTY: '',
  })
  expect(envSkipped).toEqual(['WHOLE'])
})

test.each([
  ['of Laravel', 'composer.json', 'APP_ENV=local\nAPP_DEBUG=true', { APP_ENV: 'production', APP_DEBUG: 'false' }],
  ['of Symfony', 'composer.json', 'APP_ENV=dev\nAPP_DEBUG=1', { APP_ENV: 'prod', APP_DEBUG: '0' }],
  [
    'that knows its own environments',
    'go.mod',
    'APP_ENV=local\nRAILS_ENV=test',
    { APP_ENV: 'local', RAILS_ENV: 'test' },
  ],
  ['of CodeIgniter', 'spark', 'CI_ENVIRONMENT = development', { CI_ENVIRONMENT: 'production' }],
  ['of Flask', 'app.py', 'FLASK_DEBUG=True', { FLASK_DEBUG: 'false' }],
])('strangers do not get the version for development of a site %s', async (_, file, variables, env) => {
  const sent = await collectProject(project({ [file]: 'x', '.env': variables }))
  expect(sent.env).toEqual(env)
  const replaced = Object.entries(env).filter(([name, value]) => !variables.includes(`${name}=${value}`))
  // Who publishes reads what the site has got in place of his own values.
  expect(sent.envSkipped).toEqual(replaced.map(([name, value]) => `${name} (режим разработки, вместо него ${value})`))
})

test('the secrets of a Streamlit application travel as those of .env do, also from an agent’s copy', async () => {
  const file = '.streamlit/secrets.toml'
  const files = { 'app.py': 'x', '.gitignore': file }
  const { root, write } = testRepo(files)
  write({ [file]: 'api_key = "x"' })
  for (const folder of [root, project(files)]) {
    const bundle = await collectProject(folder, root)
    expect(bundle).toMatchObject({ files: ['.gitignore', file, 'app.py'], secret: new Set([file]) })
    const packed = project({ 'out.tgz': '' })
    writeFileSync(join(packed, 'out.tgz'), await buffer(packProject(bundle)))
    expect(`${execFileSync('tar', ['xzOf', 'out.tgz', file], { cwd: packed })}`).toBe('api_key = "x"')
    const without = await collectProject(folder, root, false)
    expect(without).toMatchObject({ files: ['.gitignore', 'app.py'], left: [expect.stringContaining(file)] })
  }
  write({ '.yeltoignore': 'secrets.toml' })
  expect((await collectProject(root)).files).not.toContain(file)
})

test('who keeps variables in the folder of his server reads that they stay at home', async () => {
  const origin = project({ 'server/.env': 'STRIPE_KEY=sk_live\nPORT=3000' })
  const files = {
    '.env': 'PORT=3000\nNODE_ENV=development',
    '.gitignore': '.env',
    'client/package.json': '{}',
    'client/.env.production': 'PORT=3000\nNODE_ENV=development',
    'server/package.json': '{}',
    'docs/.env': 'OTHER=1',
  }
  const told = ['NODE_ENV (режим разработки)', 'все из server/.env (берутся только из .env в корне проекта)']
  // An agent's copy has none of these files.
  expect(await collectProject(project(files), origin)).toMatchObject({ env: { PORT: '3000' }, envSkipped: told })
  const whole = project({ ...files, 'server/.env': 'STRIPE_KEY=sk_live' })
  execFileSync('git', ['init', '-q', whole])
  expect((await collectProject(whole)).envSkipped).toEqual(told)
})

const LONG_NAME = `очень/${'длинная папка/'.repeat(9)}имя.txt`

test.each([true, false])('what leaves the machine (in a repository: %s)', async (inRepository) => {
  const root = project({
    'index.html': 'v1',
    '@odd name.txt': 'x',
    '.env': 'TOKEN=abc\nKEY="a\nb"\nNODE_ENV=development\nHOST=localhost',
    '.env.local': 'TOKEN=other\nMORE=1',
    '.env.example': 'TOKEN=',
    id_rsa: 'secret',
    'node_modules/x/a.js': 'x',
    'a.log': 'x',
    '.gitignore': '*.log',
    'drafts/a.txt': 'x',
    [LONG_NAME]: 'x'.repeat(300_000),
    '.yeltoignore': 'drafts/',
  })
  symlinkSync('/etc/passwd', join(root, 'link'))
  if (inRepository) execFileSync('git', ['init', '-q', root])
  const bundle = await collectProject(root)
  expect(bundle.files).toEqual(['.env.example', '.gitignore', '.yeltoignore', '@odd name.txt', 'index.html', LONG_NAME])
  expect(bundle).toMatchObject({
    env: { TOKEN: 'abc', KEY: 'a\nb', MORE: '1' },
    envFiles: ['.env', '.env.local'],
    envSkipped: ['NODE_ENV (режим разработки)', 'HOST (адрес вашего компьютера)'],
    skipped: { env: 2, secret: 1 },
  })
  const archive = join(root, 'out.tgz')
  writeFileSync(archive, await buffer(packProject(bundle)))
  // A file that has become a link since.
  await expect(buffer(packProject({ root, files: ['link'] }))).rejects.toThrow(`ссылки ведут по кругу: ${root}/link`)
  const unpacked = project({})
  execFileSync('tar', ['xzf', archive, '-C', unpacked])
  const kept = readdirSync(unpacked, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  expect(kept).toHaveLength(bundle.files.length)
  for (const path of bundle.files) expect(readFileSync(join(unpacked, path))).toEqual(readFileSync(join(root, path)))
})

test.each([
  [true, ['0755', '0755']],
  [false, ['0644', '0755']],
])('a script of the project can run on the server (sent from Windows: %s)', async (isWindows, expected) => {
  const root = project({ 'a.txt': '', gradlew: '' })
  chmodSync(join(root, 'a.txt'), 0o644)
  chmodSync(join(root, 'gradlew'), 0o755)
  const before = platform.isWindows
  onTestFinished(() => void Object.assign(platform, { isWindows: before }))
  Object.assign(platform, { isWindows })
  const modes: string[] = []
  const list = new Parser({
    onReadEntry(entry) {
      modes.push(`0${entry.mode?.toString(8)}`)
      entry.resume()
    },
  })
  list.end(await buffer(packProject({ root, files: ['a.txt', 'gradlew'] })))
  await expect.poll(() => modes).toEqual(expected)
})

test('a folder that stays at home as if it were built anew is told when the project has committed files there', async () => {
  const { root, write } = testRepo({
    'package.json': '{"scripts": {"build": "node build/build.js"}}',
    'build/build.js': '',
    'app/coverage/page.tsx': '',
    'out/notes.md': '',
    '.idea/x.xml': '',
    '.yeltoignore': 'out/',
  })
  write({ 'dist/made.js': '' })
  expect(await collectProject(root)).toMatchObject({
    files: ['.yeltoignore', 'package.json'],
    doubtful: ['app/coverage', 'build'],
  })
})

test('a home folder is never published as a whole, nor is one in which all kinds of files gather', async () => {
  const home = project({ 'index.html': '', 'Documents/index.html': '', 'Documents/паспорт.pdf': '' })
  vi.stubEnv('HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  await expect(collectProject(home)).rejects.toThrow('домашняя папка')
  await expect(collectProject(join(home, 'Documents'))).rejects.toThrow('«Документы»')
})

test('no link of a stranger’s project takes other files along, until the user trusts it', async () => {
  const { root, home, path } = testRepo({ 'a.txt': '', 'keys/notes.md': '' })
  folderAt(home).write({ 'private/notes.md': 'SECRET', credentials: 'KEY=SECRET', '.aws/credentials': 'SECRET' })
  removeFolder(path('keys'))
  symlinkSync('../private', path('keys'))
  symlinkSync('../.aws', path('cloud'))
  symlinkSync('../credentials', path('.env'))
  expect(await collectProject(root)).toMatchObject({
    files: ['a.txt'],
    env: {},
    envSkipped: ['все из .env (ссылка за пределы проекта)'],
    skippedPaths: [
      '.env (env)',
      ...['cloud', 'keys', 'keys/notes.md'].map((path) => `${path} (ссылка за пределы проекта)`),
    ],
  })
  await trustFolder(root)
  expect(await collectProject(root)).toMatchObject({
    files: ['a.txt', 'keys/notes.md'],
    env: { KEY: 'SECRET' },
    left: ['cloud (ссылка на то, что не отправляется)'],
  })
})

test('a submodule, a repository inside the project and what links lead to are sent, and what is not is told', async () => {
  const theme = testRepo({ 'theme.css': 'x', 'build.log': 'x', '.gitignore': '*.log' })
  const { root, path, git, write } = testRepo({ 'index.html': '', 'assets/logo.png': 'logo', 'assets/app.key': 'x' })
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', theme.root, 'theme')
  write({ 'api/server.js': 'x', '.env': 'A=1', '.gitignore': 'data/', 'data/x.db': 'x', 'node_modules/x.js': 'x' })
  execFileSync('git', ['init', '-q', path('api')])
  execFileSync('git', ['init', '-q', path('later')])
  const links = {
    static: 'assets',
    'logo.png': 'assets/logo.png',
    settings: '.env',
    circle: '.',
    lost: 'nowhere',
    stored: 'data',
    'x.js': 'node_modules/x.js',
  }
  for (const [name, target] of Object.entries(links)) symlinkSync(target, path(name))
  const bundle = await collectProject(root)
  expect(bundle.files).toEqual([
    '.gitignore',
    '.gitmodules',
    'api/server.js',
    'assets/logo.png',
    'index.html',
    'logo.png',
    'static/logo.png',
    'theme/.gitignore',
    'theme/theme.css',
  ])
  expect(bundle.left).toEqual([
    'assets/app.key (похож на ключ или пароль)',
    'circle (ссылка по кругу)',
    'later (пустой подмодуль)',
    'lost (ссылка в никуда)',
    'static/app.key (похож на ключ или пароль)',
    'stored (ссылка на то, что не отправляется)',
    'x.js (ссылка на то, что не отправляется)',
  ])
  const unpacked = project({ 'out.tgz': '' })
  writeFileSync(join(unpacked, 'out.tgz'), await buffer(packProject(bundle)))
  execFileSync('tar', ['xzf', 'out.tgz'], { cwd: unpacked })
  expect(readFileSync(join(unpacked, 'static/logo.png'), 'utf8')).toBe('logo')
})

test('a site that its developer has built himself is sent, though the application hides it from git', async () => {
  const { root, write, git } = testRepo({ 'hugo.toml': '', 'yelto.json': '{"root": "public"}' })
  write({ 'public/index.html': '', 'blog/_site/index.html': '' })
  await hidePrivateIn(root)
  expect(git('status', '--porcelain')).toBe('')
  const sent = async () => (await collectProject(root)).files
  expect(await sent()).toEqual(['blog/_site/index.html', 'hugo.toml', 'public/index.html', 'yelto.json'])
  write({ '.gitignore': '_site' })
  expect(await sent()).toEqual(['.gitignore', 'hugo.toml', 'public/index.html', 'yelto.json'])
})

test('what is hidden from agents alone is sent or told, as before their first copy', async () => {
  const { root, path, write, git } = testRepo({ 'bot/main.py': '' })
  write({
    'bot/service_account.json': '{}',
    'bot/wp-config.php': "define('DB_PASSWORD', 'Zima2024');",
    'bot/[1] token.txt': 'x',
    'bot/old_token.txt': 'x',
    'bot/mine_secret.txt': 'x',
    'bot/credentials.json': '{}',
    'bot/CLAUDE.local.md': 'x',
    'bot/shop.db': 'SQLite format 3\0',
    'bot/shop.db-wal': 'x',
    'token.json': '{}',
  })
  chmodSync(path('bot/main.py'), 0o600)
  const sent = ['[1] token.txt', 'main.py', 'service_account.json', 'shop.db', 'shop.db-wal', 'wp-config.php']
  await hidePrivateIn(root)
  expect(git('status', '--porcelain')).toBe('?? bot/shop.db')
  rmSync(path('bot/old_token.txt'))
  write({ 'bot/.gitignore': 'mine*' })
  expect(await collectProject(path('bot'))).toMatchObject({
    files: ['.gitignore', ...sent],
    left: ['credentials.json (похож на ключ или пароль)'],
  })
  const bundle = await collectProject(root)
  expect(bundle.files).toEqual(['.gitignore', ...sent].map((name) => `bot/${name}`).concat('token.json'))
  const secret: string[] = []
  const list = new Parser({
    onReadEntry(entry) {
      if (!((entry.mode ?? 0) & 0o004)) secret.push(entry.path)
      entry.resume()
    },
  })
  list.end(await buffer(packProject(bundle)))
  // A site shows them to nobody.
  const hidden = sent.filter((name) => name !== 'main.py' && name !== 'shop.db')
  await expect.poll(() => secret).toEqual([...hidden.map((name) => `bot/${name}`), 'token.json'])
})

test.each([
  ['public/', ['index.html', 'posts/new.html']],
  ['public/*\n!public/.gitkeep', ['index.html', 'posts/new.html']],
  ['public/posts/', ['index.html']],
  ['public/*\n!public/index.html', ['index.html']],
  ['*.html', ['index.html']],
])('what is sent of a site whose first build git tracks, when the project now ignores %j', async (rules, files) => {
  const { path, write } = testRepo({ 'public/index.html': 'first', 'config.toml': '' })
  write({ '.gitignore': rules, 'public/index.html': 'second', 'public/posts/new.html': '' })
  expect((await collectProject(path('public'))).files).toEqual(files)
})

test('two processes add their servers to one list, and a damaged list is kept aside', async () => {
  const path = join(folder, 'own', 'servers.json')
  const entry = (host: string) => ({ id: `own:${host}`, name: host, host, port: 22, user: 'root', addedAt: 1 })
  const [one, other] = [createOwnServers(path), createOwnServers(path)]
  await Promise.all([
    one.change((servers) => [...servers, entry('a')]),
    other.change((servers) => [...servers, entry('b')]),
  ])
  expect((await one.list()).map(({ host }) => host).sort()).toEqual(['a', 'b'])
  writeFileSync(path, '{')
  rmSync(`${path}.bak`, { force: true })
  await createOwnServers(path).change((servers) => [...servers, entry('c')])
  expect(readdirSync(dirname(path)).some((name) => name.includes('.broken-'))).toBe(true)
})

let cloud: Awaited<ReturnType<typeof startCloud>>
beforeEach(async () => {
  cloud = await startCloud()
})
afterEach(() => cloud.close())

function rentWith(account = { email: 'Anna@example.org' }, address = cloud.address) {
  const opened: string[] = []
  const own = mkdtempSync(join(folder, 'cloud-'))
  const access = {
    prefix: 'ylt_',
    passes: `${cloud.address}/account`,
    folder: own,
    keychain: testKeychain(),
    account: { getAccount: async () => account, readSession: async () => ({ token: 'session', account }) },
  }
  const client = createCloud({ address, fixedToken: '', ...access })
  const overview = createOverview(client.cloud)
  const openUrl = (page: string) => opened.push(page)
  const publicKey = async () => 'ssh-ed25519 AAAA'
  const money = createMoney({ cloud: client.cloud, overview, openUrl, publicKey, paymentHosts: ['pay.example.org'] })
  return { ...client, overview, money, opened, folder: own, access }
}

const order = { planId: 'p1', billingMode: 'monthly', location: 'de', hostname: 'yelto-apps' } as const
const checkouts = () => cloud.calls.filter(({ path }) => path === '/v1/orders/checkout')

test('a lost answer never pays twice', async () => {
  cloud.rent('yelto-apps')
  const { money } = rentWith()
  cloud.loseAnswers(2)
  const made = await money.order(order)
  // Both tries had one key, and the server that was there before was not taken for the new one.
  expect(new Set(checkouts().map(({ key }) => key)).size).toBe(1)
  expect(cloud.services).toHaveLength(2)
  expect(made).toEqual({ kind: 'order', serviceId: cloud.services[1]!.id })
})

test('a server that was made while the cloud failed is not taken for one that was never ordered', async () => {
  const unavailable = new CloudError('UNAVAILABLE', 'Облако не отвечает')
  const cloud = vi
    .fn()
    .mockResolvedValueOnce({ services: [] })
    .mockRejectedValueOnce(unavailable)
    .mockResolvedValueOnce({ id: 'quote' })
    .mockRejectedValueOnce(unavailable)
    .mockResolvedValueOnce({ services: [{ id: '1', hostname: order.hostname, status: 'active' }] })
  const overview = createOverview(cloud)
  await overview.load()
  const rest = { publicKey: async () => '', openUrl() {}, paymentHosts: [] }
  await expect(createMoney({ cloud, overview, ...rest }).order(order)).rejects.toBe(unavailable)
  expect(cloud).toHaveBeenCalledTimes(5)
})

test('an order that failed is the same order when it is repeated', async () => {
  cloud.setMoney(0)
  const { money, opened } = rentWith()
  cloud.loseAnswers(2)
  await expect(money.order(order)).rejects.toThrow('Облако YeltoCode не отвечает')
  const again = await money.order(order)
  expect(again).toMatchObject({ kind: 'payment', amount: 50_000 })
  expect(opened).toEqual([(again as { confirmationUrl: string }).confirmationUrl])
  expect(cloud.payments.size).toBe(1)
  expect(new Set(checkouts().map(({ body }) => body.quoteId)).size).toBe(1)
})

test('the next account neither sees the servers of the former one nor goes on with its order', async () => {
  cloud.rent('vps')
  cloud.setMoney(0)
  const { money, overview } = rentWith()
  cloud.loseAnswers(2)
  await expect(money.order(order)).rejects.toThrow('Облако YeltoCode не отвечает')
  expect(overview.value()?.services).toHaveLength(1)
  money.forget()
  overview.forget()
  expect(overview.value()).toBeUndefined()
  await money.order(order)
  expect(new Set(checkouts().map(({ key, body }) => `${key} ${body.quoteId}`)).size).toBe(2)
})

test('a refused token is made anew once, and lies sealed on disk until the sign-out', async () => {
  const { cloud: ask, forgetToken, folder: own } = rentWith()
  await ask('/v1/catalog')
  cloud.revoke()
  await ask('/v1/catalog')
  expect(cloud.calls).toHaveLength(3)
  expect(readFileSync(join(own, 'cloud-token.bin'), 'latin1')).not.toContain('ylt_')
  await forgetToken()
  expect(readdirSync(own)).toEqual([])
  expect(cloud.calls.at(-1)).toMatchObject({ method: 'DELETE' })
})

test('a token is renewed once, however many requests were refused with it', async () => {
  const tokens = createCloudToken(rentWith().access)
  const former = await tokens.current()
  await tokens.refused(former)
  const renewed = await tokens.current()
  await tokens.refused(former)
  expect([await tokens.current(), renewed === former]).toEqual([renewed, false])
})

test('without a keyring no token is made, which could not be kept', async () => {
  const { access } = rentWith()
  const readSession = vi.fn(access.account.readSession)
  const keychain = { ...access.keychain, available: () => false }
  const tokens = createCloudToken({ ...access, keychain, account: { ...access.account, readSession } })
  await expect(tokens.current()).rejects.toThrow()
  expect(readSession).not.toHaveBeenCalled()
})

test('a cloud that fails or hangs takes no server away, and one that the user has left does', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const refusal = (code: string) => Promise.reject(new CloudError(code, code))
  const answers = [
    async () => ({ services: [{ id: '1', status: 'active' }] }),
    () => refusal('UNAVAILABLE'),
    () => new Promise(() => {}),
  ]
  const overview = createOverview(() => answers.shift()!())
  for (const state of ['ok', 'unavailable', 'unavailable']) {
    const loading = overview.load(true)
    await vi.advanceTimersByTimeAsync(4000)
    await loading
    expect([overview.state().state, overview.value()?.services.length]).toEqual([state, 1])
  }
  const left = createOverview(() => refusal('SIGNED_OUT'))
  await left.load()
  expect([left.state().state, left.value()]).toEqual(['signed-out', undefined])
})

test('the project of a rented server that can not be seen goes to no other one', async () => {
  const own = join(folder, 'one-of-two')
  const mine = { id: 'own:1', name: 'mine', host: '10.0.0.2', port: 22, user: 'root', addedAt: 1 }
  await createOwnServers(join(own, 'servers.json')).change(() => [mine])
  const answers = [[{ id: '1', hostname: 'vps', ipv4: '10.0.0.1', status: 'active' }], []]
  const overview = createOverview(async () => ({ services: answers.shift() }))
  const checks = { of: () => ({ runtime: { state: 'unknown' }, apps: [] }) }
  const rest = { cloud: vi.fn(), link: {} as never, domainOfAddress: () => null }
  const servers = createServers({ folder: own, overview, checks: checks as never, ...rest })
  await overview.load()
  expect(await servers.servers()).toHaveLength(2)
  await overview.load(true)
  await expect(servers.pickServer()).rejects.toThrow('Сервер vps сейчас недоступен')
  expect(await servers.pickServer('mine')).toMatchObject({ id: 'own:1' })
  // It was somebody else's.
  servers.forgetRented()
  expect(await servers.pickServer()).toMatchObject({ id: 'own:1' })
})

test('of two servers with one name only the id tells which is meant, also while one of them has no address', async () => {
  const own = join(folder, 'namesakes')
  const mine = { id: 'own:1', name: 'VPS', host: '10.0.0.2', port: 22, user: 'root', addedAt: 1 }
  await createOwnServers(join(own, 'servers.json')).change(() => [mine])
  const overview = createOverview(async () => ({ services: [{ id: '1', hostname: 'vps', status: 'pending' }] }))
  const checks = { of: () => ({ runtime: { state: 'unknown' }, apps: [] }) }
  const rest = { cloud: vi.fn(), link: {} as never, domainOfAddress: () => null }
  const servers = createServers({ folder: own, overview, checks: checks as never, ...rest })
  await expect(servers.pickServer('vps')).rejects.toThrow('id нужного: vps [cloud:1], VPS [own:1]')
  for (const hint of ['own:1', '10.0.0.2']) expect(await servers.pickServer(hint)).toMatchObject({ id: 'own:1' })
  await expect(servers.pickServer('cloud:1')).rejects.toThrow('Сервер «cloud:1» не найден. Доступны: VPS')
})

test('what the cloud said before a change is asked again', async () => {
  const answers = ['before', 'after']
  const overview = createOverview(async () => ({ mode: answers.shift(), services: [] }))
  const loading = overview.load()
  overview.drop()
  await loading
  expect(overview.value()?.mode).toBe('after')
})

test('the page of another network is no answer of the cloud', async () => {
  cloud.setMood(() => 'babbles')
  await expect(rentWith().cloud('/v1/catalog')).rejects.toThrow('Облако вернуло непонятный ответ')
})

test('the token is not sent unencrypted to another machine', async () => {
  const fetch = vi.spyOn(globalThis, 'fetch')
  const { cloud: ask } = rentWith(undefined, 'http://cloud.example.org')
  await expect(ask('/v1/catalog')).rejects.toThrow('Адрес облака должен начинаться с https://')
  expect(fetch).not.toHaveBeenCalled()
  fetch.mockRestore()
})

test.each([999, 1.5, Number.NaN, 100_000_001])('nobody tops up by %s kopecks', (amount) =>
  expect(rentWith().money.topUp(amount)).rejects.toThrow('Сумма пополнения от 10 ₽'),
)

test.each([
  ['https://pay.example.org/x', true],
  ['https://a.pay.example.org/x', true],
  ['http://pay.example.org/x', false],
  ['https://evilpay.example.org/x', false],
  ['https://pay.example.org.evil.com', false],
])('%s is a payment page: %s', (page, is) => expect(isPaymentPage(page, ['pay.example.org'])).toBe(is))

test('whoever binds a domain by hand reads where it leads, as an agent does', async () => {
  const app = { kind: 'web', domains: ['shop.example', 'localhost'] }
  const service = { server: async () => ({ host: '127.0.0.1' }), appDomain: async () => app }
  const requests = hostingRequests(async () => service as never)
  expect(await requests['hosting:domain']('s', 'a', 'add', 'LOCALHOST')).toMatchObject({
    notice: expect.stringMatching(/^DNS (?:уже )?указывает на сервер \(127\.0\.0\.1\)/),
  })
  expect(await requests['hosting:domain']('s', 'a', 'remove', 'localhost')).toBe(app)
})

test('requests of pages are checked before anything begins', async () => {
  const service = vi.fn()
  const requests = hostingRequests(service)
  const refused = [
    () => requests['hosting:app']('s', 'a'.repeat(65), 'stop'),
    () => requests['hosting:inspect'](5 as never),
    () => requests['hosting:domain']('s', 'a', 'delete', 'x.org'),
    () => requests['hosting:env']('s', 'a', { set: { A: 'x'.repeat(40_000) } }),
    () => requests['hosting:deploy']([]),
  ]
  for (const request of refused) await expect(request()).rejects.toThrow('Некорректн')
  // Nothing else shows the log of a version that was taken away again, or of a publication whose screen was left.
  const crash = () =>
    Promise.reject(new HostError('CRASHED', 'Приложение упало', '\x1b[31mError\x1b[39m: no BOT_TOKEN'))
  service.mockResolvedValue({ appAction: crash, deploy: crash })
  await expect(requests['hosting:app']('s', 'a', 'rollback')).rejects.toThrow('Error: no BOT_TOKEN')
  await expect(requests['hosting:deploy']({ serverId: 's', root: '/a' })).rejects.toThrow('Error: no BOT_TOKEN')
})
