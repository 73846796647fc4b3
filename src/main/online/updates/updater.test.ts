import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UpdaterEvent } from '#shared/window/shell'
import { initUpdater, toUpdateInfo, type Updater, type UpdaterDeps } from './updater.ts'

const { publicKey, privateKey } = generateKeyPairSync('ed25519')
const publisherKey = publicKey.export({ format: 'der', type: 'spki' }).subarray(-32).toString('base64')
const installer = Buffer.from('MZ new version')
const sha512 = createHash('sha512').update(installer).digest('base64')

let server: Server
let files: Record<string, string | Buffer>
let events: UpdaterEvent[]
let installs: string[]
/** Settles with the last event of the check that was started last. */
let ended: Promise<void>
let updater: Updater | undefined

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'log').mockImplementation(() => {})
  events = []
  installs = []
  const file = 'YeltoCode-1.3.0-setup.exe'
  files = {
    '/feed/latest.json': JSON.stringify({ version: '1.3.0', file, sha512, releaseNotes: ['Быстрее', { note: '' }] }),
    [`/feed/${file}`]: installer,
    [`/feed/${file}.sig`]: `${sign(null, Buffer.from(`1.3.0|${sha512}`), privateKey).toString('base64')}\n`,
  }
  server = createServer((request, response) => {
    const body = files[request.url!]
    response.writeHead(body === undefined ? 404 : 200).end(body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
})
afterEach(() => {
  updater?.stop()
  server.close()
})

function start(more: Partial<UpdaterDeps> & { sole?: boolean } = {}) {
  updater?.stop()
  let end = () => {}
  ended = new Promise((resolve) => {
    end = resolve
  })
  updater = initUpdater({
    feedUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed/`,
    defaultFeed: '',
    installed: false,
    publisherKey,
    version: '1.2.9',
    folder: mkdtempSync(join(tmpdir(), 'updates-')),
    send(event) {
      events.push(event)
      if (['downloaded', 'not-available', 'error'].includes(event.type)) end()
    },
    notify: () => {},
    isSoleInstance: () => more.sole ?? true,
    install: (path) => void installs.push(path),
    ...more,
  })
  return updater
}

test('a newer signed release is downloaded and installed at quit, unless another profile is open', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'updates-'))
  writeFileSync(join(folder, 'YeltoCode-1.2.9-setup.exe'), 'MZ that has been installed')
  start({ folder })
  await ended
  expect(readdirSync(folder)).toEqual(['YeltoCode-1.3.0-setup.exe'])
  expect(events.map(({ type }) => type)).toEqual(['checking', 'available', 'progress', 'downloaded'])
  updater?.atQuit()
  expect(installs).toEqual([expect.stringMatching(/YeltoCode-1\.3\.0-setup\.exe$/)])

  start({ sole: false })
  await ended
  updater?.atQuit()
  expect(installs).toHaveLength(1)
})

test.each([
  ['a foreign signature', () => ({ '/feed/YeltoCode-1.3.0-setup.exe.sig': 'AAAA' }), 'не совпала'],
  ['no signature', () => ({ '/feed/YeltoCode-1.3.0-setup.exe.sig': undefined as never }), 'недоступна: HTTP 404'],
  ['changed bytes', () => ({ '/feed/YeltoCode-1.3.0-setup.exe': 'MZ bad' }), 'скачалось с ошибкой'],
  [
    'a name outside the folder',
    () => ({ '/feed/latest.json': JSON.stringify({ version: '1.3.0', file: '../x.exe', sha512 }) }),
    'повреждена',
  ],
])('%s is not installed', async (_, change, reason) => {
  Object.assign(files, change())
  start()
  await ended
  expect(events.at(-1)).toMatchObject({ type: 'error', message: expect.stringContaining(reason) })
  updater?.atQuit()
  expect(installs).toEqual([])
})

test('a copy without installer and feed stays as it is', () => {
  expect(start({ feedUrl: '  ' })).toBeUndefined()
})

test('the same version is no update, and notes become one text', async () => {
  start({ version: '1.3.0' })
  await ended
  expect(events.at(-1)?.type).toBe('not-available')
  expect(toUpdateInfo({ version: '1.3.0', releaseNotes: ['a', { note: '' }, { note: 'b' }] }).releaseNotes).toBe(
    'a\n\nb',
  )
})

test('a page and a notification that fail are logged and cost no update; a second start does nothing', async () => {
  const broken = new Error('сломано')
  const fail = () => {
    throw broken
  }
  start({ send: fail, notify: fail })
  expect(initUpdater({} as UpdaterDeps)).toBeUndefined()
  expect(console.log).toHaveBeenCalledWith('[updater] initUpdater вызван повторно — пропускаю')
  await vi.waitFor(() =>
    expect(console.error).toHaveBeenCalledWith('[updater] не удалось показать уведомление:', broken),
  )
  expect(console.error).toHaveBeenCalledWith('[updater] не удалось отправить событие в renderer:', broken)
  updater?.atQuit()
  expect(installs).toHaveLength(1)
})
