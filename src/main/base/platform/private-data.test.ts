import { chmodSync, mkdirSync, mkdtempSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { activateProfile } from './data-roots.ts'

let home: string
const at = (path: string) => join(home, path)
const modes = (...paths: string[]) => paths.map((path) => (statSync(at(path)).mode & 0o7777).toString(8))
function folder(path: string, mode = 0o755) {
  mkdirSync(at(path), { recursive: true })
  chmodSync(at(path), mode)
}

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'private-'))
  folder('.')
  vi.stubEnv('HOME', home)
  vi.stubEnv('YELTO_PROFILE', 'default')
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  removeFolder(home)
})

function start(dataDir?: string) {
  vi.stubEnv('YELTO_DATA_DIR', dataDir && at(dataDir))
  activateProfile(at('.config/YeltoCode'))
}

test('the usual folders of an older version are closed, and nothing around them', () => {
  for (const path of ['.yeltocode', '.config', '.config/YeltoCode']) folder(path)
  writeFileSync(at('.yeltocode/notes.txt'), '')
  start()
  expect(modes('.yeltocode', '.config/YeltoCode', '.config', '.')).toEqual(['700', '700', '755', '755'])
})

test('a chosen folder is closed when it is new, empty or holds only our files', () => {
  for (const path of ['empty', 'old', 'old/scrollback']) folder(path)
  writeFileSync(at('old/profiles.json.bak'), '')
  for (const path of ['new', 'empty', 'old']) start(path)
  expect(modes('new', 'empty', 'old')).toEqual(['700', '700', '700'])
})

test.each([
  ['the home folder', '.', 0o755, []],
  ['a folder like /tmp', 'tmp', 0o1777, []],
  ['a folder with other things', 'work', 0o755, ['project']],
])('%s keeps its mode, and only our own entries are closed', (_what, path, mode, others) => {
  folder(path, mode)
  for (const name of ['scrollback', ...others]) folder(`${path}/${name}`)
  start(path)
  expect(modes(path, `${path}/scrollback`, `${path}/app`)).toEqual([mode.toString(8), '700', '700'])
  for (const name of others) expect(modes(`${path}/${name}`)).toEqual(['755'])
})
