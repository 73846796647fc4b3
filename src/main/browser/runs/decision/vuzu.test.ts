import { chmodSync, existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { loopbackPorts } from '#main/base/platform'
import { sha256 } from '#shared/platform'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { createVuzu, type Vuzu } from './vuzu.ts'

/** Installs a server that knows its key; the package "broken.whl" cannot be installed. */
const UV = `#!${process.execPath}
const fs = require('node:fs')
const [command, ...args] = process.argv.slice(2)
if (command === 'venv') fs.mkdirSync(args[0] + '/bin', { recursive: true })
else if (args.at(-1).endsWith('/broken.whl')) {
  console.error('нет такого пакета')
  process.exit(1)
} else {
  const server = "require('node:http').createServer((asked, answer) => { answer.statusCode = asked.headers.authorization === 'Bearer ' + process.env.VUZU_API_KEY ? 200 : 401; answer.end('{}') }).listen(Number(process.argv[4]), '127.0.0.1')"
  fs.writeFileSync(args[2] + '/bin/vuzu', '#!' + process.execPath + '\\n' + server, { mode: 0o755 })
}
`

const packages = createServer((_request, response) => response.end('пакет'))
let port: number
beforeAll(async () => {
  port = await listenOn(packages)
})
afterAll(() => closeServer(packages))

let root: string
let vuzu: Vuzu | undefined
let busy = false
const states: string[] = []

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'vuzu-'))
  writeFileSync(join(root, 'uv'), UV)
  chmodSync(join(root, 'uv'), 0o755)
  vi.stubEnv('PATH', root + delimiter + process.env.PATH)
  states.length = 0
  busy = false
})
afterEach(async () => {
  await vuzu?.dispose()
  vi.unstubAllEnvs()
  removeFolder(root)
})

function create(file: string, content = 'пакет'): Vuzu {
  const made = createVuzu({
    folder: join(root, 'model'),
    source: `http://127.0.0.1:${port}/${file}#sha256=${sha256(content)}`,
    busy: () => busy,
    changed: () => void states.push(made.status().state),
  })
  vuzu = made
  return made
}

test('the model is installed once, answers only to its key, and leaves nothing when it is removed', async () => {
  const model = create('vuzu.whl')
  await expect(model.connection()).rejects.toThrow('установите локальную модель')
  const [{ base, key }, same] = await Promise.all([model.install(), model.install()])
  expect(same.key).toBe(key)
  expect(states).toEqual(['installing', 'starting', 'ready'])
  const status = async (token: string) =>
    (await fetch(`${base}/models`, { headers: { Authorization: `Bearer ${token}` } })).status
  expect([await status(key), await status('x')]).toEqual([200, 401])
  // Web pages reach none of these.
  expect(loopbackPorts()).toEqual([Number(new URL(base).port)])
  expect(await model.connection()).toEqual({ base, key })

  busy = true
  await expect(model.remove()).rejects.toThrow('Сначала остановите текущую задачу')
  busy = false
  await model.remove()
  expect([model.status().state, existsSync(join(root, 'model'))]).toEqual(['missing', false])
  await expect(status(key)).rejects.toThrow()
  expect(loopbackPorts()).toEqual([])
})

test.each([
  ['broken.whl', 'пакет', 'нет такого пакета'],
  ['vuzu.whl', 'другой пакет', 'контрольная сумма не совпала'],
])('an installation of %s (%s) that fails says why, and can be tried again', async (file, content, reason) => {
  const model = create(file, content)
  await expect(model.install()).rejects.toThrow()
  expect(model.status()).toMatchObject({ state: 'error', message: `Установка Vuzu прервана: ${reason}` })
  await expect(model.connection()).rejects.toThrow('установите локальную модель')
  expect(existsSync(join(root, 'model'))).toBe(false)
})

test('an installation that the end of the application cuts off leaves nothing', async () => {
  const model = create('vuzu.whl')
  const installing = expect(model.install()).rejects.toThrow('Установка Vuzu прервана')
  await model.dispose()
  expect([model.status().state, existsSync(join(root, 'model'))]).toEqual(['error', false])
  await installing
})
