import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ChatManager, profileChatStorage } from '#main/programs/chats'
import { createConversations } from '#main/programs/conversations'
import { sessionRegistry } from '#main/programs/sessions'
import type { ChatEngineId, ChatEvent } from '#shared/programs/chats'
import { startPanes } from './panes.ts'
import { configure, stepsIn } from './turns.ts'

/** From each program to each other one. */
const ROUTE: ChatEngineId[] = ['claude', 'codex', 'opencode', 'claude', 'opencode', 'codex', 'claude']

test('one chat goes from program to program and through restarts, and each model hears all that was before', async () => {
  const panes = await startPanes()
  configure(panes)
  const settings = () => panes.settings
  const conversations = createConversations({
    sessionsDir: join(panes.home, '.yeltocode', 'sessions'),
    settings: { current: settings },
    adapters: sessionRegistry,
    isPaneAlive: () => false,
    isLimitLine: () => false,
  })
  const connection = {
    env: {
      YELTO_OPENCODE_PROVIDER: 'compatible',
      YELTO_OPENCODE_MODEL: 'own',
      YELTO_OPENCODE_BASE_URL: panes.model.url,
    },
    model: 'compatible/own',
  }
  const ends: ChatEvent<'turn.end'>[] = []
  const startManager = () =>
    new ChatManager({
      storage: profileChatStorage,
      settings,
      netPlan: async ({ engine }) => (engine === 'opencode' ? connection : { env: {} }),
      handoff: conversations.handoff,
      broadcast(...[channel, event]) {
        if (channel !== 'chat:event' || event.type !== 'permission.request') return
        setImmediate(() => manager.permission(event.chatId, event.requestId, { behavior: 'allow' }))
      },
      attention() {},
      attentionDrop() {},
      onTurnEnd: (_, end) => ends.push(end),
    })
  let manager = startManager()
  onTestFinished(async () => {
    await manager.dispose(5000)
    await conversations.flushLinks()
    await panes.close()
  })

  const { id: chatId } = await manager.create({ cwd: panes.project })
  const steps: string[] = []
  async function turn(engine: ChatEngineId) {
    const n = ends.length + 1
    panes.write(`project/call-${n}`, `result-${n}\n`)
    const sent = await manager.send({ chatId, text: `prompt-${n}: спроси cat call-${n}; ответь answer-${n}` })
    expect(sent).toMatchObject({ ok: true })
    expect(await panes.until(() => ends[n - 1])).toMatchObject({ status: 'ok' })
    steps.push(`prompt-${n}`, `call-${n}`, `result-${n}`)
    expect(stepsIn(panes.model.bodies.at(-1)), `turn ${n}, in ${engine}`).toEqual(steps)
    steps.push(`answer-${n}`)
  }

  for (const [index, engine] of ROUTE.entries()) {
    await manager.update(chatId, { engine })
    await turn(engine)
    if (ROUTE.indexOf(engine) !== index) continue
    await manager.dispose(300)
    manager = startManager()
    await manager.init()
    await turn(engine)
  }
}, 400_000)
