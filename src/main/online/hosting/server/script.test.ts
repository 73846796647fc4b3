import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { hostOf, killDeploys, pack, SCRIPT } from '../../../../../tests/server/host.ts'
import { startMachine, whyNoServer } from '../../../../../tests/server/server.ts'
import { INSTALL_COMMAND, RUNTIME_SCRIPT, RUNTIME_VERSION } from './script.ts'
import { callOn } from './testing.ts'

// Some start Python a hundred times.
const reason = whyNoServer()
if (reason) console.log(`The host script is not tried: ${reason}`)

/** Waits and limits of the script that are for real programs; the scripted ones are quick and small. */
const LIMITS = {
  POLL: 0.05,
  WORKER_RUNS: 0.3,
  WORKER_WAIT: 5,
  WAIT: 5,
  OTHER_PORT_AFTER: 0.2,
  AUTO_IS_WORKER_AFTER: 0.5,
  STALLED: 5,
  MOST_PRINTED: 1_000_000,
  CERTIFICATE_WAIT: 0.1,
}
const quickScript = Object.entries(LIMITS).reduce(
  (script, [name, limit]) => script.replace(new RegExp(`^${name} = .*$`, 'm'), `${name} = ${limit}`),
  RUNTIME_SCRIPT,
)

/** At how many places deploys are killed. */
const KILLS = Number(process.env.KILLS ?? 4)

const SERVER = 'test.example'

/** `start` is for the scripted Docker. */
const app = (version: string, start: string, more = {}) =>
  pack({ version, 'package.json': '{"main":"x"}', 'a/b': '', 'yelto.json': JSON.stringify({ start, ...more }) })
const site = (version: string) => pack({ 'index.html': version, 'a/b.txt': version })

describe.skipIf(reason)('the host script', () => {
  let server: Awaited<ReturnType<typeof startMachine>>

  let host: ReturnType<typeof hostOf>

  const get = async (name: string, path?: string) => (await server.get(`${name}.${SERVER}`, path)).text
  const version = async (name: string) => JSON.parse((await get(name)) || '{}').version
  const containers = async (name: string) =>
    (await server.run(['docker', 'ps', '-a', '--filter', `label=yelto.app=${name}`])).stdout.trim().split('\n').length
  const shell = async (command: string) => (await server.run(['sh', '-c', command])).stdout

  beforeAll(async () => {
    server = await startMachine()
    host = hostOf(server)
    await host.install(quickScript)
    expect(await host('apps')).toMatchObject({ code: 'NOT_READY' })
    expect(await host(`setup --domain .${SERVER.toUpperCase()}. --tls off`)).toMatchObject({
      data: { ready: true, domain: SERVER, caddy: 'running', apps: [] },
    })
  })
  afterAll(() => server?.stop())

  it('installs the whole script or nothing', async ({ onTestFinished }) => {
    onTestFinished(() => host.install(quickScript))
    const files = () => shell('cd /usr/local/lib/yelto-host; ls -A; sha256sum yelto-host.py')
    const before = await files()
    expect(await server.run(['sh', '-c', INSTALL_COMMAND], RUNTIME_SCRIPT.slice(0, -9))).not.toMatchObject({
      status: 0,
    })
    // A server without Python, whose packages can't be had.
    await shell('mkdir /run/bin; ln -s /usr/bin/* /run/bin; rm /run/bin/python3* /run/bin/apt-get')
    await server.write('/run/bin/apt-get', '#!/bin/sh\nexit 100\n', '755')
    const bare = await server.run(['env', 'PATH=/run/bin', 'sh', '-c', INSTALL_COMMAND], RUNTIME_SCRIPT)
    expect(bare).toMatchObject({ stdout: '' })
    expect(await files()).toBe(before)
    expect(await server.run(['sh', '-c', INSTALL_COMMAND], RUNTIME_SCRIPT)).toMatchObject({
      stdout: 'YELTO_INSTALLED\n',
    })
    expect(await shell('cat /usr/local/lib/yelto-host/VERSION; yelto-host version')).toBe(
      `${RUNTIME_VERSION}YELTO_RESULT {"version": ${RUNTIME_VERSION}}\n`,
    )
  })

  it('does not promise an address that has no certificate yet', async ({ onTestFinished }) => {
    onTestFinished(async () => void (await host(`setup --domain ${SERVER} --tls off`)))
    await host(`setup --domain ${SERVER} --tls auto`)
    // Whoever has waited in vain is told so at once from then on.
    for (const [name, waits] of [
      ['fresh', true],
      ['fresh', false],
      ['another', false],
    ] as const) {
      const published = await host(`deploy ${name}`, site('one'))
      expect(published).toMatchObject({
        data: {
          url: `https://${name}.${SERVER}`,
          notice: expect.stringContaining('откройте у провайдера сервера порты'),
        },
      })
      expect(published.lines.some((line: string) => line.startsWith('Жду сертификат'))).toBe(waits)
    }
    await host('remove another')
    await host('remove fresh')
  })

  it('prepares a server at the cost of nothing that runs there', async () => {
    const setup = (more = '') => host(`setup --domain ${SERVER} --tls off${more}`)
    const asked = () => shell('cat /run/systemctl; rm /run/systemctl')
    expect(await asked()).toBe('restart docker\n')

    // Containers run now, and a restart would end them.
    await shell('rm /etc/docker/daemon.json; chmod 755 /srv/yelto/apps')
    await setup(' --mirror https://mirror.example')
    // An application may leave programs there that run as root.
    expect(await shell('stat -c %a /srv/yelto/apps')).toBe('700\n')
    expect(await shell('cat /etc/docker/daemon.json')).toBe(
      '{\n "registry-mirrors": [\n  "https://mirror.example"\n ]\n}',
    )
    expect(await asked()).toBe('reload docker\n')

    // A Docker that doesn't run is started, not installed anew.
    await server.breakDocker('^info')
    expect(await setup()).toMatchObject({ lines: ['Сервер готов к публикации приложений'] })
    expect(await asked()).toBe('enable --now docker\n')

    // Another web server keeps its ports.
    await shell('docker rm -f yelto-caddy; docker run -d --name other caddy:2')
    expect(await setup()).toMatchObject({ code: 'PORTS_BUSY' })
    expect(await shell('docker ps -q')).toBe('other\n')
    await shell('docker rm -f other')
    expect(await setup()).toMatchObject({ data: { ready: true } })
  })

  it('adds swap only where the server may have it', async () => {
    await server.write('/etc/fstab', '/dev/sda1 / ext4')
    await server.write('/usr/local/bin/fallocate', '#!/bin/sh\ntouch "$3"\n', '755')
    await server.write('/usr/local/bin/mkswap', '#!/bin/sh\n', '755')
    const small = 'globals().update(memory=lambda: {"MemTotal": 1000})'
    const roomy = 'setattr(shutil, "disk_usage", lambda path: type("", (), {"free": 9 * GIB}))'
    const swap = async (status: number) => {
      await server.write('/usr/local/bin/swapon', `#!/bin/sh\nexit ${status}\n`, '755')
      await callOn(server, [small, roomy, 'ensure_swap()'])
      return shell('ls /swapfile; cat /etc/fstab')
    }
    expect(await swap(255)).toBe('/dev/sda1 / ext4')
    expect(await swap(0)).toBe('/swapfile\n/dev/sda1 / ext4\n/swapfile none swap sw 0 0\n')
  })

  it('finishes an installation that a restart of the server has cut off', async () => {
    const refusal = "E: dpkg was interrupted, you must manually run 'dpkg --configure -a' to correct the problem."
    const apt = `#!/bin/sh\n[ -e /run/configured ] || { echo "${refusal}" >&2; exit 100; }\n`
    await server.write('/usr/local/bin/apt-get', apt, '755')
    await server.write('/usr/local/bin/dpkg', '#!/bin/sh\ntouch /run/configured\n', '755')
    const fresh = 'docker_works=lambda: False, ok=lambda command: False, system_family=lambda: "debian"'
    const quick = 'setattr(time, "sleep", lambda seconds: None)'
    const answers = await callOn(server, [`globals().update(${fresh})`, quick, 'ensure_docker()'])
    await shell('rm /usr/local/bin/apt-get /usr/local/bin/dpkg')
    expect(answers).toEqual([null, null, null])
  })

  it('a publication never leaves a full disk', async () => {
    const free = (size: string) => `setattr(shutil, "disk_usage", lambda path: type("", (), {"free": ${size}}))`
    const upload = `__import__("io").BytesIO(bytes.fromhex("${site('x').toString('hex')}"))`
    const unpack = `safe_extract(gzip.GzipFile(fileobj=${upload}), "/run/unpacked")`
    const build = 'run_streamed(["sleep", "60"], 60, is_full=build_fills_disk)'
    const copy = 'copy_site("/etc/apt", "/run/copied", holds_keys, ())'
    const refused = { code: 'NO_SPACE' }
    expect(await callOn(server, [free('0'), unpack, copy, build])).toMatchObject([null, refused, refused, refused])
    // Whoever makes room there needs commands.
    const input = '__import__("io").BytesIO(b"echo tidied; sleep 0.5")'
    const given = `setattr(sys, "stdin", type("", (), {"buffer": ${input}}))`
    const command = 'cmd_exec(type("", (), {"app": None, "timeout": 30}))'
    expect(await callOn(server, [free('0'), given, command])).toMatchObject([null, null, { output: 'tidied\n' }])
    // What a build has left goes at once, also when it was of no use.
    const fails = `exec("""
def receive_project(target):
    ${free('1.5 * GIB')}
    raise Failure("TOO_LARGE", "")
""", globals())`
    const deploy = 'cmd_deploy(type("", (), {"name": "fills", "source": None}))'
    await shell('rm /run/docker-stand-in/calls')
    expect(await callOn(server, [free('9 * GIB'), fails, deploy])).toMatchObject([null, null, { code: 'TOO_LARGE' }])
    expect(await shell('cat /run/docker-stand-in/calls')).toContain('builder prune -f\n')
  })

  it('variables belong to the release that runs, however its publication ended', async () => {
    const publish = (set: object) => host('env vars --change --no-restart --published', JSON.stringify({ set }))
    const now = () => shell('cat /srv/yelto/apps/vars/env')
    await publish({ A: '1' })
    await host('deploy vars', app('one', 'serve'))
    await publish({ A: '2' })
    const full = 'setattr(shutil, "disk_usage", lambda path: type("", (), {"free": 0}))'
    const deploy = 'cmd_deploy(type("", (), {"name": "vars", "source": None}))'
    expect(await callOn(server, [full, deploy])).toMatchObject([null, { code: 'NO_SPACE' }])
    expect(await now()).toBe('A=1\n')
    // The new version runs by then.
    await publish({ A: '2' })
    await server.breakDocker('^exec yelto-caddy caddy reload')
    expect(await host('deploy vars', app('two', 'serve'))).toMatchObject({ code: 'PROXY_FAILED' })
    await server.mendDocker()
    expect(await now()).toBe('A=2\n')
    await host('deploy vars', app('three', 'unbuildable'))
    expect(await now()).toBe('A=2\n')
    const changed = async () => (await host('env vars --change', '{"set":{"B":"1"}}')).data.restarted
    expect(await changed()).toBe(true)
    // Its files have never come.
    await publish({ A: '3' })
    const before = '/srv/yelto/apps/vars/env.before'
    await shell(`touch -d "20 minutes ago" ${before}`)
    await changed()
    expect(await now()).toBe('A=2\nB=1\n')
    // It was cut off just after its version had gone live.
    await server.write(before, '{"env":{"A":"1"},"release":"r1"}')
    await shell(`touch -d "20 minutes ago" ${before}`)
    await changed()
    expect(await now()).toBe('A=2\nB=1\n')
    await host('stop vars')
    expect(await changed()).toBe(false)
  })

  it('keeps the values of variables that were deleted, or replaced by those of a new database', async () => {
    await host('env lost --change', '{"set":{"DATABASE_URL":"elsewhere","KEY":"made=here"}}')
    await host('env lost --change', '{"unset":["KEY"]}')
    await host('db add lost --kind postgres')
    const former = '/srv/yelto/apps/lost/env.former'
    expect(await shell(`stat -c %a ${former}; cat ${former}`)).toBe('600\nKEY=made=here\nDATABASE_URL=elsewhere\n')
  })

  it('a database that has never started stands in no other one’s way', async () => {
    const url = () => shell('grep DATABASE_URL /srv/yelto/apps/elsewhere/env')
    await server.breakDocker('^run .*elsewhere-postgres')
    expect(await host('db add elsewhere --kind postgres')).toMatchObject({ code: 'COMMAND_FAILED' })
    await server.mendDocker()
    expect((await host('env elsewhere --change', '{"set":{"DATABASE_URL":"x"}}')).data.kept).toEqual([])
    await host('db remove elsewhere --kind postgres')
    expect(await url()).toBe('DATABASE_URL=x\n')
  })

  it('a database that is only busy runs on when it is asked for again', async () => {
    await host('db add busy --kind redis')
    await shell('rm /run/docker-stand-in/calls')
    const busy = 'globals().update(POLL=0, answers=iter([False, True]), addon_ready=lambda *_: next(answers))'
    await callOn(server, [busy, 'add_addon("busy", "redis", None)'])
    expect(await shell('cat /run/docker-stand-in/calls')).toMatch(/^(?:ps .*\n)+$/)
  })

  it.concurrent('publishes a site, updates it, goes back and removes it', async () => {
    const first = await host('deploy site', site('one'))
    expect(first.lines).toEqual(['Принимаю проект...', 'Проект: сайт без сервера', `Готово: http://site.${SERVER}`])
    expect(first.data).toMatchObject({ kind: 'static', state: 'running', port: null, previous: null, notice: '' })
    expect(await get('site', '/no/such')).toBe('one')
    await host('deploy site', site('two'))
    expect(await get('site', '/a/b.txt')).toBe('two')
    expect(await host('rollback site')).toMatchObject({ data: { release: first.data.release } })
    expect(await get('site')).toBe('one')
    expect(await host('stop site')).toMatchObject({ data: { state: 'stopped' } })
    expect(await get('site')).toBe('Приложение остановлено')
    expect(await host('remove site')).toEqual({ data: { removed: 'site' }, lines: [], stderr: '', status: 0 })
    expect(await shell('ls -A /srv/yelto/apps/site /srv/yelto/sites/site')).toBe('')
  })

  it.concurrent('each version of a site is shown in the letters in which it is written', async () => {
    const block = async () =>
      /^http:\/\/letters\.[\s\S]*?^\}/m.exec(await shell('cat /srv/yelto/caddy/etc/Caddyfile'))?.[0] ?? ''
    await host('deploy letters', site('Привет'))
    expect(await block()).not.toContain('Content-Type')
    // In windows-1251.
    await host('deploy letters', pack({ 'index.html': Buffer.from('cff0e8e2e5f2', 'hex') }))
    expect(await block()).toContain('Content-Type')
    await host('rollback letters')
    expect(await block()).not.toContain('Content-Type')
    await host('rollback letters')
    expect(await block()).toContain('Content-Type')
    // As PowerShell writes it.
    await host('deploy letters', pack({ 'index.html': Buffer.from('\ufeffПривет', 'utf16le') }))
    expect(await block()).not.toContain('Content-Type')
  })

  it.concurrent('shows nobody the code of a site that needs PHP', async () => {
    const { data } = await host('deploy form', pack({ 'index.html': 'one', 'a/Mail.PHP': '<?php $token = "x"' }))
    expect(data.notice).toContain('не опубликованы: a/Mail.PHP.')
    expect(await get('form', '/a/Mail.PHP')).toBe('one')
    // As an earlier script published it.
    expect(await shell('cat /srv/yelto/caddy/etc/Caddyfile')).toContain('hide .* *.php ')
  })

  it.concurrent('shows nobody the keys that scripts beside a site need', async () => {
    const told = ['a/Secrets.yaml', 'crm-credentials.xlsx', 'token.json']
    const keys = ['serviceAccountKey.json', 'a/service_account.json', ...told]
    const needed = ['manifest.json', 'tokens.json', 'secret-santa.json']
    const files = [...keys, ...needed]
    const project = { 'index.html': 'one', ...Object.fromEntries(files.map((path) => [path, '{}'])) }
    const shown = async (name: string) => {
      const texts = await Promise.all(files.map((path) => get(name, `/${path}`)))
      return files.filter((_, at) => texts[at] !== 'one')
    }
    const secret = ['crm-credentials.xlsx']
    const { data } = await host('deploy keys', pack(project, secret))
    expect(data.notice).toContain(`пароли и ключи: ${told.join(', ')}.`)
    expect(await shown('keys')).toEqual(needed)
    // The styles of a page are built, and the page lies where it was written.
    const manifest = { build: 'true', install: 'true', root: '' }
    await host(
      'deploy styled',
      pack({ ...project, 'package.json': '{}', 'yelto.json': JSON.stringify(manifest) }, secret),
    )
    expect(await shown('styled')).toEqual(needed)
    // What a page called "token" loads.
    const build = 'mkdir out; echo two > out/index.html; echo data > out/token.txt'
    await host(
      'deploy made',
      pack({ 'package.json': JSON.stringify({ scripts: { build } }), 'yelto.json': '{"install":"true"}' }),
    )
    expect(await get('made', '/token.txt')).toBe('data\n')
  })

  it.concurrent.each([
    ['nginx:alpine', ''],
    ['--platform=linux/amd64 docker.io/library/httpd', ''],
    ['node:22', 'x'],
    ['node:22 AS build\nFROM nginx', 'x'],
  ])('a secret file goes into an image only where a program may need it (%j)', async (image, got) => {
    const name = `image-${image.replace(/\W+/g, '-')}`.slice(0, 20).toLowerCase()
    const Dockerfile = `FROM ${image}\nCOPY . /site\nCMD serve`
    const { data } = await host(`deploy ${name}`, pack({ Dockerfile, version: 'x' }, ['version']))
    expect(await version(name)).toBe(got)
    expect(data.notice.includes('пароли и ключи: version.')).toBe(!got)
  })

  it.concurrent('pages in PHP can read a secret file, which their Apache shows nobody', async () => {
    const Dockerfile = 'FROM composer AS packages\nFROM php:8.3-apache AS Base\nFROM base\nCOPY . .\nCMD shares'
    const secrets = { version: 'x', 'a/my "secrets".yml': 'x' }
    const project = { Dockerfile, 'a/.htaccess': 'Options -Indexes', 'orders.sqlite': '', ...secrets }
    const { data } = await host('deploy php', pack(project, Object.keys(secrets)))
    expect(await version('php')).toBe('x')
    // Under another name visitors could read them.
    expect(data.notice).toMatch(
      /пароли и ключи: a\/my "secrets"\.yml, version\. Страницы на PHP могут их читать\. .* закрыты: orders\.sqlite\./,
    )
    const denied = (name: string) => `\n<Files "${name}">\nRequire all denied\n</Files>\n`
    expect(await shell('cd /srv/yelto/apps/php/releases/*/src; cat .htaccess a/.htaccess')).toBe(
      `${denied('version')}Options -Indexes${denied('my ?secrets?.yml')}`,
    )
  })

  it.concurrent('shows nobody the server part of a site, and says that it does not run', async () => {
    const backend = { 'bot.py': 'x', 'backend/requirements.txt': 'flask', 'backend/app.py': 'x', 'backend/a.txt': 'x' }
    const project = { 'index.html': '<script>fetch("data/a.db")</script>', 'data/a.db': 'data', ...backend }
    const { data } = await host('deploy beside', pack(project))
    expect(data.notice).toContain('ни одна страница: backend, bot.py.')
    const shown = await Promise.all(Object.keys(project).map((path) => get('beside', `/${path}`)))
    const page = project['index.html']
    expect(shown).toEqual([page, 'data', page, page, page, page])
    const build = 'mkdir dist; echo one > dist/index.html'
    const more = { 'package.json': JSON.stringify({ scripts: { build } }), 'backend/requirements.txt': 'flask' }
    const built = await host('deploy idle', pack({ 'yelto.json': '{"install":"true"}', ...more }))
    expect(built.data.notice).toContain('серверная часть не работает: backend.')
  })

  it.concurrent('shows nobody the databases, keys and code of a program that gives out its own folder', async () => {
    const hidden = ['index.js', 'orders.sqlite', 'backend/main.py', 'a/Dump(2).sql', 'token.json', 'crm.xlsx']
    const shown = ['index.html', 'js/bot.js', 'a/server.js', 'data/prices.db', 'api/list.json', '.well-known/a.json']
    const files = {
      ...Object.fromEntries([...hidden, ...shown].map((path) => [path, path])),
      'index.html': '<script src="js/bot.js"></script><script>fetch("data/prices.db")</script>',
      'chat.php': '<?php new SQLite3("orders.sqlite") ?><script src="a/server.js"></script>',
      'index.js': 'app.use(express.static(".")).listen(process.env.PORT)',
      'package.json': '{"dependencies":{"express":"5"}}',
    }
    const statuses = async (name: string, paths: string[]) =>
      Promise.all(paths.map(async (path) => (await server.get(`${name}.${SERVER}`, `/${path}`)).status))
    const publish = (start: string) =>
      host('deploy folder', pack({ ...files, 'yelto.json': JSON.stringify({ start }) }, ['crm.xlsx']))

    expect((await publish('shares')).data.notice).toContain('всю папку проекта')
    // Some appear only once the program runs.
    expect(await statuses('folder', [...hidden, 'new.sqlite-wal', '.npmrc'])).toEqual(Array(8).fill(404))
    expect(await statuses('folder', [...shown, 'api/orders'])).toEqual(Array(7).fill(200))
    // A program that gives out nothing by itself may answer there as it likes.
    expect((await publish('serve')).data.notice).toBe('')
    expect(await statuses('folder', hidden)).toEqual(Array(6).fill(200))
    await host('rollback folder')
    expect(await statuses('folder', hidden)).toEqual(Array(6).fill(404))
  })

  it.concurrent('shows nobody what the developer of a site tells his agents, but a page of that name', async () => {
    const files = { 'CLAUDE.md': 'root / x', 'docs/AGENTS.md': 'root / x', 'opencode.json': '{}', 'agents.md': 'page' }
    await host('deploy notes', pack({ 'index.html': 'one', ...files }))
    const shown = await Promise.all(Object.keys(files).map((path) => get('notes', `/${path}`)))
    expect(shown).toEqual(['one', 'one', 'one', 'page'])
    // As an earlier script published it.
    expect(await shell('cat /srv/yelto/caddy/etc/Caddyfile')).toMatch(/hide .* CLAUDE\.md /)
  })

  it.concurrent('a publication changes only the variables that it has set itself', async () => {
    const publish = async (set: object) =>
      (await host('env live --change --no-restart --published', JSON.stringify({ set }))).data.kept
    const onServer = (change: object) => host('env live --change', JSON.stringify(change))
    const now = async () => (await shell('cat /srv/yelto/apps/live/env')).trim().split('\n')
    // As an earlier script left it.
    await server.write('/srv/yelto/apps/live/env', 'A=1\nSTRIPE=live\n')
    expect(await publish({ A: '1', STRIPE: 'test', NEW: '1' })).toEqual(['STRIPE'])
    expect(await publish({ A: '2', STRIPE: 'test', NEW: '2' })).toEqual(['STRIPE'])
    expect(await now()).toEqual(['A=2', 'NEW=2', 'STRIPE=live'])
    await onServer({ set: { A: '2', NEW: '3' }, unset: ['STRIPE'] })
    expect(await publish({ A: '3', STRIPE: 'test', NEW: '2' })).toEqual(['A', 'NEW'])
    expect(await now()).toEqual(['A=2', 'NEW=3', 'STRIPE=test'])
    // The former version, perhaps of another project, goes on with what it had.
    expect(await host('deploy live', app('one', 'unbuildable'))).toMatchObject({ code: 'COMMAND_FAILED' })
    expect(await now()).toEqual(['A=2', 'NEW=3'])
    await publish({ LATER: '1' })
    expect((await host('deploy live', site('one'))).data.publishedVariables).toEqual(['LATER'])
    // The first of these has been cut off before its files came.
    await publish({ LATER: '2' })
    await publish({ LATER: '3' })
    await host('deploy live', app('two', 'unbuildable'))
    expect(await now()).toEqual(['A=2', 'LATER=1', 'NEW=3'])
  })

  it.concurrent('a variable that was deleted on the server comes back only with another value', async () => {
    const publish = async (set: object) =>
      (await host('env without --change --no-restart --published', JSON.stringify({ set }))).data.deleted
    const onServer = (change: object) => host('env without --change', JSON.stringify(change))
    const now = async () => (await shell('cat /srv/yelto/apps/without/env')).trim().split('\n')
    await publish({ A: '1', TEST: '1' })
    await onServer({ unset: ['TEST'] })
    expect([await publish({ A: '2', TEST: '1' }), await publish({ A: '2', TEST: '1' })]).toEqual([['TEST'], ['TEST']])
    expect(await now()).toEqual(['A=2'])
    expect([await publish({ A: '2', TEST: '2' }), await now()]).toEqual([[], ['A=2', 'TEST=2']])
    // His project does without it for a while too.
    await onServer({ unset: ['TEST'] })
    await publish({ A: '2' })
    expect([await publish({ A: '2', TEST: '2' }), await now()]).toEqual([[], ['A=2', 'TEST=2']])
    // Nobody has deleted the one whose place a database took.
    await publish({ DATABASE_URL: 'of the developer' })
    for (const action of ['add', 'remove']) await host(`db ${action} without --kind postgres`)
    expect(await publish({ DATABASE_URL: 'of the developer' })).toEqual([])
    expect(await now()).toContain('DATABASE_URL=of the developer')
  })

  it.concurrent('a site is built with its variables, and tells whose domain it is', async () => {
    await host('env built --change --no-restart', '{"set":{"VITE_API":"https://api","NODE_ENV":"development"}}')
    const build = 'mkdir -p dist/.well-known && echo "$VITE_API$NODE_ENV" | tee dist/index.html dist/.well-known/a'
    const files = { 'package.json': JSON.stringify({ scripts: { build } }), 'yelto.json': '{"install":"true"}' }
    expect(await host('deploy built --source=/home/anna/built', pack(files))).toMatchObject({
      data: { kind: 'static', source: '/home/anna/built' },
    })
    expect([await get('built'), await get('built', '/.well-known/a')]).toEqual(['https://api\n', 'https://api\n'])
    await host('deploy built --source=/home/anna/other', site('two'))
    expect(await host('rollback built')).toMatchObject({ data: { source: '/home/anna/built' } })
  })

  it.concurrent('what a version has printed can be read after another has taken its place', async () => {
    const log = async (more = '') => (await host(`logs prints${more}`)).data.logs.replace(/ до .+ UTC, версия .+ /g, '')
    await host('deploy prints', app('one', 'serve'))
    await host('env prints --change', '{"set":{"A":"1"}}')
    await host('deploy prints', app('two', 'serve'))
    await host('rollback prints')
    const end = '--- Выше журнал---\n'
    const former = `one starts\n${end}`
    expect(await log()).toBe(`${former}${former}two starts\n${end}one starts\n`)
    expect(await log(' --lines 2')).toBe(`${end}one starts\n`)
  })

  it.concurrent('what a program writes beside itself stays with its version', async () => {
    const files = async () => JSON.parse(await get('writes')).files
    const starts = async () => (await files())['data/starts.db']
    await host('deploy writes', app('one', 'counts'))
    await host('env writes --change', '{"set":{"A":"1"}}')
    // An old journal would take the database back to what the project came with.
    expect(await files()).toEqual({
      'data/starts.db': 'xx',
      'data/starts.db-wal': '',
      'data/ends.db': 'x',
      'node_modules/a.js': 'x',
    })
    const { data } = await host('deploy writes', app('two', 'counts'))
    expect(data.notice).toMatch(/^Прежняя версия хранила файлы не в папке .* без них: data\/ends\.db, data\/starts\.db/)
    expect(await starts()).toBe('x')
    expect((await host('rollback writes')).data.notice).toMatch(
      /^Отменённая версия .* остались у неё: data\/ends\.db, data\/starts\.db/,
    )
    expect(await starts()).toBe('xxx')
  })

  it.concurrent('what a program writes in other folders stays with its version too', async () => {
    const files = async () => JSON.parse(await get('strays')).files
    await host('deploy strays', app('one', 'strays'))
    await host('env strays --change', '{"set":{"A":"1"}}')
    expect(await files()).toEqual({ '/bot.db': 'xx', '/root/.app/a.db': 'xx', '/tmp/a': 'x' })
    const { data } = await host('deploy strays', app('two', 'strays'))
    expect(data.notice).toMatch(/ без них: \/bot\.db, \/root\/\.app\/a\.db\./)
    await host('rollback strays')
    expect(await files()).toMatchObject({ '/bot.db': 'xxx' })
  })

  it('files that no rollback brings back stay until the user deletes them', async () => {
    const kept = () =>
      shell('cd /srv/yelto/apps/records; for file in written-*; do tar -xOf $file app/data/starts.db; done')
    const { data: first } = await host('deploy records', app('one', 'counts'))
    await host('env records --change', '{"set":{"A":"1"}}')
    expect((await host('deploy records', app('two', 'counts'))).data.notice).not.toContain('/srv/')
    expect((await host('deploy records', app('three', 'counts'))).data.notice).toContain(
      `/srv/yelto/apps/records/written-${first.release}.tar`,
    )
    for (const version of ['four', 'five']) await host('deploy records', app(version, 'counts'))
    expect(await kept()).toBe('xxxx')
    await host('remove records')
    expect(await shell('ls /srv/yelto/apps/records')).toBe('')
  })

  it('a full disk loses the releases that no rollback reaches, and tells of old files', async () => {
    const free = 'setattr(shutil, "disk_usage", lambda path: type("", (), {"free": GIB / 2}))'
    for (const version of ['one', 'two', 'three']) {
      await host('deploy old-app', app(version, 'serve'))
      await host('deploy old-site', site(version))
    }
    const left = () => shell('docker images yelto/old-app | wc -l; ls -d /srv/yelto/sites/old-site/r* | wc -l')
    expect(await left()).toBe('3\n3\n')
    await shell('truncate -s 2G /srv/yelto/apps/old-app/written-r1.tar')
    expect(await callOn(server, [free, 'ensure_space()'])).toMatchObject([
      null,
      {
        code: 'NO_SPACE',
        message: expect.stringMatching(/занимают 2\.0 ГБ: .* \/srv\/yelto\/apps\/\*\/written-\*\.tar$/),
      },
    ])
    expect(await left()).toBe('2\n2\n')
    for (const name of ['old-app', 'old-site']) expect(await host(`rollback ${name}`)).toMatchObject({ status: 0 })
    expect([await version('old-app'), await get('old-site')]).toEqual(['two', 'two'])
  })

  it('no failure costs the files that a program has written', async () => {
    const starts = async () => JSON.parse(await get('careful')).files['data/starts.db']
    await host('deploy careful', app('one', 'counts'))
    // The disk is nearly full.
    const full = 'setattr(shutil, "disk_usage", lambda path: type("", (), {"free": 0}))'
    expect(await callOn(server, [full, 'recreate(find_app("careful"))'])).toMatchObject([null, { code: 'NOT_KEPT' }])
    // Docker doesn't tell of the container, or doesn't end it.
    for (const call of ['^container inspect', '^stop']) {
      await server.breakDocker(`${call} .*careful-r`)
      expect(await host('env careful --change', '{"set":{"A":"1"}}'), call).toMatchObject({ code: 'NOT_KEPT' })
      expect(await host('db add careful --kind redis'), call).toMatchObject({ code: 'NOT_KEPT' })
      await server.mendDocker()
      // Or else a restart would seem to apply them, and a second `db add` would find nothing to do.
      expect((await host('env careful')).data.keys, call).toEqual([])
    }
    // The new container never gets them.
    await server.breakDocker('^cp - ')
    expect(await host('env careful --change', '{"set":{"A":"1"}}')).toMatchObject({ code: 'COMMAND_FAILED' })
    await server.mendDocker()
    await host('start careful')
    expect(await starts()).toBe('xxx')
    // They can't be taken out of the former container.
    await server.breakDocker('^cp yelto-careful')
    expect(await host('deploy careful', app('two', 'counts'))).toMatchObject({ data: { state: 'running' } })
    expect(await host('rollback careful')).toMatchObject({ code: 'NOT_KEPT' })
    await server.mendDocker()
    expect(await starts()).toBe('x')
    await host('rollback careful')
    expect([await starts(), await containers('careful')]).toEqual(['xxxx', 1])
    expect(await shell('find /srv/yelto/apps/careful -name "*.tmp"')).toBe('')
    // Or else it would run on for ever, and stand in no list.
    await server.breakDocker('^(rm|stop) .*careful-r')
    for (const action of ['stop', 'remove']) {
      expect(await host(`${action} careful`), action).toMatchObject({ code: 'STILL_RUNS' })
    }
    await server.mendDocker()
    expect(await host('remove careful')).toMatchObject({ status: 0 })
  })

  it.concurrent('a change of variables that is killed costs no files', async () => {
    const starts = async () => JSON.parse(await get('cut-off')).files['data/starts.db'].length
    const change = (killAt: number) => host('env cut-off --change', '{"set":{"A":"1"}}', killAt)
    const lines = async (run: ReturnType<typeof host>) => Number(/lines: (\d+)/.exec((await run).stderr)![1])
    await host('deploy cut-off', app('one', 'counts'))
    const begin = await lines(host('version', '', 0))
    const end = await lines(change(0))
    let former = await starts()
    for (let kill = 1; kill <= KILLS; kill++) {
      const place = Math.round(begin + ((end - begin) * kill) / (KILLS + 1))
      expect(await change(place)).toMatchObject({ status: null })
      expect(await host('start cut-off')).toMatchObject({ data: { state: 'running' } })
      expect(await starts(), `killed at line ${place}`).toBeGreaterThanOrEqual(former)
      former = await starts()
    }
    expect([former > 2, await containers('cut-off')]).toEqual([true, 1])
  })

  it.concurrent('a build gets the variables, and nobody reads them in its log', async () => {
    await host('env secretive --change --no-restart', '{"set":{"API_KEY":"sk_live"}}')
    const { lines } = await host('deploy secretive', app('one', 'serve', { build: 'build' }))
    expect(lines.join('\n')).toMatch(/: ARG API_KEY\n.*: RUN build\n/)
    const failed = await host('deploy secretive', app('two', 'unbuildable', { build: 'build' }))
    expect(failed.log).toContain('ARG API_KEY\n')
    expect(JSON.stringify([lines, failed])).not.toContain('sk_live')
    expect(await shell('grep -rl sk_live /srv/yelto/apps/secretive')).toBe('/srv/yelto/apps/secretive/env\n')
  })

  it.concurrent('finds another port, and each release keeps its own', async () => {
    await host('env port --change --no-restart', '{"set":{"A":"1=2\\r","PORT":"9"}}')
    const first = await host('deploy port', app('one', 'serve 5000'))
    expect(first.lines).toContain('Приложение слушает порт 5000 вместо 3000 - подключаю его')
    expect(JSON.parse(await get('port'))).toMatchObject({
      version: 'one',
      env: { PORT: '5000', A: '1=2', FORWARDED_ALLOW_IPS: '*', NG_ALLOWED_HOSTS: '*' },
    })
    // The application may run as another user.
    expect(await shell('find /srv/yelto/apps/port/releases -type d ! -perm -005')).toBe('')
    expect(await shell('stat -c %a /srv/yelto/apps /srv/yelto/apps/port/data')).toBe('700\n777\n')
    expect(await host('deploy port', site('two'))).toMatchObject({ data: { kind: 'static' } })
    expect(await containers('port')).toBe(1)
    expect(await host('rollback port')).toMatchObject({ data: { kind: 'web', port: 5000 } })
    expect(await version('port')).toBe('one')
    await host('rollback port')
    expect(await get('port')).toBe('two')
  })

  it.concurrent('a site that hangs up on our own question is one all the same', async () => {
    expect(await host('deploy strict', app('one', 'strict'))).toMatchObject({ data: { kind: 'web', port: 3000 } })
  })

  it.concurrent('whoever publishes a version that turns every visitor away reads of it', async () => {
    const told = async (start: string) => (await host('deploy fails', app('one', start))).data.notice
    expect(await told('fails')).toMatch(/посетителям ошибкой 500\. Причину ищите в журнале приложения\.$/)
    expect(await told('fails')).toMatch(/ Прежнюю версию вернёт откат\.$/)
    expect(await told('serve')).toBe('')
  })

  it.concurrent('an update takes no site for a background process', async () => {
    await host('deploy late', app('one', 'serve'))
    // It takes long to open its port.
    expect(await host('deploy late', app('two', 'work'))).toMatchObject({
      code: 'NO_PORT',
      message: expect.stringContaining('{"type": "worker"}'),
    })
    expect(await version('late')).toBe('one')
    const bot = JSON.stringify({ dependencies: { telegraf: '4' } })
    const tells = pack({ version: 'two', 'package.json': bot, 'yelto.json': '{"start":"serve"}' })
    expect(await host('deploy late', tells)).toMatchObject({ data: { kind: 'web' } })
    expect(await host('deploy late', app('three', 'work', { type: 'worker' }))).toMatchObject({
      data: { kind: 'worker' },
    })
  })

  it.concurrent('a version that fails leaves the former one serving', async () => {
    const faults = {
      crash: ['CRASHED', 'two starts\nError: so the test wants it\n'],
      'relapse work': ['CRASHED', 'two starts\n'],
      unloaded: ['CRASHED', 'KeyError\n'],
      localhost: ['LOCALHOST_ONLY', 'two starts\n'],
      unbuildable: ['COMMAND_FAILED', expect.stringMatching(/\nnpm error: so the test wants it$/)],
    }
    await host('deploy bad', app('one', 'serve'))
    for (const [start, [code, log]] of Object.entries(faults)) {
      const type = start === 'unloaded' ? 'web' : undefined
      expect(await host('deploy bad', app('two', start, { type })), start).toMatchObject({ code, log })
      expect([await version('bad'), await containers('bad')], start).toEqual(['one', 1])
    }
    expect(await shell('ls /srv/yelto/apps/bad/releases | wc -l; docker images yelto/bad | wc -l')).toBe('1\n1\n')
  })

  it.concurrent('a site stays whole when its update fails', async () => {
    const folder = '/srv/yelto/sites/half'
    await shell(`mkdir -p ${folder}; mount -t tmpfs -o size=32k tmpfs ${folder}`)
    const { data } = await host('deploy half', site('one'))
    const fails = async (code: string, upload = site('two')) => {
      expect(await host('deploy half', upload)).toMatchObject({ code })
      expect(await get('half')).toBe('one')
      expect(await shell(`ls ${folder}`)).toBe(`current\n${data.release}\n`)
    }
    await server.breakDocker('^ps .*yelto.app=half')
    await fails('COMMAND_FAILED')
    await server.mendDocker()
    // A full disk.
    await fails('INTERNAL', pack({ 'index.html': 'two', big: 'b'.repeat(50_000) }))
    // The record can't be written, when the site has already been switched.
    await shell('mkdir /srv/yelto/apps/half/app.json.tmp')
    await fails('INTERNAL')
  })

  it.concurrent.each(['site', 'app'])('a deploy of a %s that is killed leaves one version whole', async (kind) => {
    const name = `killed-${kind}`
    const deploy = (text: string, killAt?: number) =>
      host(`deploy ${name}`, kind === 'site' ? site(text) : app(text, 'serve'), killAt)
    const serves = async () => {
      if (kind === 'app') return version(name)
      const [page, part] = [await get(name), await get(name, '/a/b.txt')]
      return page === part ? page : `half ${page}, half ${part}`
    }
    await killDeploys(KILLS, host, deploy, serves)
    expect(await deploy('last')).toMatchObject({ status: 0 })
    expect([await serves(), await containers(name)]).toEqual(['last', 1])
  })

  it.concurrent('a version whose publisher has gone does not appear behind his back', async () => {
    const { data } = await host('deploy gone', app('one', 'work'))
    const leaves = `python3 ${SCRIPT} deploy gone | sed '/^Запускаю/q'`
    expect((await server.run(['sh', '-c', leaves], app('two', 'work'))).stdout).toContain('Запускаю')
    // Waits until that one has ended.
    expect(await host('restart gone')).toMatchObject({ data: { state: 'running', release: data.release } })
  })

  it.concurrent('a version that the user has goes on as he wants it, though he has left', async () => {
    const env = async () => JSON.parse(await get('left')).env
    await host('deploy left', app('one', 'serve'))
    await host('stop left')
    await host('env left --change', '{"set":{"A":"1"}}')
    await shell(`python3 ${SCRIPT} start left | true`)
    expect(await env()).toMatchObject({ A: '1' })
    // While the database starts.
    await shell(`python3 ${SCRIPT} db add left --kind redis | sed '/^  0123456789ab/q'`)
    await host('db add left --kind redis')
    expect(await env()).toMatchObject({ REDIS_URL: expect.stringContaining('yelto-left-redis') })
  })

  it.concurrent('tells why a site that has its data for itself can’t be updated', async () => {
    await host('deploy both', app('one', 'serve alone'))
    expect(await host('deploy both', app('two', 'serve alone'))).toMatchObject({
      code: 'CRASHED',
      message: expect.stringContaining('остановите приложение'),
    })
    await host('stop both')
    expect(await host('deploy both', app('two', 'serve alone'))).toMatchObject({ status: 0 })
  })

  it.concurrent('who publishes a bot with reminders reads of the clock there, until it has a time zone', async () => {
    const reminder = pack({
      'package.json': '{"main":"x"}',
      'yelto.json': '{"start":"work","type":"worker"}',
      'bot.js': 'if (now.getHours() === 9) remind()',
    })
    expect(await host('deploy reminder', reminder)).toMatchObject({ data: { notice: expect.stringMatching(/по UTC/) } })
    await host('env reminder --change', '{"set":{"TZ":"Asia/Omsk"}}')
    expect(await host('deploy reminder', reminder)).toMatchObject({ data: { notice: '' } })
  })

  it.concurrent('a bot never runs twice', async () => {
    const { data } = await host('deploy bot', app('one', 'work alone'))
    expect(data).toMatchObject({ kind: 'worker', url: null, state: 'running' })
    expect(data.notice).toMatch(/^Приложение работает, но не открыло веб-порт/)
    const second = await host('deploy bot', app('two', 'work alone'))
    expect(second).toMatchObject({ data: { state: 'running' } })
    expect(await host('deploy bot', app('three', 'crash'))).toMatchObject({ code: 'CRASHED' })
    const running = `yelto-bot-${second.data.release}\trunning\n`
    expect(await shell('docker ps --filter label=yelto.app=bot')).toBe(running)
    // As a deploy that was killed leaves it.
    await shell(`docker run -d --name left --label yelto.app=bot yelto/bot:${second.data.release}`)
    await host('restart bot')
    expect(await shell('docker ps --filter label=yelto.app=bot')).toBe(running)
    await shell(`docker stop yelto-bot-${second.data.release}`)
    await shell(`docker run -d --name left --label yelto.app=bot yelto/bot:${second.data.release}`)
    expect(await host('env bot --change', '{"set":{"A":"1"}}')).toMatchObject({ status: 0 })
    expect(await shell('docker ps --filter label=yelto.app=bot')).toBe(running)
  })

  it.concurrent('lets a request end that the former version had begun', async () => {
    await host('deploy slow', app('one', 'serve slow'))
    const seen = new Set<string>()
    let done = false
    const deploy = host('deploy slow', app('two', 'serve')).finally(() => {
      done = true
    })
    while (!done) seen.add(await version('slow'))
    expect(await deploy).toMatchObject({ status: 0 })
    expect([...seen.add(await version('slow'))]).toEqual(['one', 'two'])
  })

  it.concurrent('refuses an upload that leads out of its folder', async () => {
    expect(await host('deploy evil', pack({ 'index.html': '', 'a\\..\\..\\x': '' }))).toMatchObject({
      code: 'UNSAFE_ARCHIVE',
      message: 'Архив содержит путь за пределами проекта: a\\..\\..\\x',
    })
    expect(await shell('ls -A /srv/yelto/apps/evil')).toBe('.lock\n')
  })

  it.concurrent('publishes nothing of an upload that was cut off', async () => {
    await host('deploy cut', site('one'))
    const whole = pack({ 'index.html': 'two', 'b.txt': 'b'.repeat(40_000) })
    const cuts = [Math.floor(whole.length / 2), whole.length - 9, whole.length - 1]
    for (const cut of cuts) expect(await host('deploy cut', whole.subarray(0, cut))).toMatchObject({ code: 'INTERNAL' })
    // The network is gone, and nobody has closed the connection.
    const silent = `mkfifo /run/line; sleep 60 >/run/line & python3 ${SCRIPT} deploy cut </run/line; kill $!`
    expect(await shell(silent)).toContain('Сбой yelto-host: проект пришёл не полностью')
    expect(await get('cut')).toBe('one')
  })

  it.concurrent('tests names before it touches anything', async () => {
    expect(await host('env ../x --change', '{}')).toMatchObject({ code: 'INVALID_NAME' })
    // Without the name it would be a command for the server itself.
    expect(await host('exec --app ', 'touch /srv/yelto/x')).toMatchObject({ code: 'INVALID_NAME' })
    expect(await host(`setup --domain ${SERVER} --email a@b\n}`)).toMatchObject({ status: 2, lines: [] })
    expect(await shell('ls -A /srv/yelto')).toBe('.caddy.lock\n.setup.lock\napps\ncaddy\nconfig.json\nsites\n')
  })

  it.concurrent('a domain that the proxy refuses stands in nobody’s way', async () => {
    await host('deploy own', site('one'))
    await host('deploy other', site('other'))
    await server.write('/srv/yelto/caddy/etc/sites.d/mail.caddy', 'http://mail.example {\n\trespond "mail" 200\n}\n')
    expect(await host('domain add own mail.example')).toMatchObject({ code: 'PROXY_FAILED' })
    expect(await host('domain add own Shop.Example.')).toMatchObject({ data: { domains: ['shop.example'] } })
    expect(await host('domain add other shop.example')).toMatchObject({ code: 'DOMAIN_TAKEN' })
    expect((await server.get('shop.example')).text).toBe('one')
  })

  it.concurrent('a database keeps its data and its password', async () => {
    await host('deploy shop', app('one', 'serve'))
    const url = async () => JSON.parse(await get('shop')).env.DATABASE_URL
    expect(await host('db add shop --kind postgres')).toMatchObject({ data: { addons: [{ state: 'running' }] } })
    const former = await url()
    expect(former).toMatch(/^postgresql:\/\/app:\w{48}@yelto-shop-postgres:5432\/app$/)
    const change = await host('env shop --change', '{"set":{"DATABASE_URL":"x","B":"1"},"unset":["PGHOST"]}')
    expect(change.data.kept).toEqual(['DATABASE_URL', 'PGHOST'])
    // An application that is stopped now will start without the database too.
    await host('stop shop')
    await host('db remove shop --kind postgres')
    await host('start shop')
    expect(await url()).toBeUndefined()
    await host('db add shop --kind postgres')
    expect(await url()).toBe(former)
  })

  it.concurrent('ends a command with everything that it started', async () => {
    await host('deploy exec', app('one', 'serve'))
    const command = 'echo hello; (env -i sleep 98765); echo never'
    expect(await host('exec --app exec --timeout 3', command)).toMatchObject({
      data: { exitCode: null, timedOut: true, output: 'hello\n' },
    })
    expect(await shell('pgrep -f "sleep 9876[5]"')).toBe('')
    expect(await host('exec --app exec', 'head -c 300000 /dev/zero; exit 3')).toMatchObject({
      data: { exitCode: 3, truncated: true, output: '\0'.repeat(200_000) },
    })
    expect(await host('exec --app exec', 'while yes "Sure?" | head -n 9999; do sleep 0.01; done')).toMatchObject({
      code: 'TOO_LONG',
      log: expect.stringContaining('Sure?\n'),
    })
  })

  it.concurrent('a deploy that waited for a removal is complete', async ({ expect }) => {
    await host('deploy again', site('one'))
    const lock = '/srv/yelto/apps/again/.lock'
    const held = shell(`flock ${lock} sh -c 'touch /run/held; until [ -e /run/free ]; do sleep 0.1; done'`)
    await expect.poll(() => shell('ls /run/held')).toContain('held')
    // Reading waits for nobody.
    expect(await host('env again')).toMatchObject({ data: { keys: [] } })
    const both = [host('remove again'), host('deploy again', site('two'))]
    await shell('touch /run/free')
    const [removal, deploy] = await Promise.all([...both, held])
    expect([removal, deploy]).toMatchObject([{ status: 0 }, { status: 0 }])
    expect(['two', '']).toContain(await get('again'))
    expect(await host('deploy again', site('three'))).toMatchObject({ status: 0 })
  })
})
