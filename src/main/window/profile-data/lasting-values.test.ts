import { mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createLastingValues, textsInUse } from './lasting-values.ts'

async function newFolder() {
  const folder = await mkdtemp(join(tmpdir(), 'lasting-'))
  onTestFinished(() => removeFolder(folder))
  return folder
}

test('edits that the user has given up stay away, whatever the closing pages still say', async () => {
  const folder = await newFolder()
  const values = createLastingValues(folder)
  for (const key of ['/w/a', '/w/б']) await values.keep('drafts', key, key)
  await values.keep('typed', 'place', 'kept')
  await values.keep('drafts', '/w/a', null)
  expect(await createLastingValues(folder).read('drafts')).toEqual(['/w/б'])

  const lastWords = values.keep('drafts', '/w/a', 'once more')
  await values.drop('drafts')
  await lastWords
  await values.keep('drafts', '/w/б', 'and once more')
  expect(await values.read('drafts')).toEqual([])
  await values.keep('drafts', '/w/a', 'of the next window')
  expect([await values.read('drafts'), await values.read('typed')]).toEqual([['of the next window'], ['kept']])
})

test('what was begun, and what media panes show, is known of every profile', async () => {
  const folder = await newFolder()
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('YELTO_DATA_DIR', folder)
  const work = join(folder, 'profiles', 'work', 'app')
  await createLastingValues(join(folder, 'app', 'common')).keep('chat-inputs', 'chat', 'img-1.png')
  await createLastingValues(join(work, 'common')).keep('left-input', 'pane', 'img-2.png')
  await createLastingValues(join(work, 'common')).keep('first-tasks', 'pane', 'img-3.png')
  const media = { items: [{ path: '/tmp/yelto-browser/shot-1.png' }], index: 0 }
  const workspaces = JSON.stringify({ workspaces: [{ panes: [{ media }] }] })
  await writeFile(join(work, 'state.json'), workspaces)
  expect(await textsInUse()).toBe(`img-1.png\nimg-2.png\nimg-3.png\n${workspaces}`)
})
