import { existsSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { leaveNote, startPanes } from './panes.ts'
import { configure } from './turns.ts'

test('Claude Code hears with the next prompt what has changed, however often it is started before that', async () => {
  const panes = await startPanes()
  onTestFinished(() => panes.close())
  configure(panes)
  const start = async () => {
    const agentSessionId = 'a1b2c3d4-0000-4000-8000-000000000001'
    panes.spawn({ agent: 'claude', agentSessionId, resume: true, permissionMode: 'default' })
    expect(await panes.ready()).toBe(true)
  }
  const answer = async (word: string) => {
    await panes.submit(`ответь ${word}`)
    await panes.until(() => panes.rows().some((row) => row.startsWith(`● ${word}`)))
  }
  await start()
  await answer('раз')
  await panes.end()

  const note = leaveNote(panes, 'Работай в основной папке.')
  await start()
  await panes.end()
  await start()
  await answer('два')
  expect(existsSync(note)).toBe(false)
  await answer('три')
  const last = panes.model.bodies.findLast((body) => body.includes('ответь три'))
  expect(last?.split('Работай в основной папке.')).toHaveLength(2)
})
