import { createHash, randomBytes } from 'node:crypto'
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import type { HostingProgress } from '#shared/online/hosting'
import { platform } from '#shared/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { startServer, whyNoServer } from '../../../../tests/server/server.ts'
import { CloudError } from './errors.ts'
import { createHostingService, type HostingService } from './service.ts'
import { openProject } from './testing.ts'

const reason = whyNoServer()
if (reason) console.warn(`Публикация на сервер не проверена: ${reason}`)
const onServer = test.skipIf(reason !== undefined)

const folder = mkdtempSync(join(tmpdir(), 'publishing-'))
/** At how many places of an upload the connection is cut; more of them when asked for. */
const CUTS = Number(process.env.CUTS ?? 3)

let ssh = platform.findExecutable('ssh', process.env)
/** From now on uploads lose their connection after so many bytes. */
function cutUploads(bytes: number) {
  ssh = join(folder, `ssh-${bytes}`)
  const upload = `mkfifo "$0.$$"; exec 3<>"$0.$$"; ssh "$@" <&3 & head -c ${bytes} >&3; sleep 0.1; kill -9 $!
    echo Connection reset >&2; exit 255`
  const script = `#!/bin/sh\ncase "$*" in *deploy* | *YELTO_INSTALLED*) ${upload};; esac\nexec ssh "$@"\n`
  writeFileSync(ssh, script, { mode: 0o755 })
}
const mendUploads = () => {
  ssh = platform.findExecutable('ssh', process.env)
}
let server: Awaited<ReturnType<typeof startServer>>
let service: HostingService
let progress: HostingProgress[] = []

function project(name: string, files: Record<string, string>) {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name, path)), { recursive: true })
    writeFileSync(join(folder, name, path), text)
  }
  return join(folder, name)
}

const startService = () =>
  createHostingService({
    folder: join(folder, '100%s', 'hosting'),
    cloud: () => Promise.reject(new CloudError('SIGNED_OUT', 'Войдите')),
    paymentHosts: [],
    addressDomain: 'sslip.io',
    tls: 'off',
    mirror: 'https://mirror.example',
    sshBinary: () => ssh,
    runtime: () => import('./server/index.ts'),
    openProject,
    emit: (event) => progress.push(event),
    openUrl() {},
  })

beforeAll(async () => {
  if (reason) return
  server = await startServer()
  service = startService()
})
afterAll(async () => {
  await server?.stop()
  removeFolder(folder)
})

onServer('from a folder to a web address, and back to the version before', async () => {
  const { publicKey } = await service.snapshot()
  const { id, runtime } = await service.addOwnServer(server)
  expect(runtime).toMatchObject({ state: 'unreachable', error: 'Сервер не пустил ключ приложения YeltoCode' })
  await server.allow(publicKey!)
  await expect(service.addOwnServer(server)).rejects.toThrow('Этот сервер уже добавлен')

  const root = project('Мой Сайт 2024', { 'index.html': 'v1', '.env': 'TOKEN=abc\nKEY="a' })
  progress = []
  const { app, envKeys } = await service.deploy({ serverId: id, root })
  const lines = progress.flatMap(({ line }) => line?.split('\n') ?? [])
  expect(lines.filter((line) => /^(?:Собираю|Файлов|Ставлю|Отправляю|Проект:|Готово)/.test(line))).toEqual([
    'Собираю файлы проекта...',
    'Файлов: 1, 1 КБ',
    'Ставлю yelto-host на сервер...',
    'Отправляю проект на сервер...',
    'Проект: сайт без сервера',
    `Готово: ${app.url}`,
  ])
  expect(lines).toContain('Не перенесены переменные: KEY')
  expect((await server.run(['cat', '/etc/docker/daemon.json'])).stdout).toContain('https://mirror.example')
  expect([app.name, envKeys]).toEqual(['moy-sayt-2024', ['TOKEN']])
  const host = new URL(app.url!).hostname
  const shown = async () => (await server.get(host, '/a/b')).text
  expect(await shown()).toBe('v1')

  // Who ends the application now breaks off a publication, though that waits for the server.
  const order: string[] = []
  const prepared = service.prepare(id).then(() => order.push('prepared'))
  const onJob = () => order.push(...service.jobs.publishing())
  await Promise.all([prepared, service.deploy({ serverId: id, root }, { onJob }).then(() => order.push('published'))])
  expect(order).toEqual([app.name, 'prepared', 'published'])

  project('Мой Сайт 2024', { 'index.html': 'v2' })
  const both = [service.deploy({ serverId: id, root }), service.deploy({ serverId: id, root })]
  // Either deployment may come first.
  const outcomes = (await Promise.allSettled(both)).sort((one, other) => (one.status < other.status ? -1 : 1))
  expect(outcomes).toMatchObject([{ status: 'fulfilled' }, { reason: { code: 'BUSY' } }])
  expect(await shown()).toBe('v2')
  await service.appAction(id, app.name, 'rollback')
  expect(await shown()).toBe('v1')
  expect(await service.appEnv(id, app.name, { set: { MORE: '1' } })).toEqual(['MORE', 'TOKEN'])
  const domain = 'xn--e1afmkfd.xn--p1ai'
  expect(await service.appDomain(id, app.name, 'add', 'HTTPS://ПрИмер.РФ/путь')).toMatchObject({ domains: [domain] })
  for (const wrong of ['1.2.3.4', '--shop.example']) {
    await expect(service.appDomain(id, app.name, 'add', wrong)).rejects.toThrow('Некорректный домен')
  }
  await service.appAction(id, app.name, 'stop')
  expect(await server.get(domain)).toMatchObject({ status: 503, text: 'Приложение остановлено' })
  expect(await service.appAction(id, app.name, 'remove')).toBeNull()
  expect((await service.server(id)).apps).toEqual([])
})

onServer('another project of the same name replaces nothing unasked, and live keys stay', async () => {
  const { id } = (await service.servers())[0]!
  const first = project('first/web', {
    'index.html': 'first',
    '.env': 'STRIPE=sk_test_1\nAPI=http://localhost:8000\nURL=http://shop.test\nAPP_DEBUG=true',
  })
  const other = project('other/web', { 'index.html': 'other' })
  const { app, notice } = await service.deploy({ serverId: id, root: first })
  expect(notice).toContain('Оплата в тестовом режиме: STRIPE.')
  const shown = async () => (await server.get(new URL(app.url!).hostname)).text
  await service.appEnv(id, 'web', { set: { STRIPE: 'live', APP_DEBUG: 'true' } })
  await expect(service.deploy({ serverId: id, root: other })).rejects.toThrow(
    `На сервере уже есть приложение web: оно из папки ${realpathSync(first)}.`,
  )
  expect(await shown()).toBe('first')
  const again = await service.deploy({ serverId: id, root: first })
  expect(again).toMatchObject({
    envKeys: ['API', 'URL'],
    envKept: ['APP_DEBUG', 'STRIPE'],
    notice: expect.stringMatching(/ведут на ваш компьютер.*: API, URL\.(?!.*тестовом)/),
  })
  // Who looks for a fault there must not read that strangers no longer see its errors.
  expect(again).not.toHaveProperty('left')
  expect((await server.run(['cat', '/srv/yelto/apps/web/env'])).stdout).toBe(
    'API=http://localhost:8000\nAPP_DEBUG=true\nSTRIPE=live\nURL=http://shop.test\n',
  )
  progress = []
  // Variables that weren't to be sent are no leftovers.
  await service.deploy({ serverId: id, root: first, syncEnv: false })
  // Another computer with an earlier version has put its own script there, in the same moment as this one.
  const earlier = `sed -i 's/^VERSION = .*/VERSION = 6/; s/"--source"/"--later"/' yelto-host.py`
  await server.run(['sh', '-c', `cd /usr/local/lib/yelto-host; ${earlier}`])
  await service.deploy({ serverId: id, root: other, replace: true })
  expect(await shown()).toBe('other')
  const left = progress.flatMap(({ line }) => /Остались переменные.*: (.*?)\./.exec(line ?? '')?.[1] ?? [])
  expect(left).toEqual(['API, URL'])
  await service.appEnv(id, 'web', { unset: ['URL'] })
  expect(await service.deploy({ serverId: id, root: first, replace: true })).toMatchObject({
    envKeys: ['API'],
    notice: expect.stringContaining('не возвращены переменные: URL.'),
  })
  // In the next run of this application nobody has looked at the server yet.
  const program = project('program', { 'package.json': '{"main":"x"}', 'yelto.json': '{"start":"serve"}' })
  const { app: started } = await service.deploy({ serverId: id, root: program })
  expect(started.kind).toBe('web')
  await server.run(['sh', '-c', `cd /usr/local/lib/yelto-host; ${earlier}; printf 6 >VERSION`])
  const key = '-----BEGIN PRIVATE KEY-----\nMII=\n'
  expect(await startService().changeEnv(id, 'program', { set: { KEY: key } })).toMatchObject({ restarted: true })
  expect(JSON.parse((await server.get(new URL(started.url!).hostname)).text).env.KEY).toBe(key)
  expect((await server.run(['yelto-host', 'version'])).stdout).not.toContain('{"version": 6}')
  // The reason may be what has stayed at home.
  project('program', { 'yelto.json': '{"start":"crash"}', '.env': 'TOKEN="a' })
  await expect(service.deploy({ serverId: id, root: program })).rejects.toThrow('Не отправлены: переменные TOKEN')
  const bot = testRepo({
    '.gitignore': 'config.py\nbot/data/\n',
    'yelto.json': '{"type":"node","start":"crash"}',
    'package.json': '{"main":"x"}',
    'app/main.py': '',
    version: `No module named 'config'\nNo module named 'app'\nNo such file or directory: 'bot/data/a.csv'\nfrom '/app/x.log'`,
  })
  bot.write({ 'config.py': 'TOKEN = 1', 'bot/data/a.csv': '', 'x.log': '' })
  await expect(service.deploy({ serverId: id, root: bot.root, name: 'bot' })).rejects.toThrow(
    /Не отправлены: config\.py \(из-за \.gitignore\); bot\/data\/a\.csv \(из-за \.gitignore\)$/,
  )
})

onServer('whoever publishes keys that every visitor can read is told so, and of no others', async () => {
  const { id } = (await service.servers())[0]!
  const keys = Array.from({ length: 6 }, () => `sk-proj-A1${randomBytes(20).toString('hex')}`)
  const noticeOf = async (name: string, files: Record<string, string>) =>
    (await service.deploy({ serverId: id, root: project(name, files) })).notice ?? ''
  const bot = `7123456789:AA${randomBytes(17).toString('hex').slice(1)}`
  const landing = { 'index.html': '<script src="script.js"></script>', 'script.js': `const BOT = '${bot}'` }
  expect(await noticeOf('landing', { ...landing, 'server.py': `KEY = "${keys[0]}"` })).toMatch(
    /Ключи видны каждому посетителю: script\.js\. /,
  )
  const build =
    'mkdir -p dist/assets; cp src/index.html dist; echo "x=\\"$AI\\"" | cat - src/chat.js > dist/assets/a.js'
  const built = {
    'package.json': JSON.stringify({ scripts: { build } }),
    'yelto.json': '{"install":"true"}',
    'src/index.html': 'one',
    'src/chat.js': `const key="${keys[1]}"`,
    'scripts/fill.js': `const key="${keys[2]}"`,
    '.env': `AI=${keys[3]}\nVITE_UNUSED=${keys[4]}`,
  }
  const seen = /^Ключи видны каждому посетителю: AI, src\/chat\.js\. /
  expect(await noticeOf('built', built)).toMatch(seen)
  // Who only puts a new key in place of the one that was shown shows that too.
  await service.appEnv(id, 'built', { set: { AI: keys[5]!, VITE_UNUSED: 'x' } })
  expect(await noticeOf('built', built)).toMatch(seen)
  // Nobody but the program knows what it shows.
  const program = { 'package.json': '{"main":"x"}', 'yelto.json': '{"start":"serve"}', 'a.js': built['src/chat.js'] }
  const env = `AI=${keys[3]}\nNEXT_PUBLIC_AI=${keys[4]}\nNEXT_PUBLIC_URL=https://a.example`
  const withServer = { ...program, '.env': env }
  expect(await noticeOf('with-server', withServer)).toMatch(/посетителю: NEXT_PUBLIC_AI\. /)
  await service.appEnv(id, 'with-server', { set: { NEXT_PUBLIC_AI: keys[5]! } })
  expect(await noticeOf('with-server', withServer)).toMatch(/посетителю: NEXT_PUBLIC_AI\. /)
})

onServer('whoever publishes pages that ask his own computer is told so', async () => {
  const { id } = (await service.servers())[0]!
  const noticeOf = async (name: string, files: Record<string, string>) =>
    (await service.deploy({ serverId: id, root: project(name, files) })).notice ?? ''
  const script = (port: number) => `fetch('http://localhost:${port}/order')`
  const build = 'mkdir -p dist; cp src/index.html src/order.js src/told.js dist; cp src/left-out.js dist/order.js.map'
  const built = {
    'package.json': JSON.stringify({ scripts: { build } }),
    'yelto.json': '{"install":"true"}',
    'src/index.html': 'one',
    'src/order.js': script(3000),
    'src/left-out.js': script(3001),
    'src/told.js': script(3002),
    '.env': 'VITE_API=http://localhost:3002/api',
  }
  expect(await noticeOf('built-order', built)).toMatch(
    /посетителей он не сработает: src\/order\.js \(http:\S+:3000\)\. .*на ваш компьютер.*: VITE_API\. /,
  )
  const program = { 'package.json': '{"main":"x"}', 'yelto.json': '{"start":"serve"}', 'mail.js': script(3001) }
  expect(await noticeOf('order', { ...program, 'public/order.js': script(3000) })).toMatch(
    /не сработает: public\/order\.js \(http:\S+:3000\)\. /,
  )
})

onServer('a command on the machine tells its own status, and ends with its caller', async () => {
  const { id } = (await service.servers())[0]!
  expect(await service.exec(id, { command: 'echo один; exit 255' })).toMatchObject({ exitCode: 255, output: 'один\n' })
  expect(await service.exec(id, { command: 'sleep 30', timeoutSec: 1 })).toMatchObject({
    exitCode: null,
    timedOut: true,
  })
  // What it leaves running neither holds up its answer nor ends with it.
  const left = 'sh -c "sleep 2; while sleep 0.1; do echo x; done" 4322 & echo started'
  expect(await service.exec(id, { command: left, timeoutSec: 10 })).toMatchObject({ exitCode: 0, output: 'started\n' })
  await server.run(['sleep', '3'])
  expect((await server.run(['pkill', '-f', '4322$'])).status).toBe(0)
  const cancelled = new AbortController()
  const running = service.exec(id, { command: 'sleep 4321' }, cancelled.signal)
  const isRunning = async () => (await server.run(['pgrep', '-f', '^sleep 4321'])).stdout !== ''
  await expect.poll(isRunning).toBe(true)
  cancelled.abort()
  await expect(running).rejects.toThrow('Операция отменена')
  await expect.poll(isRunning).toBe(false)
})

onServer('another key at the same address is refused until the server is added anew', async () => {
  const { id } = (await service.servers())[0]!
  const renew = 'rm /etc/ssh/host*; ssh-keygen -q -t ed25519 -N "" -f /etc/ssh/host; kill -HUP $(cat /run/sshd.pid)'
  await server.run(['sh', '-c', renew])
  await expect.poll(async () => (await service.inspect(id)).runtime.error).toMatch(/^Ключ сервера изменился/)
  await service.removeOwnServer(id)
  expect((await service.addOwnServer(server)).runtime.state).toBe('ready')
})

onServer(
  'a cut connection leaves the version before, and the next publication works',
  { timeout: 600_000 },
  async () => {
    const { id } = (await service.servers())[0]!
    const filler = Object.fromEntries(
      Array.from({ length: 40 }, (_, at) => [`${at}.txt`, randomBytes(4000).toString('hex')]),
    )
    const publish = (version: string) => {
      const root = project('cut', { ...filler, 'a.html': version, 'index.html': version, 'z.html': version })
      return service.deploy({ serverId: id, root })
    }
    const { app, bytes } = await publish('old')
    const host = new URL(app.url!).hostname
    const shown = async () => {
      const pages = ['/a.html', '/', '/z.html'].map(async (path) => (await server.get(host, path)).text)
      return [...new Set(await Promise.all(pages))]
    }
    for (let cut = 0; cut < CUTS; cut++) {
      // The archive has half the size: these are digits.
      cutUploads(Math.floor((bytes / 2) * (cut / CUTS)))
      await expect(publish('new')).rejects.toThrow('Сервер не отвечает по SSH')
      expect(await shown()).toEqual(['old'])
    }
    mendUploads()
    await publish('new')
    expect(await shown()).toEqual(['new'])
  },
)

onServer('a script that has arrived in part is never used', { timeout: 600_000 }, async () => {
  const { id } = (await service.servers())[0]!
  const { RUNTIME_SCRIPT } = await import('./server/index.ts')
  const whole = createHash('sha256').update(RUNTIME_SCRIPT).digest('hex')
  const installed = '/usr/local/lib/yelto-host/yelto-host.py'
  for (let cut = 0; cut < CUTS; cut++) {
    await server.run(['rm', '-rf', dirname(installed)])
    await expect(service.appLogs(id, 'cut')).rejects.toThrow('yelto-host на сервере не ответил')
    cutUploads(Math.floor(RUNTIME_SCRIPT.length * (cut / CUTS)))
    await expect(service.prepare(id)).rejects.toThrow('Сервер не отвечает по SSH')
    mendUploads()
    expect((await service.prepare(id)).runtime.state).toBe('ready')
    expect((await server.run(['sha256sum', installed])).stdout).toContain(whole)
  }
})
