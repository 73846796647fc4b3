// From projects as people have them to a real Docker, while the cloud behaves as badly as it can.
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { testKeychain } from '../../src/main/base/platform/testing.ts'
import { createCloud } from '../../src/main/online/hosting/cloud/client.ts'
import { createHostingService, type HostingService } from '../../src/main/online/hosting/service.ts'
import { openProject } from '../../src/main/online/hosting/testing.ts'
import { type CloudMood, startCloud } from '../hosting/cloud.ts'
import { removeFolder } from '../remove-folder.ts'
import { startServer } from './server.ts'

/** How often two projects are published while the cloud has its moods. */
const ROUNDS = Number(process.env.ROUNDS ?? 10)
const SEED = Number(process.env.SEED ?? Date.now() % 100_000)

const folder = mkdtempSync(join(tmpdir(), 'yelto-publishing-'))
let rented: Awaited<ReturnType<typeof startServer>>
let own: Awaited<ReturnType<typeof startServer>>
let cloud: Awaited<ReturnType<typeof startCloud>>
let service: HostingService
let rentedId: string
let ownId: string

function project(name: string, files: Record<string, string>) {
  const root = join(folder, name)
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  return root
}
const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', '-c', 'protocol.file.allow=always', ...args], {
    cwd,
    stdio: 'ignore',
  })
const addressOf = (host: string, app: string) => `${app}.${host.replaceAll('.', '-')}.apps.example`
const shownOn = async (server: typeof own, app: string, path?: string) =>
  (await server.get(addressOf(server.host, app), path)).text

beforeAll(async () => {
  ;[rented, own] = await Promise.all([startServer({ real: true }), startServer()])
  cloud = await startCloud(rented.host)
  const account = { email: 'anna@example.org' }
  const client = createCloud({
    address: cloud.address,
    fixedToken: '',
    prefix: 'ylt_',
    passes: `${cloud.address}/account`,
    folder: join(folder, 'hosting'),
    keychain: testKeychain(),
    account: { getAccount: async () => account, readSession: async () => ({ token: 'session', account }) },
  })
  service = createHostingService({
    folder: join(folder, 'hosting'),
    cloud: client.cloud,
    paymentHosts: [],
    addressDomain: 'apps.example',
    tls: 'off',
    mirror: '',
    sshBinary: () => 'ssh',
    runtime: () => import('../../src/main/online/hosting/server/index.ts'),
    openProject,
    emit() {},
    openUrl() {},
  })
  const key = await service.publicKey()
  await own.allow(key)
  ownId = (await service.addOwnServer({ ...own, name: 'mine' })).id
  // As a new machine does: the key arrives some time after the cloud has called it active.
  await service.money.order({ planId: 'p1', billingMode: 'monthly', location: 'de', hostname: 'rented' })
  rentedId = `cloud:${cloud.services[0]!.id}`
  setTimeout(() => void rented.allow(key), 4_000)
  await service.snapshot(true)
  expect((await service.prepare(rentedId)).runtime.state).toBe('ready')
})
afterAll(async () => {
  await Promise.all([rented?.stop(), own?.stop(), cloud?.close()])
  removeFolder(folder)
})

it('a project with a submodule, links and variables of its build arrives whole, and live keys stay', async () => {
  const theme = project('theme', { 'theme.css': 'green' })
  git(theme, 'init', '-q')
  git(theme, 'add', '.')
  git(theme, 'commit', '-qm', 'a')
  const build = `
const { cpSync, mkdirSync, readFileSync, writeFileSync } = require('node:fs')
mkdirSync('dist')
cpSync('public', 'dist', { recursive: true })
writeFileSync('dist/index.html', process.env.VITE_API + ' ' + readFileSync('theme/theme.css'))
writeFileSync('dist/lines', String(process.env.GOOGLE_KEY.split('\\n').length))`
  const first = project('first/web', {
    'package.json': JSON.stringify({ scripts: { build: 'node build.js' } }),
    'build.js': build,
    'assets/logo.svg': 'logo',
    'public/.well-known/assetlinks.json': '[]',
    '.env': 'VITE_API=https://api.example/?a=$b"c\nSTRIPE_KEY=test\nNODE_ENV=development\nGOOGLE_KEY="a\\nb"',
  })
  symlinkSync('../assets/logo.svg', join(first, 'public/logo.svg'))
  symlinkSync('../assets', join(first, 'public/static'))
  symlinkSync('/etc/hostname', join(first, 'public/outside'))
  git(first, 'init', '-q')
  git(first, 'submodule', 'add', '-q', theme, 'theme')

  await service.appEnv(rentedId, 'web', { set: { STRIPE_KEY: 'live' } })
  const result = await service.deploy({ serverId: rentedId, root: first })
  expect(result).toMatchObject({
    app: { kind: 'static' },
    envKeys: ['VITE_API', 'GOOGLE_KEY'],
    envKept: ['STRIPE_KEY'],
    left: ['public/outside (ссылка за пределы проекта)', 'переменные NODE_ENV (режим разработки)'],
  })
  const pages = ['/', '/logo.svg', '/static/logo.svg', '/.well-known/assetlinks.json', '/.well-known/none', '/lines']
  expect(await Promise.all(pages.map((path) => shownOn(rented, 'web', path)))).toEqual([
    'https://api.example/?a=$b"c green',
    'logo',
    'logo',
    '[]',
    '',
    '2',
  ])
  expect((await rented.run(['grep', 'STRIPE', '/srv/yelto/apps/web/env'])).stdout).toBe('STRIPE_KEY=live\n')

  const other = project('other/web', { 'index.html': 'other' })
  await expect(service.deploy({ serverId: rentedId, root: other })).rejects.toThrow(`оно из папки ${first}`)
  expect(await shownOn(rented, 'web')).toContain('green')
})

it.each(['package.json', 'Dockerfile'])('an application gets its variables for its build too (%s)', async (kind) => {
  const value = `it's "a" \\ $HOME #b`
  const build = `
const { writeFileSync } = require('node:fs')
writeFileSync('built', process.env.NEXT_PUBLIC_API)
writeFileSync('lines', String(process.env.KEY.split('\\n').length))
writeFileSync('mode', String(process.env.NODE_ENV))`
  const server = `
const { spawnSync } = require('node:child_process')
const { readFileSync } = require('node:fs')
const [built, ...others] = ['built', 'lines', 'mode'].map((name) => readFileSync(name, 'utf8'))
const copies = String(spawnSync('grep', ['-rlF', built, '/app']).stdout).trim()
const answer = [built, ...others, process.env.NODE_ENV !== 'development', copies].join('; ')
require('node:http').createServer((_, response) => response.end(answer)).listen(process.env.PORT)`
  const dockerfile = `FROM node:22-slim
WORKDIR /app
COPY . .
ARG NEXT_PUBLIC_API=http://localhost
ARG KEY
RUN node build.js
CMD ["node", "server.js"]`
  const root = project(`built/${kind.toLowerCase().replace('.', '-')}`, {
    'package.json': JSON.stringify({ scripts: { build: 'node build.js', start: 'node server.js' } }),
    'build.js': build,
    'server.js': server,
    '.env': `NEXT_PUBLIC_API="${value.replaceAll('"', '\\"')}"\nKEY="a\\nb"\nNODE_ENV=development`,
    ...(kind === 'Dockerfile' && { Dockerfile: dockerfile }),
  })
  const { app } = await service.deploy({ serverId: rentedId, root })
  // Nothing but the build's own result holds the value.
  expect(await shownOn(rented, app.name)).toBe(`${value}; 2; undefined; true; /app/built`)
  const { lines } = (await service.snapshot()).jobs.find((job) => job.app === app.name)!
  expect(lines.join('\n')).toContain('ARG NEXT_PUBLIC_API')
  expect(lines.join('\n')).not.toContain('HOME #b')
})

it(`each project stays on its server, whatever the cloud answers (SEED=${SEED})`, async () => {
  let state = SEED
  const random = (below: number) => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31
    return Math.floor((state / 2 ** 31) * below)
  }
  const moods: CloudMood[] = ['well', 'hangs', 'fails', 'babbles', 'forgets']
  const tally: Record<string, number> = {}
  const count = (what: string) => {
    tally[what] = (tally[what] ?? 0) + 1
  }
  const sites = [
    { server: rented, id: rentedId, name: 'rented', folder: 'left/shop', shown: '' },
    { server: own, id: ownId, name: 'mine', folder: 'right/shop', shown: '' },
  ]
  const publish = async (site: (typeof sites)[number], serverId: string, text: string) => {
    const root = project(site.folder, { 'index.html': text })
    await service.deploy({ serverId, root })
    site.shown = text
  }
  for (const site of sites) await publish(site, site.id, `${site.name} 0`)
  cloud.setMood(() => {
    const mood = moods[random(moods.length)]!
    count(`cloud ${mood}`)
    return mood
  })
  for (let round = 1; round <= ROUNDS; round++) {
    await service.snapshot(true)
    // An agent that names no server must never be led to the one that happens to be left.
    await expect(service.pickServer()).rejects.toMatchObject({ code: 'AMBIGUOUS' })
    for (const site of sites) {
      try {
        await publish(site, site.id, `${site.name} ${round}`)
        count('published')
      } catch (error) {
        // True only for a server of a cloud that says it has none.
        expect([site.name, (error as Error).message]).toEqual(['rented', 'Сервер не найден'])
        count('refused')
      }
    }
    for (const site of sites) expect(await shownOn(site.server, 'shop')).toBe(site.shown)
  }
  console.log(tally)
})
