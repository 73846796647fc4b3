import { expect, onTestFinished, test, vi } from 'vitest'
import { startTarget } from '#main/base/http/testing'
import { startChats } from './managed-chats.ts'
import { startPanes } from './panes.ts'
import { codexLogin, subscriptionFiles } from './subscriptions.ts'

test('a Codex chat says that its login has ended, and goes on in the account that is signed in next', async () => {
  const panes = await startPanes()
  const { model, home, settings, project, write } = panes
  const refusal = JSON.stringify({ error: { code: 'refresh_token_invalidated' } })
  const refreshes = await startTarget((_, answer) => answer.writeHead(401).end(refusal), '127.0.0.1')
  for (const [file, content] of Object.entries(subscriptionFiles(new URL(model.url).origin, project))) {
    write(file, content)
  }
  vi.stubEnv('CODEX_REFRESH_TOKEN_URL_OVERRIDE', refreshes.url)
  const chats = startChats({ home, settings, modelUrl: model.url })
  onTestFinished(async () => {
    await chats.close()
    await refreshes.close()
    await panes.close()
  })

  const { id: chatId } = await chats.manager.create({ cwd: project, engine: 'codex' })
  async function ask(text: string) {
    const before = chats.ends().length
    await chats.manager.send({ chatId, text })
    return panes.until(() => chats.ends()[before])
  }
  /** What the model has thought for the account before is locked for this one. */
  async function goOn(text: string) {
    expect(await ask(text)).toMatchObject({ failure: { kind: 'account' } })
    expect(await ask(text)).toMatchObject({ status: 'ok' })
    expect(model.requests.at(-1)?.prompts[0]).toBe('ответь раз')
  }
  expect(await ask('ответь раз')).toMatchObject({ status: 'ok' })
  write('.codex/auth.json', codexLogin('second', 'account-2'))
  await goOn('ответь два')
  model.accounts.signedOut.add('second')
  expect(await ask('ответь три')).toMatchObject({ failure: { kind: 'login' } })
  write('.codex/auth.json', codexLogin('third', 'account-3'))
  await goOn('ответь четыре')
  expect(model.requests.map(({ account }) => account)).toEqual(['codex', 'second', 'second', 'third', 'third'])
})
