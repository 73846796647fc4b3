import { expect, test } from 'vitest'
import { createOwnSkills } from './own/own-skills.ts'
import { slashSkills } from './slash-skills.ts'
import { testSkillsHome } from './testing.ts'

test('a chat is offered the skills that its program sees there, with the file that it reads', async () => {
  const home = testSkillsHome()
  const skills = createOwnSkills({
    changeProject: (_root, _paths, change) => change(),
    removedLibrarySkill: async () => {},
  })
  const root = home.path('app')
  const draft = { description: 'Когда просят', instructions: 'Раз' }
  for (const [slug, scope, alsoCodex] of [
    ['claude-only', 'user', false],
    ['both', 'workspace', true],
    ['limited', 'user', true],
    ['off', 'user', true],
  ]) {
    expect(await skills.createSkill({ ...draft, slug, scope, alsoCodex, root })).toMatchObject({ ok: true })
  }
  await skills.setMySkillReach({ slug: 'limited', reach: { mode: 'selected', workspaceIds: ['w1'] } })
  for (const agent of ['claude', 'codex']) await skills.setMySkillVisibility({ slug: 'off', agent, enabled: false })

  const offered = async (engine: 'claude' | 'codex' | 'opencode', place = {}) =>
    (await slashSkills(skills.seen)({ engine, ...place })).map(
      ({ id, source }) => `${id} ${source.replace(home.root, '~')}`,
    )
  expect(await offered('codex', { root, workspaceId: 'w1' })).toEqual([
    'user/limited ~/.agents/skills/limited/SKILL.md',
    'workspace/both ~/app/.agents/skills/both/SKILL.md',
  ])
  expect(await offered('opencode')).toEqual(['user/claude-only ~/.claude/skills/claude-only/SKILL.md'])

  // Codex finds a skill there in every project.
  home.write({ 'app/.claude/skills/shared/SKILL.md': 'Раз', '.agents/skills/shared/SKILL.md': 'Раз' })
  await offered('codex', { root, workspaceId: 'w1' })
  expect(home.has('.agents/skills/shared')).toBe(true)
})
