import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { moveToTrash } from './trash.ts'

let folder = ''
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'trash-'))
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  removeFolder(folder)
})

test('two files of one name both stay in the trash, with the way back', async () => {
  const file = join(folder, 'план №1.md')
  for (const text of ['first', 'second']) {
    writeFileSync(file, text)
    await moveToTrash(file)
  }
  const trash = join(folder, 'data', 'Trash')
  expect(readdirSync(join(trash, 'files')).map((name) => readFileSync(join(trash, 'files', name), 'utf8'))).toEqual([
    'first',
    'second',
  ])
  expect(readFileSync(join(trash, 'info', 'план №1.md.2.trashinfo'), 'utf8')).toContain(`Path=${encodeURI(file)}\n`)
})

test('a name as long as the disk takes it fits into the trash', async () => {
  const name = `${'ы'.repeat(126)}.md`
  writeFileSync(join(folder, name), 'kept')
  await moveToTrash(join(folder, name))
  const trash = join(folder, 'data', 'Trash')
  const [kept] = readdirSync(join(trash, 'files'))
  expect(kept).toMatch(/^ы+\.md$/)
  expect(readFileSync(join(trash, 'info', `${kept}.trashinfo`), 'utf8')).toContain(encodeURI(name))
})

/** A volume of its own on nearly every Linux. */
const OTHER_VOLUME = '/dev/shm'
const deviceOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.dev
const hasOther = ![undefined, deviceOf(tmpdir())].includes(deviceOf(OTHER_VOLUME))

test.runIf(hasOther)(
  'a file that is reached by a link goes to the trash of its volume, not of the project',
  async () => {
    const project = mkdtempSync(join(OTHER_VOLUME, 'trash-'))
    const name = `${basename(project)}.md`
    const trash = join(OTHER_VOLUME, `.Trash-${process.getuid?.()}`)
    const kept = [join(trash, 'files', name), join(trash, 'info', `${name}.trashinfo`)]
    onTestFinished(() => {
      for (const path of [project, ...kept]) rmSync(path, { recursive: true, force: true })
      // Others may have a trash there.
      const isEmpty = ['files', 'info'].every((part) => readdirSync(join(trash, part)).length === 0)
      if (isEmpty) rmSync(trash, { recursive: true })
    })
    writeFileSync(join(project, name), 'kept')
    symlinkSync(project, join(folder, 'shop'))
    await moveToTrash(join(folder, 'shop', name))
    expect(readdirSync(project)).toEqual([])
    expect(kept.map((path) => readFileSync(path, 'utf8'))).toEqual([
      'kept',
      expect.stringContaining(`Path=${basename(project)}/${name}\n`),
    ])
  },
)

test('what does not exist cannot be moved', async () => {
  await expect(moveToTrash(join(folder, 'nothing'))).rejects.toThrow('ENOENT')
})
