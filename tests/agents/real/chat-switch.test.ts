import { expect, onTestFinished, test } from 'vitest'
import type { ChatEngineId } from '#shared/programs/chats'
import { startChats } from './managed-chats.ts'
import { startPanes } from './panes.ts'
import { configure, stepsIn } from './turns.ts'

/** From each program to each other one. */
const ROUTE: ChatEngineId[] = ['claude', 'codex', 'opencode', 'claude', 'opencode', 'codex', 'claude']

test('one chat goes from program to program and through restarts, and each model hears all that was before', async () => {
  const panes = await startPanes()
  configure(panes)
  const start = () => startChats({ home: panes.home, settings: panes.settings, modelUrl: panes.model.url })
  let chats = start()
  onTestFinished(async () => {
    await chats.close()
    await panes.close()
  })

  const { id: chatId } = await chats.manager.create({ cwd: panes.project })
  const steps: string[] = []
  async function turn(engine: ChatEngineId) {
    const n = steps.length / 6 + 1
    const calls = [2 * n - 1, 2 * n]
    for (const call of calls) panes.write(`project/call-${call}`, `result-${call}\n`)
    const before = chats.ends().length
    const commands = `спроси cat call-${calls[0]}; рядом cat call-${calls[1]}`
    const sent = await chats.manager.send({ chatId, text: `prompt-${n}: ${commands}; ответь answer-${n}` })
    expect(sent).toMatchObject({ ok: true })
    expect(await panes.until(() => chats.ends()[before])).toMatchObject({ status: 'ok' })
    steps.push(`prompt-${n}`, ...calls.flatMap((call) => [`call-${call}`, `result-${call}`]))
    expect(stepsIn(panes.model.bodies.at(-1)), `turn ${n}, in ${engine}`).toEqual(steps)
    steps.push(`answer-${n}`)
  }

  for (const [index, engine] of ROUTE.entries()) {
    await chats.manager.update(chatId, { engine })
    await turn(engine)
    if (ROUTE.indexOf(engine) !== index) continue
    await chats.close(300)
    chats = start()
    await chats.manager.init()
    await turn(engine)
  }
}, 400_000)
