import { rmSync } from 'node:fs'
import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createLastingValues } from './lasting-values.ts'

test('edits that the user has given up stay away, whatever the closing pages still say', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'lasting-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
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
