import { expect, test } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import type { ChatMeta } from '#shared/programs/chats'
import type { AgentStatus } from '#shared/programs/harness'
import { describeAgents, type StatusesDeps } from './statuses.ts'

function describe(
  statuses: Record<string, AgentStatus | undefined>,
  chats: Partial<ChatMeta>[] = [],
  error?: string,
  atWork: string[] = [],
) {
  const panes = ['Корзина', 'Оплата', 'Логи', 'Спит'].map((title) => ({ id: title, title, agent: 'claude' as const }))
  const shell = { id: 'sh', title: 'Терминал', agent: 'shell' as const }
  const deps = {
    inPage: fakePage({ list: () => listed([{ id: 'w', name: 'Магазин', panes: [...panes, shell] }]) }),
    terminals: { has: (id: string) => id === 'sh' || id in statuses },
    harness: {
      statusEventOf: (id: string) => statuses[id] && { status: statuses[id], error },
      prompts: { agentEnded: async (id: string) => id === 'Логи' },
    },
    threads: { list: async () => chats },
    tasks: { atWork: () => atWork },
  }
  return describeAgents(deps as unknown as StatusesDeps)
}

test('all agents that run are told of, and no others', async () => {
  const statuses = { Корзина: 'working', Оплата: 'waiting', Логи: undefined } as const
  const chats = [{ title: 'Витрина', status: 'working' } as const, { title: 'Старый', status: 'idle' } as const]
  expect(await describe(statuses)).toBe('«Магазин»: Корзина — работает, Оплата — ждёт вас')
  expect(await describe({}, chats)).toBe('в чатах: Витрина — работает')
  // The checks of one task run, and the agent of the other one works.
  expect(await describe({}, chats, undefined, ['Вход', 'Витрина'])).toBe(
    'в чатах: Витрина — работает; задачи в работе или в очереди: Вход',
  )
  expect(await describe({ Логи: undefined })).toBe('запущенных агентов нет')
  expect(await describe({ Оплата: 'waiting' }, [], 'Кончился лимит подписки')).toBe(
    '«Магазин»: Оплата — остановился: Кончился лимит подписки',
  )
  expect(await describe({ sh: 'working' })).toBe('«Магазин»: Терминал — работает')
})
