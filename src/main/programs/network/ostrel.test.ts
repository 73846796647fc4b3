import { expect, onTestFinished, test } from 'vitest'
import { startTarget } from '#main/base/http/testing'
import { createOstrelRequest, ostrelRequests } from './ostrel.ts'

test('connecting is refused after its arguments are checked', async () => {
  const order = '11111111-2222-4333-8444-555555555555'
  await expect(ostrelRequests['ostrel:connect'](order, 'vpn')).rejects.toThrow('Некорректный заказ или режим')
  await expect(ostrelRequests['ostrel:connect'](order, 'computer')).rejects.toThrow('недоступен')
})

test('the web API is asked for the signed-in account only', async () => {
  let token: string | undefined = 't1'
  const service = await startTarget(async (asked, response) => {
    const body = JSON.parse(Buffer.concat(await asked.toArray()).toString())
    if (body.action === 'slow') token = undefined
    const answers: Record<string, unknown> = { refused: { ok: false, error: 'не настроена' } }
    response.end(body.action === 'broken' ? '<html>' : JSON.stringify(answers[body.action] ?? { ok: true, data: body }))
  })
  onTestFinished(service.close)
  const ask = createOstrelRequest({ address: service.url, token: () => token })
  expect(await ask('echo', { a: 1 }, 'k')).toEqual({ token: 't1', action: 'echo', payload: { a: 1 }, key: 'k' })
  await expect(ask('refused')).rejects.toThrow('не настроена')
  await expect(ask('broken')).rejects.toThrow('Ostrel временно недоступен')
  await expect(ask('slow')).rejects.toThrow('Аккаунт изменился')
  await expect(ask('echo')).rejects.toThrow('Войдите')
})
