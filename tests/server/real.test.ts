// The host script with the real Docker and Caddy.
import { Agent } from 'node:https'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { RUNTIME_SCRIPT } from '../../src/main/online/hosting/server/index.ts'
import { callOn } from '../../src/main/online/hosting/server/testing.ts'
import { envInput } from '../../src/main/online/hosting/variables.ts'
import { enginePrograms } from './engine.ts'
import { hostOf, killDeploys, pack } from './host.ts'
import { startMachine } from './server.ts'

/** At how many places deploys are killed. */
const KILLS = Number(process.env.KILLS ?? 3)
const DOMAIN = 'test.example'
const site = (text: string) => pack({ 'index.html': text, '.secret': text })

/** Answers its version and its variables; "/slow" takes a while. */
const SERVER = `
const { createServer } = require('node:http')
const answer = JSON.stringify({ version: VERSION, env: process.env })
createServer((request, response) => setTimeout(() => response.end(answer), request.url === '/slow' ? 1500 : 0))
  .listen(LISTEN)
`
const node = (version: string, listen = 'process.env.PORT') =>
  pack({
    'package.json': '{ "main": "server.js" }',
    'server.js': SERVER.replace('VERSION', `'${version}'`).replace('LISTEN', listen),
  })

let server: Awaited<ReturnType<typeof startMachine>>
let host: ReturnType<typeof hostOf>
const shell = async (command: string) => (await server.run(['sh', '-c', command])).stdout
const get = async (name: string, path?: string, options?: { https: boolean }) =>
  (await server.get(`${name}.${DOMAIN}`, path, options)).text
const version = async (name: string, path?: string) => JSON.parse(await get(name, path)).version

beforeAll(async () => {
  server = await startMachine({ programs: enginePrograms(), real: true })
  host = hostOf(server)
  await host.install(RUNTIME_SCRIPT)
  expect(await host(`setup --domain ${DOMAIN} --tls off`)).toMatchObject({ data: { ready: true, caddy: 'running' } })
})
afterAll(() => server?.stop())

it('publishes a site and an application, updates them and goes back', async () => {
  expect(await host('deploy site', site('one'))).toMatchObject({ data: { state: 'running' } })
  // An earlier script has published such files.
  await shell('echo "<?php" > /srv/yelto/sites/site/current/mail.php')
  expect([await get('site', '/a/b'), await get('site', '/.secret'), await get('site', '/mail.php')]).toEqual([
    'one',
    '',
    '',
  ])
  await host('deploy site', pack({ 'index.html': 'two', 'about.html': 'about' }))
  expect([await get('site'), await get('site', '/about')]).toEqual(['two', 'about'])
  // Browsers would go on showing the former site.
  expect(await server.get(`site.${DOMAIN}`)).toMatchObject({ headers: { 'cache-control': 'no-cache' } })
  await host('rollback site')
  expect(await get('site')).toBe('one')

  expect(await host('deploy app', node('one'))).toMatchObject({ data: { kind: 'web', runtime: 'node', port: 3000 } })
  expect(await version('app')).toBe('one')
  const crash = await host('deploy app', pack({ 'package.json': '{"main":"a.js"}', 'a.js': 'throw Error("no")' }))
  expect(crash).toMatchObject({ code: 'CRASHED', log: expect.stringContaining('Error: no') })
  expect(await version('app')).toBe('one')
  const moved = await host('deploy app', node('two', '5000'))
  expect(moved).toMatchObject({ data: { port: 5000 } })
  expect(await version('app')).toBe('two')
  expect(await host('rollback app')).toMatchObject({ data: { port: 3000 } })
  expect(await version('app')).toBe('one')
})

it('an older Russian site is shown in the letters that it names itself', async () => {
  const page = Buffer.from('<meta charset=windows-1251>\xcf\xf0\xe8\xe2\xe5\xf2', 'latin1')
  const types = () =>
    Promise.all(['/', '/a.js'].map(async (path) => (await server.get(`older.${DOMAIN}`, path)).headers['content-type']))
  await host('deploy older', pack({ 'index.html': page, 'a.js': page }))
  expect(await types()).toEqual(['text/html', 'text/javascript'])
  // Such pages may not name theirs.
  await host('deploy older', pack({ 'index.html': 'Привет', 'a.js': '' }))
  expect(await types()).toEqual(['text/html; charset=utf-8', 'text/javascript; charset=utf-8'])
})

it('a game made with Unity gets its packed files unpacked by the browser', async () => {
  const files = ['Build/game.framework.js.gz', 'a/Build/game.data.br', 'Build/game.js', 'copies/game.js.gz']
  await host('deploy game', pack({ 'index.html': '', ...Object.fromEntries(files.map((path) => [path, path])) }))
  const answers = await Promise.all(files.map((path) => server.get(`game.${DOMAIN}`, `/${path}`)))
  expect(answers.map(({ headers }) => headers['content-encoding'])).toEqual(['gzip', 'br', undefined, undefined])
  expect(answers.map(({ text }) => text)).toEqual(files)
})

it('loses no request while an application is updated', async () => {
  await host('deploy busy', node('0'))
  let over = false
  let count = 0
  const failures: unknown[] = []
  const ask = async (path: string) => {
    while (!over) {
      count++
      await sleep(10)
      await version('busy', path).catch((error) => failures.push(error))
    }
  }
  // Enough for some to be connecting at the very moment at which the proxy changes its routes.
  const clients = [...Array(40).fill('/'), '/slow', '/slow'].map(ask)
  for (const next of ['1', '2', '3']) expect(await host('deploy busy', node(next))).toMatchObject({ status: 0 })
  over = true
  await Promise.all(clients)
  expect(failures).toEqual([])
  expect(count).toBeGreaterThan(100)
  expect(await version('busy')).toBe('3')
})

it('publishes a Python site, and a bot that never runs twice', async () => {
  const python = (files: Record<string, string>) => pack({ 'requirements.txt': '', ...files })
  const web = `
import http.server, os
http.server.test(http.server.SimpleHTTPRequestHandler, port=int(os.environ["PORT"]))`
  const page = await host('deploy page', python({ 'main.py': web, 'index.html': 'hello' }))
  expect(page).toMatchObject({ data: { kind: 'web', runtime: 'python', port: 8000 } })
  expect(await get('page')).toBe('hello')

  const bot = (version: string) => `
import fcntl, time  # and telebot
lock = open("/data/lock", "w")
fcntl.flock(lock, fcntl.LOCK_EX | fcntl.LOCK_NB)
print("${version}")
time.sleep(100000)`
  const says = async () => (await host('logs bot')).data.logs.split(/^--- .+\n/m).at(-1)
  expect(await host('deploy bot', python({ 'bot.py': bot('one') }))).toMatchObject({
    data: { kind: 'worker', url: null },
  })
  expect(await says()).toBe('one\n')
  expect(await host('deploy bot', python({ 'bot.py': bot('two') }))).toMatchObject({ data: { state: 'running' } })
  expect(await says()).toBe('two\n')
  expect(await host('deploy bot', python({ 'bot.py': 'telebot' }))).toMatchObject({ code: 'CRASHED' })
  await expect.poll(says).toBe('two\ntwo\n')
})

it('makes room without the containers of others', async () => {
  await shell('docker create --name foreign caddy:2.10-alpine')
  await callOn(server, [
    'setattr(shutil, "disk_usage", lambda path: type("", (), {"free": 1.5 * GIB}))',
    'ensure_space()',
  ])
  expect(await shell('docker ps -aq --filter name=foreign')).not.toBe('')
})

it.each(['site', 'app'])('a deploy of a %s that is killed leaves one version whole', async (kind) => {
  const name = `killed-${kind}`
  const deploy = (text: string, killAt?: number) =>
    host(`deploy ${name}`, kind === 'site' ? site(text) : node(text), killAt)
  await killDeploys(KILLS, host, deploy, () => (kind === 'site' ? get(name) : version(name)))
  expect(await deploy('last')).toMatchObject({ status: 0 })
  expect(await shell(`docker ps -aq --filter label=yelto.app=${name} | wc -l`)).toBe(kind === 'site' ? '0\n' : '1\n')
})

it('builds a site in a container, and publishes no link that the build left', async () => {
  const build = 'mkdir dist && cp page dist/index.html && ln -s /etc/passwd dist/a && mknod dist/disk b 8 0'
  const project = { page: 'built', 'package.json': JSON.stringify({ scripts: { build } }) }
  expect(await host('deploy built', pack(project))).toMatchObject({ data: { kind: 'static' } })
  expect(await get('built')).toBe('built')
  expect(await shell('ls /srv/yelto/sites/built/current/')).toBe('index.html\n')
})

it('runs the program that a build has made in place of pages', async () => {
  const scripts = { build: 'mkdir -p dist && cp server.js dist/made.js' }
  const project = {
    'package.json': JSON.stringify({ main: 'dist/made.js', scripts }),
    'server.js': SERVER.replace('VERSION', "'made'").replace('LISTEN', 'process.env.PORT'),
  }
  expect(await host('deploy made', pack(project))).toMatchObject({ data: { kind: 'web', runtime: 'node' } })
  expect(await version('made')).toBe('made')
})

it('variables as long as they may be reach the application', async () => {
  const change = { set: { AB: 'ы'.repeat(32_766) } }
  expect(await host('env long --change', JSON.stringify(change))).toMatchObject({ status: 0 })
  await host('deploy long', node('one'))
  expect(JSON.parse(await get('long')).env).toMatchObject(change.set)
})

it('what a program writes beside itself stays with its version', async () => {
  const count = `
const fs = require('node:fs')
fs.appendFileSync('/data/a', 'x')
fs.mkdirSync('data/.cache', { recursive: true })
fs.writeFileSync('data/.cache/a', 'x')
fs.appendFileSync('data/starts.db', 'x')
fs.appendFileSync('kept/starts', 'x')
const journal = fs.existsSync('starts.db-wal') ? fs.readFileSync('starts.db-wal', 'utf8') : ''
fs.rmSync('starts.db-wal', { force: true })
fs.writeFileSync('starts.db', 'x')
// A second name of the same file, and one that is no text.
if (fs.statSync('data/starts.db').size === 1) fs.linkSync('data/starts.db', 'linked.db')
const odd = Buffer.from('data/\\xe0\\n', 'latin1')
fs.appendFileSync(odd, 'x')
const files = ['data/starts.db', 'kept/starts', 'linked.db', odd].map((name) => fs.readFileSync(name, 'utf8'))
require('node:http').createServer((_, response) => response.end([...files, journal].join())).listen(3000)`
  const project = (version: string) =>
    pack({
      version,
      'server.js': count,
      'starts.db-wal': 'old',
      Dockerfile: `FROM node:22-slim
WORKDIR /srv/app
COPY . .
RUN mkdir kept && chown -R 70 .
VOLUME /srv/app/kept
USER 70
CMD ["node", "server.js"]
`,
    })
  expect(await host('deploy writes', project('one'))).toMatchObject({ status: 0 })
  expect(await host('env writes --change', '{"set":{"A":"1"}}')).toMatchObject({ data: { restarted: true } })
  expect(await get('writes')).toBe('xx,xx,xx,xx,')
  await host('stop writes')
  await host('env writes --change', '{"set":{"A":"2"}}')
  await host('start writes')
  expect(await get('writes')).toBe('xxx,xxx,xxx,xxx,')
  const { data } = await host('deploy writes', project('two'))
  expect(data.notice).toContain('без них: data/starts.db, data/?\n, kept/starts, linked.db, starts.db')
  expect(await get('writes')).toBe('x,x,x,x,old')
  await host('rollback writes')
  expect(await get('writes')).toBe('xxxx,xxxx,xxxx,xxxx,')
  // Those of former containers would fill the disk.
  expect(await shell('docker volume ls -q | wc -l')).toBe('1\n')
})

it('a program that builds itself anew at each start has lost only what it has written besides', async () => {
  const build = 'mkdir -p dist && cp page.html dist'
  const scripts = { build, start: `${build} && echo x >> records.json && node server.js` }
  const server = SERVER.replace('VERSION', '1').replace('LISTEN', '3000')
  const project = (version: string) =>
    pack({
      ...{ version, 'package.json': JSON.stringify({ scripts }), 'yelto.json': '{ "install": "true" }' },
      ...{ 'page.html': version, 'records.json': '', 'server.js': server },
    })
  expect(await host('deploy rebuilt', project('one'))).toMatchObject({ data: { notice: '' } })
  expect((await host('deploy rebuilt', project('two'))).data.notice).toContain('без них: records.json.')
})

it('a private key reaches a program, and what it writes anywhere on the disk stays', async () => {
  const count = `
const fs = require('node:fs')
fs.mkdirSync('/home/app/records', { recursive: true })
const files = ['bot.db', '/home/app/records/база.db', '/var/lib/kept/a']
for (const name of files) fs.appendFileSync(name, 'x')
const answer = [...files.map((name) => fs.readFileSync(name, 'utf8')), process.env.KEY]
require('node:http').createServer((_, response) => response.end(answer.join())).listen(3000)`
  const Dockerfile = 'FROM node:22-slim\nCOPY server.js /\nVOLUME /var/lib/kept\nCMD ["node", "/server.js"]\n'
  const project = (version: string) => pack({ version, 'server.js': count, Dockerfile })
  const volumes = await shell('docker volume ls -q')
  await host('deploy anywhere', project('one'))
  await host('env anywhere --change', envInput({ set: { KEY: '-----BEGIN\nMII=\n' } }))
  expect(await get('anywhere')).toBe('xx,xx,xx,-----BEGIN\nMII=\n')
  const { data } = await host('deploy anywhere', project('two'))
  expect(data.notice).toContain('без них: /bot.db, /home/app/records/база.db, /var/lib/kept/a.')
  await host('rollback anywhere')
  expect(await get('anywhere')).toMatch(/^xxx,xxx,xxx,/)
  // Those of former containers, failed publications and removed applications would fill the disk.
  const broken = pack({ Dockerfile: Dockerfile.replace('COPY server.js /\n', '') })
  expect(await host('deploy anywhere', broken)).toMatchObject({ code: 'CRASHED' })
  await host('remove anywhere')
  expect(await shell('docker volume ls -q')).toBe(volumes)
})

it('a database outlives its removal, and its clients ask for no password', async () => {
  await host('deploy shop', node('one'))
  const sql = (text: string) => host('exec --app shop --addon postgres', `psql -h 127.0.0.1 -tAc "${text}"`)
  expect(await host('db add shop --kind postgres')).toMatchObject({ data: { addons: [{ state: 'running' }] } })
  expect(await sql('create table a as select 42 as b')).toMatchObject({ data: { exitCode: 0 } })
  await host('db remove shop --kind postgres')
  await host('db add shop --kind postgres')
  expect(await sql('select b from a')).toMatchObject({ data: { exitCode: 0, output: '42\n' } })

  await host('db add shop --kind redis')
  const ping = 'redis-cli -h yelto-shop-redis ping'
  expect(await host('exec --app shop --addon redis', ping)).toMatchObject({ data: { output: 'PONG\n' } })
})

it('ends a command in its container at its time limit, and when nobody waits for it any more', async () => {
  await host('deploy exec', node('one'))
  expect(await host('exec --app exec --timeout 1', 'sleep 98765')).toMatchObject({ data: { timedOut: true } })
  expect(await shell('pgrep -f "sleep 9876[5]"')).toBe('')
  // On a busy server Docker gets to a command only after its time limit.
  await shell('kill -STOP $(pidof containerd)')
  const late = await host('exec --app exec --timeout 1', 'touch /data/late; sleep 98765').finally(() =>
    shell('kill -CONT $(pidof containerd)'),
  )
  expect(late).toMatchObject({ data: { timedOut: true, output: '' } })
  expect(await host('exec --app exec', 'ls /data')).toMatchObject({ data: { output: '' } })
  expect(await shell('pgrep -f "sleep 9876[5]"')).toBe('')
  const script = 'python3 /usr/local/lib/yelto-host/yelto-host.py exec --app exec'
  // The reader leaves once the command runs.
  const reader = 'until [ -e /srv/yelto/apps/exec/data/begun ]; do sleep 0.1; done'
  await shell(`echo 'touch /data/begun; sleep 98765' | ${script} | { ${reader}; }`)
  await expect.poll(() => shell('pgrep -f "sleep 9876[5]"'), { timeout: 20_000 }).toBe('')
})

it('a domain that Caddy refuses stands in nobody’s way', async () => {
  await host('deploy own', site('one'))
  await server.write('/srv/yelto/caddy/etc/sites.d/mail.caddy', 'http://mail.example {\n\trespond "mail" 200\n}\n')
  expect(await host('domain add own mail.example')).toMatchObject({ code: 'PROXY_FAILED' })
  expect(await host('domain add own shop.example')).toMatchObject({ status: 0 })
  expect((await server.get('shop.example')).text).toBe('one')
  expect((await server.get('mail.example')).text).toBe('mail')
})

it('serves everything over HTTPS', async () => {
  await host('deploy secure', site('one'))
  expect(await host(`setup --domain ${DOMAIN} --tls internal`)).toMatchObject({ data: { tls: 'internal' } })
  await expect.poll(() => get('secure', '/', { https: true }), { timeout: 30_000 }).toBe('one')
  const known = (name: string) => `has_certificate("${name}.${DOMAIN}")`
  expect(await callOn(server, [known('secure'), known('nobody')])).toEqual([true, false])
  await host('deploy secure', node('two'))
  expect(JSON.parse(await get('secure', '/', { https: true })).version).toBe('two')

  // A browser keeps its connection for many requests, also while the application is updated.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 })
  const seen = new Set<string>()
  let over = false
  const browse = async () => {
    while (!over) seen.add(JSON.parse((await server.get(`secure.${DOMAIN}`, '/', { https: true, agent })).text).version)
  }
  const browser = browse()
  for (const next of ['three', 'four']) expect(await host('deploy secure', node(next))).toMatchObject({ status: 0 })
  over = true
  await browser
  agent.destroy()
  expect([...seen]).toEqual(['two', 'three', 'four'])
})
