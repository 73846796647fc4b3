import { expect, onTestFinished, test } from 'vitest'
import { until } from '../../journeys/support/application.ts'
import { answerBox } from '../../journeys/support/dialogs.ts'
import { startServer, whyNoServer } from '../../server/server.ts'
import { createRealUser } from './application.ts'

const SETTINGS = '.config/YeltoCode/settings.json'

const { user, prepare } = createRealUser()

test.skipIf(whyNoServer())('an agent publishes its folder, and reads the address', async () => {
  const server = await startServer()
  onTestFinished(server.stop)
  const { model, main, start } = await prepare()
  // The questions whether the program may use a tool are answered beforehand.
  user.write('.claude/settings.json', { permissions: { allow: ['mcp__yelto-browser'] } })
  user.write(SETTINGS, { ...user.read(SETTINGS), hostingMcp: true })
  main.commit({ 'index.html': 'by a real agent' }, 'сайт')
  main.write({ '.env': 'TOKEN=abc' })
  // The program would have its model search for the tools first.
  const page = await start({ YELTO_HOSTING_TLS: 'off', ENABLE_TOOL_SEARCH: 'false' })
  await server.allow((await page.evaluate(async () => (await yelto.hostingSnapshot())?.publicKey))!)
  await page.evaluate((host) => yelto.hostingAddServer({ host }), server.host)

  const { paneId } = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })).value
  const text = 'вызови hosting_status {}; вызови hosting_deploy {}; ответь готово'
  expect((await user.call('POST', '/panes/submit', { paneId, text, waitReady: true })).value.ok).toBe(true)
  expect(await answerBox(user, 'Опубликовать')).toContain('как project.')
  const last = await until('the answer', () => model.bodies.findLast((body) => body.includes('Опубликовано: ')), 60_000)
  // The program works in a copy of its own, into which git takes no such file.
  expect(last).toContain('Переменные из .env: TOKEN')
  const [, host] = /Опубликовано: http:\/\/([\w.-]+)/.exec(last)!
  expect((await server.get(host!)).text).toBe('by a real agent')
})
