import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { createHotfix } from './hotfix.ts'

const { publicKey, privateKey } = generateKeyPairSync('ed25519')
const publisherKey = publicKey.export({ format: 'der', type: 'spki' }).subarray(-32).toString('base64')

let folder: string

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'hotfix-'))
  mkdirSync(join(folder, 'renderer'))
  writeFileSync(join(folder, 'renderer/index.html'), '<p>new</p>')
  writeFileSync(join(folder, 'version.txt'), '1.2.3\n')
  const digest = createHash('sha256').update('<p>new</p>').digest('hex')
  const manifest = Buffer.from(JSON.stringify({ 'index.html': digest }))
  writeFileSync(join(folder, 'manifest.json'), manifest)
  writeFileSync(join(folder, 'manifest.sig'), sign(null, manifest, privateKey).toString('base64'))
})

const hotfix = (more = {}) => createHotfix({ folder, appVersion: '1.2.3', publisherKey, ...more })

test('a replacement page is used only whole, signed and made for this version', () => {
  expect(hotfix().folder()).toBe(join(folder, 'renderer'))
  expect(hotfix({ appVersion: '1.2.4' }).folder()).toBeUndefined()
  expect(hotfix({ publisherKey: '' }).folder()).toBeUndefined()
  writeFileSync(join(folder, 'renderer/extra.js'), 'stolen()')
  expect(hotfix().folder()).toBeUndefined()
})

test('a changed file is refused', () => {
  writeFileSync(join(folder, 'renderer/index.html'), '<p>bad</p>')
  expect(hotfix().folder()).toBeUndefined()
})

test('two failures of the replacement within two minutes bring the packaged page back', () => {
  let clock = 0
  const subject = hotfix({ now: () => clock })
  const page = 'https://app/hotfix/renderer/index.html'
  expect(subject.noteFailure('https://app/index.html')).toBe(false)
  expect(subject.noteFailure(page)).toBe(false)
  clock = 120_001
  expect(subject.noteFailure(page)).toBe(false)
  clock += 1000
  expect(subject.noteFailure(page)).toBe(true)
  expect(subject.folder()).toBeUndefined()
})
