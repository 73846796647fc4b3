import { mkdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { savedState, workspace } from './support/terminal.ts'

const user = createAgentUser()

test('agents and chats see a skill only where the user wants it', async () => {
  mkdirSync(user.path('second'))
  const places = [workspace('w1', user.agents.project, []), workspace('w2', user.path('second'), [])]
  user.write('.config/YeltoCode/state.json', savedState(...places))
  const page = await user.start()
  const replies = await page.evaluate(async () => {
    const skill = { slug: 'review', scope: 'user' } as const
    const reach = { mode: 'selected' as const, workspaceIds: ['w2'], paneIds: [] }
    return [
      await yelto.skillsCreate({ ...skill, description: 'Когда просят', instructions: 'Раз', alsoCodex: true }),
      await yelto.skillsSetReach({ ...skill, reach, known: [{ id: 'w2', paneIds: [] }] }),
    ]
  })
  expect(replies).toMatchObject([{ ok: true }, { ok: true }])

  const offered = (workspaceId: string) =>
    page.evaluate(async (id) => (await yelto.slashSkills({ engine: 'codex', workspaceId: id }))?.length, workspaceId)
  expect([await offered('w1'), await offered('w2')]).toEqual([0, 1])

  const launched = async (agent: 'claude' | 'codex', workspaceId: string) => {
    // The application also starts Codex for itself, to ask about its limits.
    const inPanes = () => user.sessions(agent).filter(({ env }) => env.YELTO_PANE_ID)
    const before = inPanes().length
    await user.call('POST', '/panes', { agent, workspaceId })
    return (await until(`${agent} in ${workspaceId}`, () => inPanes()[before])).args
  }
  const [option, file = ''] = (await launched('claude', 'w1')).slice(-2)
  expect(option).toBe('--settings')
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ skillOverrides: { review: 'off' } })
  expect(await launched('claude', 'w2')).not.toContain('--settings')
  const skill = user.path('.agents/skills/review/SKILL.md')
  expect(await launched('codex', 'w1')).toContain(`skills.config=[{path='${skill}',enabled=false}]`)
  expect((await launched('codex', 'w2')).join(' ')).not.toContain('skills.config')
})
