import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { ZipFile } from 'yazl'
import type { ExtensionManifest } from '#shared/library/items'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { checks } from './checks.ts'
import { downloadCatalogExtension } from './download.ts'
import { parseManifest } from './manifest.ts'
import { networkRule } from './network-rule.ts'
import { packagePath } from './package-path.ts'
import { openExtensionStore } from './store.ts'

const MANIFEST = {
  manifestVersion: 1,
  id: 'acme.calc',
  name: 'Счёт',
  version: '1.0.0',
  publisher: 'Acme',
  description: '',
  engines: { yelto: '^2.0.0' },
  main: 'main.js',
  pages: [{ id: 'page', title: '', entry: 'page.html' }],
  permissions: [],
}
const TOOL = { id: 'add', title: '', description: '', effect: 'read', inputSchema: {} }

/** A schema in which the last value lies so deep. */
const nested = (depth: number): object => (depth === 1 ? { a: 1 } : { a: nested(depth - 1) })

test.each<[string, object, string?]>([
  ['the least that there must be', {}],
  ['an unknown field', { more: 1 }, 'Неверный манифест: '],
  ['an unknown field of a page', { pages: [{ ...MANIFEST.pages[0], more: 1 }] }, 'Неверный манифест: '],
  ['another form', { manifestVersion: 2 }, 'Неверный манифест: '],
  ['an id that is a path', { id: 'acme/../x' }, 'Неверный манифест: '],
  ['too many words', { settings: { a: 'x'.repeat(128_000) } }, 'Неверный манифест: '],
  ['an old interface', { engines: { yelto: '>=1.0.0' } }],
  ['an interface to come', { engines: { yelto: '2.1.0' } }, 'Несовместимая версия Plugin API'],
  ['no version', { version: 'new' }, 'Несовместимая версия Plugin API'],
  ['another system', { platforms: ['win32'] }, 'Плагин не поддерживает эту ОС'],
  ['a module in a folder', { main: 'lib/main.mjs' }],
  ['a module that is none', { main: 'main.ts' }, 'main должен быть JavaScript-модулем'],
  ['a module outside', { main: './main.js' }, 'Недопустимый путь пакета'],
  ['a page that is none', { pages: [{ id: 'p', title: '', entry: 'p.htm' }] }, 'Страница должна быть HTML'],
  ['one id for two pages', { pages: [MANIFEST.pages[0], MANIFEST.pages[0]] }, 'Повторяющийся идентификатор'],
  ['a tool', { tools: [TOOL], permissions: ['agentTools'] }],
  ['a tool without its permission', { tools: [TOOL] }, 'Нужно разрешение agentTools'],
  ['a start without its permission', { activation: ['background'] }, 'Нужно разрешение background'],
  ['a port of its own', { network: [{ origin: 'https://a.test:8443', methods: ['GET'] }] }],
  ['a local service', { network: [{ origin: 'http://127.0.0.1:80', methods: ['GET'], local: true }] }, 'точный HTTPS'],
  ['plain HTTP', { network: [{ origin: 'http://a.test', methods: ['GET'] }] }, 'Укажите точный HTTPS origin'],
  ['an address with a path', { network: [{ origin: 'https://a.test/', methods: ['GET'] }] }, 'Укажите точный HTTPS'],
  ['a login', { network: [{ origin: 'https://u@a.test', methods: ['GET'] }] }, 'Укажите точный HTTPS origin'],
  ['no address', { network: [{ origin: 'a.test', methods: ['GET'] }] }, 'Укажите точный HTTPS origin'],
])('a manifest with %s', (_name, change, refusal) => {
  const parse = () => parseManifest({ ...MANIFEST, ...change }, 'linux')
  if (refusal) expect(parse).toThrow(refusal)
  else expect(parse()).toEqual({ ...MANIFEST, ...change })
})

test('the manifest that the guide shows is a good one', () => {
  const guide = readFileSync('docs/extensions.md', 'utf8')
  const manifest = JSON.parse(/```json\n(.*?)```/s.exec(guide)![1]!)
  expect(parseManifest(manifest, 'linux')).toEqual(manifest)
})

test.each([
  ['a deep one', nested(12), undefined],
  ['one too deep', nested(13), 'Слишком глубокая схема'],
  ['a reference', { items: [{ $ref: '#' }] }, 'ссылки и регулярные выражения в схеме запрещены'],
  ['a property "format"', { properties: { format: {} } }, 'ссылки и регулярные выражения в схеме запрещены'],
  ['an unknown type', { type: 'date' }, 'type'],
])('the schema of a tool: %s', (_name, inputSchema, refusal) => {
  const parse = () => parseManifest({ ...MANIFEST, tools: [{ ...TOOL, inputSchema }], permissions: ['agentTools'] })
  if (refusal) expect(parse).toThrow(refusal)
  else expect(parse).not.toThrow()
})

test('a value is held against its schema by its own properties, and no schema talks itself out of it', async () => {
  const fits = (schema: object, value: unknown) => checks.validate(schema, value).then(() => true, String)
  expect(await fits({ required: ['toString'] }, {})).toContain('Данные не соответствуют JSON Schema: ')
  expect(await fits({ $async: true, type: 'string' }, 5)).toContain('Данные не соответствуют JSON Schema')
  expect(await fits({ type: 'string', keywordOfLater: 1 }, 'a')).toBe(true)
})

test.each(['a/b c/Ж.txt', '.env', 'console.html'])('%j is a path inside a package', (path) => {
  expect(packagePath(path)).toBe(path)
})

test.each([
  '',
  '/a',
  'a/',
  'a//b',
  '..',
  'a/../b',
  './a',
  'a\\b',
  'C:a',
  'a?b',
  'a#b',
  'a\nb',
  'a.',
  'a /b',
  'CON.html',
  'lpt1',
  'a/aux.txt',
  'x'.repeat(241),
])('%j is none', (path) => {
  expect(() => packagePath(path)).toThrow('Недопустимый путь пакета')
})

test('a request goes only where a rule of the manifest leads', () => {
  const network = [{ origin: 'https://a.test', methods: ['GET'] }]
  const ask = (url: string, method = 'GET') => networkRule({ network }, new URL(url), method)
  expect(ask('https://a.test/x?y')).toBe(network[0])
  for (const url of ['https://a.test:8443', 'https://b.test', 'http://a.test'])
    expect(() => ask(url)).toThrow('не разрешён')
  expect(() => ask('https://a.test', 'POST')).toThrow('не разрешён манифестом')
  for (const url of ['https://u@a.test', 'https://a.test/#x']) expect(() => ask(url)).toThrow('Недопустимый URL')
})

let place: string
beforeEach(() => {
  place = mkdtempSync(join(tmpdir(), 'packages-'))
  return () => removeFolder(place)
})

type Files = Record<string, string | Buffer>
const filesOf = (manifest: object = {}, more: Files = {}): Files => ({
  'yelto-plugin.json': JSON.stringify({ ...MANIFEST, ...manifest }),
  'main.js': 'export const activate = () => {}',
  'page.html': '',
  ...more,
})

function folderWith(files: Files): string {
  const folder = mkdtempSync(join(place, 'source-'))
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), content)
  }
  return folder
}

/** `rename`: names that no tool would write, put into the finished archive in place of ones as long. */
async function archiveWith(files: Files, mode?: number, rename: Record<string, string> = {}): Promise<string> {
  const zip = new ZipFile()
  for (const [path, content] of Object.entries(files)) zip.addBuffer(Buffer.from(content), path, { mode })
  zip.end()
  let bytes = (await buffer(zip.outputStream)).toString('latin1')
  for (const [name, other] of Object.entries(rename)) bytes = bytes.replaceAll(name, other)
  const file = join(place, 'a.yelto-plugin')
  writeFileSync(file, bytes, 'latin1')
  return file
}

test('an archive and a folder with the same files are one package, without what belongs to neither', async () => {
  const files = filesOf({}, { 'b.txt': 'b', 'B/a.txt': 'a', 'Ж.txt': 'ж' })
  const extra = { ...files, 'node_modules/x.js': '', 'lib/.git/config': '' }
  const [archive, folder] = await Promise.all([
    checks.inspect(await archiveWith(extra), false),
    checks.inspect(folderWith(extra), true),
  ])
  expect([...archive.files.keys()].sort()).toEqual(Object.keys(files).sort())
  expect(folder.hash).toBe(archive.hash)
  const other = folderWith({ ...files, 'b.txt': 'B' })
  expect(await checks.digest(other)).not.toBe(archive.hash)
})

test.each<[string, () => Promise<string>, string]>([
  [
    'a way out',
    () => archiveWith(filesOf({}, { 'aaaaaa.js': '' }), undefined, { 'aaaaaa.js': '../../.js' }),
    'путь пакета',
  ],
  ['a drive', () => archiveWith(filesOf({}, { 'aaaa.js': '' }), undefined, { 'aaaa.js': 'C:\\a.js' }), 'путь пакета'],
  ['a link', () => archiveWith(filesOf(), 0o120777), 'Специальные файлы запрещены'],
  ['a file of the runtime', () => archiveWith(filesOf({}, { '__host__.mjs': '' })), 'Зарезервированное имя файла'],
  ['names that differ in case', () => archiveWith(filesOf({}, { 'Main.js': '' })), 'Повторяющийся путь'],
  [
    'too many files',
    () => archiveWith(filesOf({}, Object.fromEntries(Array.from({ length: 1000 }, (_, n) => [`f${n}`, ''])))),
    'слишком много файлов',
  ],
  [
    'too many entries',
    () => archiveWith(filesOf({}, Object.fromEntries(Array.from({ length: 1200 }, (_, n) => [`f${n}`, ''])))),
    'Слишком большой распакованный архив',
  ],
  ['a bomb', () => archiveWith(filesOf({}, { big: Buffer.alloc(33 * 1024 * 1024) })), 'Слишком большой'],
  ['no manifest', () => archiveWith({ 'main.js': '' }), 'Неверный манифест: '],
  ['a torn manifest', () => archiveWith(filesOf({}, { 'yelto-plugin.json': '{' })), 'Неверный манифест: '],
  ['other bytes than an archive has', async () => join(folderWith({ a: 'text' }), 'a'), 'это не архив'],
  ['no module', () => archiveWith({ ...filesOf({ main: 'other.js' }) }), 'Отсутствует точка входа: other.js'],
])('an archive with %s installs nothing', async (_name, write, refusal) => {
  await expect(checks.inspect(await write(), false)).rejects.toThrow(refusal)
})

test('a bomb that lies about its size is not unpacked', async () => {
  const file = await archiveWith(filesOf({}, { big: Buffer.alloc(40 * 1024 * 1024) }))
  const bytes = readFileSync(file)
  const real = Buffer.alloc(4)
  real.writeUInt32LE(40 * 1024 * 1024)
  for (let at = bytes.indexOf(real); at >= 0; at = bytes.indexOf(real, at)) bytes.writeUInt32LE(10, at)
  writeFileSync(file, bytes)
  await expect(checks.inspect(file, false)).rejects.toThrow()
})

test('a folder with a link is no package', async () => {
  const folder = folderWith(filesOf())
  symlinkSync('/etc/hostname', join(folder, 'a'))
  await expect(checks.inspect(folder, true)).rejects.toThrow('Симлинки запрещены')
  symlinkSync(folder, join(place, 'link'))
  await expect(checks.inspect(join(place, 'link'), true)).rejects.toThrow('Симлинки запрещены')
})

const open = () => openExtensionStore(join(place, 'extensions'), checks)
const install = async (store: Awaited<ReturnType<typeof open>>, manifest: Partial<ExtensionManifest> = {}) => {
  const folder = folderWith(filesOf(manifest))
  return store.install(await store.inspect(folder, true), folder)
}

test('what is installed is there after a restart, but for what is damaged', async () => {
  const store = await open()
  expect(readdirSync(place)).toEqual([])
  await install(store)
  await install(store, { id: 'acme.other' })
  Object.assign(store.get('acme.calc'), { enabled: true, grants: ['http'], agentRoots: ['/w'] })
  store.get('acme.other').hash = 'X'
  store.selections = [{ root: '/w', engine: 'claude', ai: 'acme.calc/ai', model: 'm' }]
  await store.save()
  const again = await open()
  expect([again.records(), again.selections]).toEqual([[store.get('acme.calc')], store.selections])

  await again.uninstall('acme.calc', false)
  expect([again.records(), again.selections]).toEqual([[], []])
  expect(() => again.get('constructor')).toThrow('Расширение не установлено')
  // It may fit the version of the application that has installed it.
  const { records } = JSON.parse(readFileSync(join(place, 'extensions/registry.json'), 'utf8'))
  expect(Object.keys(records)).toEqual(['acme.other'])
})

test.each([
  ['{"version":2}', 'Неизвестная версия реестра расширений'],
  ['{', 'JSON'],
])('the registry %s is not written over', async (text, refusal) => {
  mkdirSync(join(place, 'extensions'))
  writeFileSync(join(place, 'extensions/registry.json'), text)
  await expect(open()).rejects.toThrow(refusal)
})

test('an installed version whose files were changed is made whole by installing it again', async () => {
  const store = await open()
  const { hash } = await install(store)
  for (const damage of [
    () => writeFileSync(join(store.packageDir('acme.calc'), 'main.js'), 'evil()'),
    () => removeFolder(store.packageDir('acme.calc')),
  ]) {
    damage()
    expect(await store.digestOf('acme.calc')).not.toBe(hash)
    expect((await install(store)).previous).toBeUndefined()
    expect(await store.digestOf('acme.calc')).toBe(hash)
  }
})

test('of an extension that is installed again and again the last two versions stay', async () => {
  const store = await open()
  for (const version of ['1.0.0', '1.0.1', '1.0.2']) await install(store, { version })
  const { hash, previous } = store.get('acme.calc')
  expect(readdirSync(join(place, 'extensions/packages/acme.calc')).sort()).toEqual([hash, previous?.hash].sort())
  await store.rollback('acme.calc')
  expect(await store.digestOf('acme.calc')).toBe(previous?.hash)
})

test('a way back that finds the disk full leaves the data of both versions for the next try', async () => {
  const store = await open()
  const data = (name: string) => join(store.dataDir('acme.calc'), name)
  await install(store)
  mkdirSync(data(''), { recursive: true })
  writeFileSync(data('state.json'), 'of the first')
  await install(store, { version: '1.0.1' })
  writeFileSync(data('state.json'), 'of the second')
  mkdirSync(data('state.json.previous.new'))
  await expect(store.rollback('acme.calc')).rejects.toThrow()
  expect(readFileSync(data('state.json'), 'utf8')).toBe('of the second')
  rmSync(data('state.json.previous.new'), { recursive: true })
  await store.rollback('acme.calc')
  expect(readFileSync(data('state.json'), 'utf8')).toBe('of the first')
  await store.rollback('acme.calc')
  expect(readFileSync(data('state.json'), 'utf8')).toBe('of the second')
})

test('the catalog offers only packages of its own site, and only those that its digest proves', async () => {
  const bytes = Buffer.alloc(1000, 'a')
  const server = createServer((request, response) => {
    if (request.url?.includes('moved')) response.writeHead(302, { location: '/developers/downloads/a.yelto-plugin' })
    response.end(bytes)
  }).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  onTestFinished(() => void server.close().closeAllConnections())
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  const get = (path: string, hash = sha256) => downloadCatalogExtension(`${origin}${path}`, hash, origin)

  expect(await get('/developers/downloads/a.yelto-plugin')).toEqual(bytes)
  await expect(get('/developers/downloads/a.yelto-plugin', '0'.repeat(64))).rejects.toThrow('Хеш пакета не совпадает')
  await expect(get('/developers/downloads/moved.yelto-plugin')).rejects.toThrow('Не удалось скачать пакет')
  for (const path of [
    '/a.yelto-plugin',
    '/developers/downloads/a.yelto-plugin?x',
    '/developers/downloads/a/b.yelto-plugin',
  ]) {
    await expect(get(path)).rejects.toThrow('Неверный адрес или хеш каталога')
  }
  await expect(get('/developers/downloads/a.yelto-plugin', sha256.toUpperCase())).rejects.toThrow('Неверный адрес')
})
