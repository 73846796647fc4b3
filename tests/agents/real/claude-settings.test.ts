import { randomUUID } from 'node:crypto'
import { expect, onTestFinished, test } from 'vitest'
import { startPanes } from './panes.ts'
import { configure } from './turns.ts'

test("with Vim's keys, and no line about how long a turn took, Claude Code gets whole prompts and its answers are told", async () => {
  const panes = await startPanes()
  onTestFinished(panes.close)
  configure(panes)
  panes.write('.claude/settings.json', JSON.stringify({ editorMode: 'vim', showTurnDuration: false }))
  for (const { run } of panes.harness.start) await run() // installs the hooks
  panes.spawn({ agent: 'claude', permissionMode: 'default', agentSessionId: randomUUID() })
  const screen = () => panes.rows().join('\n')
  await panes.until(() => screen().includes('-- INSERT --'))

  expect(await panes.submit('думай 8; ответь раз')).toEqual({ ok: true })
  await panes.until(() => panes.status() === 'working')
  // The first Escape stops nothing: from then on letters are commands.
  panes.press('\x1b')
  await panes.until(() => !screen().includes('-- INSERT --'))
  await panes.until(() => panes.completions().length === 1)

  const prompt = 'ответь dd\niA0x: два'
  expect(await panes.submit(prompt)).toEqual({ ok: true })
  await panes.until(() => panes.completions().length === 2)
  expect(panes.model.requests.map(({ prompts }) => prompts.at(-1))).toEqual(['думай 8; ответь раз', prompt])
  expect(panes.completions()).toEqual(['раз', 'dd\niA0x: два'])
  expect(panes.course()).toEqual(['working', 'idle', 'working', 'idle'])
  expect(screen()).not.toMatch(/ for \d+s/)
})
