import { execFileSync } from 'node:child_process'
import { mkdtempSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { answerLocalFile } from './local-files.ts'

const folder = mkdtempSync(join(tmpdir(), 'files-'))
for (const name of ['a.png', 'фильм.mp4', 'page.html', 'doc.pdf', 'huge.png'])
  writeFileSync(join(folder, name), '0123456789')
truncateSync(join(folder, 'huge.png'), 100_000_000)
execFileSync('mkfifo', [join(folder, 'fifo.png')])
afterAll(() => removeFolder(folder))

const ask = async (file: string, kind: string, Range = '') => {
  const request = { url: '', kind, headers: { Range }, navigation: false, topFrame: true, body: '' }
  const answer = await answerLocalFile(`/.file${folder}/${file}`, request)
  return answer && [answer.status ?? 200, answer.type, answer.body.toString(), answer.headers?.['content-range']]
}

test('pictures come whole, films in the parts that the player asks for', async () => {
  expect(await ask('a.png', 'Image')).toEqual([200, 'image/png', '0123456789', undefined])
  expect(await ask('фильм.mp4', 'Media', 'bytes=4-')).toEqual([206, 'video/mp4', '456789', 'bytes 4-9/10'])
  expect(await ask('фильм.mp4', 'Media', 'bytes=2-4')).toEqual([206, 'video/mp4', '234', 'bytes 2-4/10'])
})

test.each([
  ['a.png', 'Fetch'],
  ['page.html', 'Document'],
  ['missing.png', 'Image'],
  ['fifo.png', 'Image'],
  ['huge.png', 'Image'],
  ['', 'Image'],
])('"%s" as %s is refused', async (file, kind) => {
  expect(await ask(file, kind)).toBeUndefined()
})

test('a PDF may fill a frame', async () => {
  expect(await ask('doc.pdf', 'Document')).toEqual([200, 'application/pdf', '0123456789', undefined])
})
