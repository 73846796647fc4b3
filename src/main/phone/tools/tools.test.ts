import { createHash } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ZipFile } from 'yazl'
import { closeServer, listenOn } from '#main/base/http/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { PhoneTools, run } from './index.ts'
import { PHONE_TOOLS, type PhoneToolTable } from './releases.ts'

let folder: string
let server: Server
let requests = 0
let archive: Buffer

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tools-'))
  vi.stubEnv('PATH', join(folder, 'bin'))
  const zip = new ZipFile()
  for (const name of ['notes.txt', 'platform-tools/adb', 'platform-tools/lib/libc++.so']) {
    zip.addBuffer(Buffer.from(`#!/bin/sh\necho ${name}`), name)
  }
  zip.end()
  archive = Buffer.concat(
    await (zip.outputStream as NodeJS.ReadableStream & { toArray(): Promise<Buffer[]> }).toArray(),
  )
  requests = 0
  server = createServer(({ url }, response) => {
    requests++
    response.writeHead(url === '/zip' ? 200 : 404, { 'content-length': archive.length }).end(archive)
  })
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await closeServer(server)
  removeFolder(folder)
})

const digest = () => createHash('sha256').update(archive).digest('hex')

async function toolsFrom(path: string, sha256: string): Promise<PhoneTools> {
  const url = `http://127.0.0.1:${await listenOn(server)}${path}`
  const adb = { ...PHONE_TOOLS.adb, executable: 'adb', releases: { any: { url, sha256, kind: 'zip' } } } as const
  return new PhoneTools(join(folder, 'tools'), { ...PHONE_TOOLS, adb } satisfies PhoneToolTable)
}

test('a tool is downloaded once, checked, and taken out of its folder in the archive', async () => {
  const tools = await toolsFrom('/zip', digest())
  expect(await tools.find('adb')).toBeNull()
  const percents: number[] = []
  const [path, same] = await Promise.all([tools.ensure('adb', (pct) => percents.push(pct)), tools.ensure('adb')])
  expect([path, same, requests]).toEqual([join(folder, 'tools/platform-tools/adb'), path, 1])
  expect(await run(path, [])).toMatchObject({ code: 0, stdout: 'platform-tools/adb\n' })
  expect(existsSync(join(folder, 'tools/platform-tools/lib/libc++.so'))).toBe(true)
  expect(readFileSync(join(folder, 'tools/platform-tools/version.txt'), 'utf8')).toBe(`${PHONE_TOOLS.adb.version}\n`)
  expect(percents).toEqual([100])
})

test.each([
  ['a wrong digest', '/zip', () => '0'.repeat(64), 'контрольная сумма adb не совпала — файл повреждён или подменён'],
  ['no file', '/none', digest, 'не удалось скачать adb (HTTP 404) — проверьте интернет'],
])('%s installs nothing', async (_name, path, sha256, message) => {
  const tools = await toolsFrom(path, sha256())
  await expect(tools.ensure('adb')).rejects.toThrow(message)
  expect(existsSync(join(folder, 'tools'))).toBe(false)
})

test('the user’s own adb is used, also when it comes later, and no other while it is there', async () => {
  const tools = await toolsFrom('/zip', digest())
  expect(await tools.find('adb')).toBeNull()
  const own = join(folder, 'bin/adb')
  mkdirSync(join(folder, 'bin'))
  writeFileSync(own, '')
  chmodSync(own, 0o755)
  expect(await tools.ensure('adb')).toBe(own)
  expect(requests).toBe(0)
})

test('a downloaded tool of an earlier version stays in use, but for the one that must be of ours', async () => {
  const tools = await toolsFrom('/zip', digest())
  const findWith = async (id: 'adb' | 'scrcpy', version: string) => {
    const at = join(folder, 'tools', PHONE_TOOLS[id].folder)
    mkdirSync(at, { recursive: true })
    writeFileSync(join(at, id === 'adb' ? 'adb' : PHONE_TOOLS.scrcpy.executable), '')
    writeFileSync(join(at, 'version.txt'), `${version}\n`)
    return (await tools.find(id)) !== null
  }
  expect([await findWith('adb', '1.0'), await findWith('scrcpy', '1.0')]).toEqual([true, false])
  expect(await findWith('scrcpy', PHONE_TOOLS.scrcpy.version)).toBe(true)
})

test('a system without a release is told what to install', async () => {
  const adb = { ...PHONE_TOOLS.adb, releases: {} }
  const tools = new PhoneTools(folder, { ...PHONE_TOOLS, adb })
  await expect(tools.ensure('adb')).rejects.toThrow('adb: для этой системы сборки нет. Установите пакет adb')
})

test.each([
  [
    'a program that fails',
    ['/bin/sh', ['-c', '/bin/cat; echo no >&2; exit 3']],
    { code: 3, stdout: 'да', stderr: 'no\n' },
  ],
  ['none', ['/no/such/program', []], { code: null, stderr: expect.stringContaining('ENOENT') }],
  ['an argument that can’t be', ['/bin/sh', ['\0']], { code: null, stdout: '' }],
] as const)('%s is an answer too', async (_name, [bin, args], outcome) => {
  expect(await run(bin, args, { input: 'да' })).toMatchObject(outcome)
})

test('a program that takes too long is ended', async () => {
  expect(await run('/bin/sh', ['-c', 'exec /bin/sleep 60'], { timeoutMs: 500 })).toMatchObject({ code: null })
})
