// What the user decides about skills and servers, as the real programs take it.
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { until } from '../../journeys/support/application.ts'
import { createRealUser, givePrompt } from './application.ts'
import { PROGRAMS } from './programs.ts'

const { user, prepare } = createRealUser()

test('a skill that is switched off or out of reach is in nothing that the programs send, also from their copies', async () => {
  const { model, main, start } = await prepare()
  const page = await start()
  await page.evaluate(async (root) => {
    const done = (reply?: { ok: boolean }) => {
      if (!reply?.ok) throw new Error(JSON.stringify(reply))
    }
    for (const slug of ['seen', 'hidden', 'limited'] as const) {
      for (const scope of ['user', 'workspace'] as const) {
        const skill = { slug: `${slug}-${scope}`, scope, root }
        done(await yelto.skillsCreate({ ...skill, description: 'Когда просят', instructions: 'Раз', alsoCodex: true }))
        for (const agent of ['claude', 'codex'] as const) {
          if (slug === 'hidden') done(await yelto.skillsSetVisibility({ ...skill, agent, enabled: false }))
        }
        const reach = { mode: 'selected' as const, workspaceIds: ['w2'], paneIds: [] }
        if (slug === 'limited') done(await yelto.skillsSetReach({ ...skill, workspaceId: 'w1', reach, known: [] }))
      }
    }
  }, main.root)

  for (const agent of ['claude', 'codex']) {
    const { paneId } = (await user.call('POST', '/panes', { agent, workspaceId: 'w1' })).value
    await givePrompt(user, paneId, `ответь ${agent}`)
    const sent = await until(
      `what ${agent} sends`,
      () => model.bodies.find((body) => body.includes(`ответь ${agent}`)),
      60_000,
    )
    const named = new Set(sent.match(/\b(?:seen|hidden|limited)-(?:user|workspace)\b/g))
    expect([...named].sort(), agent).toEqual(['seen-user', 'seen-workspace'])
  }
})

test('a pasted server is added to both programs, and one that is there already stays', async () => {
  const { start } = await prepare()
  const page = await start()
  const add = (command: string) =>
    page.evaluate(async (text) => {
      await yelto.libraryImportParse(text)
      const results = await yelto.libraryImportApply({ key: 'paste:0', targets: ['claude', 'codex'] })
      return results?.map(({ message }) => message)
    }, `claude mcp add demo -e KEY=v -- ${command}`)
  expect(await add('node first.mjs')).toEqual(['Добавлен в Claude Code', 'Добавлен в Codex'])
  expect(await add('node second.mjs')).toEqual(['Уже есть в Claude Code', 'Уже есть в Codex'])

  const env = { ...process.env, ...user.agents.env, TMPDIR: user.path('tmp') }
  const ask = (program: string, ...args: string[]) =>
    execFileSync(join(PROGRAMS, program), ['mcp', 'get', 'demo', ...args], { env, encoding: 'utf8' })
  expect(ask('claude')).toMatch(/node[\s\S]*first\.mjs/)
  expect(JSON.parse(ask('codex', '--json'))).toMatchObject({
    transport: { command: 'node', args: ['first.mjs'], env: { KEY: 'v' } },
  })
})
