import { expect, test } from 'vitest'
import { rosterOf } from './roster.ts'

const deps = {
  statusOf: () => undefined,
  failureOf: () => undefined,
  awaitsReset: () => false,
  alive: () => true,
  programIn: async (id: string) => (id === 'dev' ? 'node' : ''),
  essence: async () => ({}),
  sharesFolder: async () => false,
}

test('a terminal tells where its work lies, and who would get a command', async () => {
  const agentIn = (cwd: string) => ({ id: 'a', title: 'a', agent: 'claude' as const, cwd })
  const agents = ['/shop-worktrees/p-1', '/shop/api'].map(agentIn)
  const shells = ['dev', 'free'].map((id) => ({ id, title: id, agent: 'shell' as const, cwd: '/shop' }))
  expect(
    await rosterOf({ id: 'w', root: '/shop', panes: [...agents, ...shells] }, false, deps, () => undefined),
  ).toEqual([
    '- id: a | «a» | claude | свободен | своя копия: /shop-worktrees/p-1',
    '- id: a | «a» | claude | свободен | папка: /shop/api',
    '- id: dev | «dev» | shell | в нём работает node',
    '- id: free | «free» | shell | свободен',
  ])
})

test('who is to compare agents hears that they have one folder, also before there is a terminal', async () => {
  const shared = { ...deps, sharesFolder: async ({ root }: { root: string }) => root === '/plain' }
  const told = (root: string) => rosterOf({ id: 'w', root, panes: [] }, false, shared, () => undefined)
  expect(await told('/plain')).toEqual(['(терминалов нет)', expect.stringContaining('в одной папке')])
  expect(await told('/shop')).toEqual(['(терминалов нет)'])
})

test('who runs in a pane is told also where the user has started it himself', async () => {
  const panes = [
    { id: 'dev', title: 'Терминал', agent: 'shell' as const },
    { id: 'g', title: 'g', agent: 'custom' as const, customCommand: 'gemini', engineId: 'gemini' },
    { id: 's', title: 's', agent: 'custom' as const, customCommand: 'ssh prod' },
  ]
  const atRest = { ...deps, statusOf: () => 'idle' as const }
  expect(await rosterOf({ id: 'w', root: '/shop', panes }, false, atRest, () => undefined)).toEqual([
    '- id: dev | «Терминал» | shell | в нём работает node',
    '- id: g | «g» | Gemini CLI | свободен | конец хода по затиханию',
    '- id: s | «s» | ssh | свободен | конец хода по затиханию',
  ])
})

test('a pane whose turn has failed asks nothing, and says why it failed, or that it goes on by itself', async () => {
  const panes = ['asks', 'failed', 'limited'].map((id) => ({ id, title: id, agent: 'claude' as const }))
  const failureOf = (id: string) => (id === 'asks' ? undefined : 'Кончился лимит подписки')
  const awaitsReset = (id: string) => id === 'limited'
  const waiting = { ...deps, statusOf: () => 'waiting' as const, failureOf, awaitsReset }
  const [asks, failed, limited] = await rosterOf({ id: 'w', root: '/shop', panes }, false, waiting, () => undefined)
  expect(asks).toContain('ждёт человека')
  expect(failed).toContain('последний ход не удался: Кончился лимит подписки')
  expect(limited).toContain('упёрся в лимит и потом продолжит сам')
})
