import { existsSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { agentsHome, codexHome } from '#main/base/platform'
import { testSkillsHome } from '../testing.ts'
import { codexSkillsOverride, switchesFor } from './launch.ts'

test('Codex finds the skills of a profile that is not the default one, in panes and chats and by each account', () => {
  const home = testSkillsHome()
  vi.stubEnv('YELTO_PROFILE', 'work')
  const skill = join(agentsHome(), 'skills/review')
  const place = { paneId: 'p1', cwd: home.root }
  const account = home.path('account')
  codexSkillsOverride(place, codexHome())
  home.write({ [`${skill.slice(home.root.length + 1)}/SKILL.md`]: '' })
  codexSkillsOverride(place, codexHome())
  switchesFor(place, account)
  const seen = () => [codexHome(), account].map((store) => existsSync(join(store, 'skills/review/SKILL.md')))
  expect(seen()).toEqual([true, true])

  rmSync(skill, { recursive: true })
  codexSkillsOverride(place, codexHome())
  expect(seen()).toEqual([false, false])

  // As after a move of the profile's folder.
  const link = join(codexHome(), 'skills/review')
  rmSync(link)
  symlinkSync('/gone', link)
  home.write({ [`${skill.slice(home.root.length + 1)}/SKILL.md`]: '' })
  codexSkillsOverride(place, codexHome())
  expect(seen()[0]).toBe(true)
})
