import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { platform } from '#shared/platform'
import { removeHalfServers } from './half-servers.ts'

let cache: string
beforeEach(() => {
  cache = mkdtempSync(join(tmpdir(), 'npm-cache-'))
  vi.stubEnv('npm_config_cache', cache)
  onTestFinished(() => rmSync(cache, { recursive: true }))
})

const folderOf = (name: string) => join(cache, '_npx', createHash('sha512').update(name).digest('hex').slice(0, 16))
function put(name: string, files: readonly string[]) {
  for (const file of files) {
    const path = join(folderOf(name), file)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, '')
  }
}
const processesAre = (...commands: [pid: number, ppid: number, cmd: string][]) =>
  vi.spyOn(platform, 'processTable').mockResolvedValue(commands.map(([pid, ppid, cmd]) => ({ pid, ppid, cmd })))

const WHOLE = ['package.json', 'node_modules/.package-lock.json', 'node_modules/@a/b/package.json']
const HALF = ['node_modules/@a/b/package.json']

test.each([
  ['has all', WHOLE, [true, true]],
  ['was cut off at its first installation', HALF, [false, false]],
  ['was cut off while a newer version came', [...WHOLE, 'node_modules/@a/.b-Undch9lK/package.json'], [false, false]],
  ['has all, and a lock that nobody holds any more', [...WHOLE, 'concurrency.lock/x'], [true, true]],
])('a server that %s', async (_, files, left) => {
  processesAre()
  put('a', files)
  await removeHalfServers()
  expect([existsSync(folderOf('a')), existsSync(join(folderOf('a'), 'node_modules'))]).toEqual(left)
  expect(existsSync(join(folderOf('a'), 'concurrency.lock'))).toBe(false)
})

const PROGRAM = 6
const SCRIPT = 7
test.each<[string, [number, number, string][], boolean]>([
  ['npx', [[5, 1, 'npm exec a@latest --port 1']], true],
  ['npx on Windows', [[5, 1, '"C:\\node.exe" "C:\\npm\\bin\\npx-cli.js" -y "a@latest"']], true],
  // Both name nothing by which the folder could be known.
  ['npx with "--package"', [[5, 1, 'npm exec tool']], true],
  ['"npm create"', [[5, 1, 'npm create a@latest']], true],
  ['"npm create" on Windows', [[5, 1, '"C:\\node.exe" "C:\\npm\\bin\\npm-cli.js" create a']], true],
  [
    'a script of the installation',
    [
      [5, 1, 'npm exec tool'],
      [SCRIPT, 5, 'sh -c node install.js'],
    ],
    true,
  ],
  [
    'the server itself',
    [
      [5, 1, 'npm exec a@latest'],
      [PROGRAM, 5, 'node a'],
    ],
    true,
  ],
  [
    'a program of the project',
    [
      [5, 1, 'npm exec vite'],
      [PROGRAM, 5, 'sh -c vite'],
    ],
    false,
  ],
  ['an installation of the project', [[5, 1, 'npm install']], false],
])('half a server stays as long as it may still be installed or used: %s runs', async (_, commands, stays) => {
  put('a@latest', HALF)
  processesAre(...commands)
  vi.spyOn(platform, 'workingFolder').mockImplementation(async (pid) =>
    pid === SCRIPT ? join(folderOf('a@latest'), 'node_modules/a') : '/project',
  )
  await removeHalfServers()
  expect(existsSync(folderOf('a@latest'))).toBe(stays)
})

test('half a server goes as soon as the npx that was killed has ended', async () => {
  put('a', HALF)
  processesAre()
    .mockResolvedValueOnce([{ pid: 5, ppid: 1, cmd: 'npm exec a' }])
    .mockResolvedValue([])
  await removeHalfServers()
  expect(existsSync(folderOf('a'))).toBe(false)
})
