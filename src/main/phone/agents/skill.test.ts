import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { syncPhoneSkill } from './skill.ts'

let home: string
const skillOf = (program: string) => join(home, program, 'skills/yelto-phone')

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'yelto-skill-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('USERPROFILE', home)
  vi.stubEnv('YELTO_DATA_DIR', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  removeFolder(home)
})

test("the skill comes and goes, and the user's files beside it stay", () => {
  const notes = join(skillOf('.claude'), 'notes.md')
  mkdirSync(skillOf('.claude'), { recursive: true })
  writeFileSync(notes, 'моё')

  syncPhoneSkill(true)
  for (const program of ['.claude', '.agents']) {
    expect(readFileSync(join(skillOf(program), 'SKILL.md'), 'utf8')).toMatch(
      /^---\nname: yelto-phone\ndescription: Телефон/,
    )
  }
  expect(existsSync(skillOf('.codex'))).toBe(false)

  syncPhoneSkill(false)
  expect(readdirSync(skillOf('.claude'))).toEqual(['notes.md'])
  expect(existsSync(skillOf('.agents'))).toBe(false)
})

test('a data folder of its own keeps the application out of the real homes', () => {
  vi.stubEnv('YELTO_DATA_DIR', join(home, 'elsewhere'))
  syncPhoneSkill(true)
  expect(readdirSync(home)).toEqual([])
})
