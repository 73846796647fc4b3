import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { SETTINGS_KEYS } from './settings.ts'
import { SEEN_IN } from './testing.ts'

/** Files keep them, and nothing acts on them. */
const KEPT_ONLY = SETTINGS_KEYS.filter((key) => SEEN_IN[key] === 'nowhere')

/** Changed in the file, by users who know what they do. */
const WITHOUT_CONTROL = [
  'opencodeCmd',
  'controlPort',
  'codexHooks',
  'sessionBridge',
  'notifyDone',
  'chatIdleEvictMin',
  'chatMaxConcurrent',
  'chatBare',
  'routinesEnabled',
  'yeltAllowFiles',
]

const ROOT = new URL('../../../', import.meta.url)
const sources = readdirSync(ROOT, { recursive: true, encoding: 'utf8' })
  .map((file) => file.replaceAll('\\', '/'))
  .filter((file) => /\.tsx?$/.test(file) && !/\.test\.|testing|^shared\/(.*\/)?settings\//.test(file))
  .map((file) => ({ file, text: readFileSync(new URL(file, ROOT), 'utf8') }))

const outsideSettings = sources.filter(({ file }) => !/^pages\/(settings|.*\/settings)\//.test(file))
const pages = sources.filter(({ file }) => file.startsWith('pages/'))

test('every setting has its effect and its control', () => {
  const idle = SETTINGS_KEYS.filter((key) => !outsideSettings.some(({ text }) => new RegExp(`\\b${key}\\b`).test(text)))
  expect(idle).toEqual(KEPT_ONLY)
  const fixed = SETTINGS_KEYS.filter((key) => {
    const control = new RegExp(`\\bname="${key}"|\\bupdate\\(\\{[^}]*\\b${key}\\b`)
    return !pages.some(({ text }) => control.test(text))
  })
  expect(fixed.sort()).toEqual([...KEPT_ONLY, ...WITHOUT_CONTROL].sort())
})
