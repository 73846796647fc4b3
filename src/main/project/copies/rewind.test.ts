import { statSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { openProject } from './testing.ts'

/** The agent is told something, and its copy follows the project. */
async function openPane() {
  const { main, app } = await openProject({ 'cart.ts': 'rate = 20\n', 'routes.ts': 'home\n' })
  const copy = await app.launch('pane-a')
  return {
    main,
    app,
    copy,
    async prompt() {
      app.beginTurn('pane-a')
      await app.ask('pane-a', 'abort') // comes after it
    },
    /** As the agent's program does when the user takes a turn back, which is later than the end of that turn. */
    async rewind(files: Record<string, string>, afterTurn = true) {
      if (afterTurn) app.endTurn('pane-a')
      const endedAt = Date.now()
      await vi.waitFor(() => {
        copy.write(files)
        for (const name of Object.keys(files))
          expect(statSync(copy.path(name)).ctimeMs).toBeGreaterThanOrEqual(endedAt + 1)
      })
    },
  }
}

test('a turn that the user takes back takes nothing back that was committed in the project before it', async () => {
  const { main, app, copy, prompt, rewind } = await openPane()
  main.commit({ 'cart.ts': 'rate = 22\n' })
  await prompt()
  app.endTurn('pane-a')
  main.commit({ 'routes.ts': 'home\nabout\n' })
  await prompt()
  copy.write({ 'cart.ts': 'rate = 22\norders\n', 'routes.ts': 'home\nabout\norders\n' })
  // Back to the first of both.
  await rewind({ 'cart.ts': 'rate = 20\n', 'routes.ts': 'home\n' })
  main.commit({ 'cart.ts': 'rate = 23\n' })
  await prompt()
  expect([copy.read('cart.ts'), copy.read('routes.ts')]).toEqual(['rate = 23\n', 'home\nabout\n'])
  copy.write({ 'orders.ts': 'table\n' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.git('show', '--format=', '--name-only')).toBe('orders.ts')
})

test('a turn that the user takes back on another branch brings there nothing of the former one', async () => {
  const { main, copy, prompt, rewind } = await openPane()
  main.git('branch', 'hotfix')
  main.commit({ 'cart.ts': 'discounts\n', 'discounts.ts': 'new\n' })
  await prompt()
  main.git('switch', '-q', 'hotfix')
  await rewind({})
  await prompt()
  await rewind({ 'cart.ts': 'discounts\n', 'discounts.ts': 'new\n' })
  await prompt()
  expect([copy.read('cart.ts'), copy.has('discounts.ts')]).toEqual(['rate = 20\n', false])
})

test('a server that the user removes from the project while an agent rests doesn’t come back in its copy', async () => {
  const { main, app, copy, prompt } = await openPane()
  const servers = (...names: string[]) =>
    JSON.stringify({ mcpServers: Object.fromEntries(names.map((name) => [name, {}])) })
  main.write({ '.mcp.json': servers() })
  main.git('add', '-f', '.mcp.json')
  main.commit({})
  await prompt()
  main.commit({ '.mcp.json': servers('shop') })
  await prompt()
  copy.write({ 'orders.ts': 'table\n' })
  app.endTurn('pane-a')
  await app.changeProject(main.root, ['.mcp.json'], async () => main.write({ '.mcp.json': servers() }))
  await prompt()
  expect(copy.read('.mcp.json')).toBe(servers())
})

/** All of them bring `cart.ts` back as it was before the user's commit. */
test.each<[string, (pane: Awaited<ReturnType<typeof openPane>>) => unknown]>([
  [
    'the agent in its turn',
    ({ app, copy }) => {
      copy.write({ 'cart.ts': 'rate = 20\n' })
      app.endTurn('pane-a')
    },
  ],
  [
    'the agent once the user has allowed it, where only the end of the turn is told',
    async ({ app, rewind }) => {
      app.askUser('pane-a')
      await rewind({ 'cart.ts': 'rate = 20\n' }, false)
      app.endTurn('pane-a')
    },
  ],
  [
    'the agent in its turn, before a prompt that comes while the conversation is made shorter',
    ({ app, copy }) => {
      copy.write({ 'cart.ts': 'rate = 20\n' })
      app.endTurn('pane-a')
      app.beginTurn('pane-a')
    },
  ],
  [
    'git, after the turn',
    async ({ copy, rewind }) => {
      await rewind({})
      copy.git('checkout', '-q', 'HEAD~1', '--', 'cart.ts')
    },
  ],
  [
    'a commit, after the turn',
    async ({ copy, rewind }) => {
      await rewind({})
      copy.git('revert', '--no-edit', 'HEAD')
    },
  ],
])('what was put back on purpose is released: by %s', async (_by, putBack) => {
  const pane = await openPane()
  const { main, app, prompt } = pane
  main.commit({ 'cart.ts': 'rate = 22\n' })
  await prompt()
  await putBack(pane)
  await prompt()
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.read('cart.ts')).toBe('rate = 20\n')
})
