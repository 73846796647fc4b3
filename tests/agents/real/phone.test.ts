import { expect, onTestFinished, test } from 'vitest'
import { until } from '../../journeys/support/application.ts'
import { startAdb } from '../../phones/android/index.ts'
import { startIphone } from '../../phones/iphone/index.ts'
import { createRealUser, givePrompt } from './application.ts'

const SETTINGS = '.config/YeltoCode/settings.json'

const { user, prepare } = createRealUser()

test.each(['claude', 'codex'])('%s finds the phone by itself, reads its screen and sends a message', async (agent) => {
  const phone = await startIphone()
  onTestFinished(() => phone.stop())
  // Without an adb server of ours the application would start one for the whole computer.
  const adb = await startAdb()
  onTestFinished(adb.stop)
  const { model, start } = await prepare()
  // The questions whether the program may use a tool are answered beforehand.
  user.write('.claude/settings.json', { permissions: { allow: ['mcp__yelto-browser'] } })
  const codexCmd = 'codex --dangerously-bypass-approvals-and-sandbox'
  user.write(SETTINGS, { ...user.read(SETTINGS), phoneMcp: true, codexCmd })
  user.write('.yeltocode/phone/prefs.json', { used: true })
  await start({ ...phone.env, ...adb.env })

  const { paneId } = (await user.call('POST', '/panes', { agent, workspaceId: 'w1' })).value
  const text = [
    'вызови phone_snapshot {}',
    `вызови phone_type ${JSON.stringify({ ref: '<Сообщение>', text: 'привет' })}`,
    `вызови phone_tap ${JSON.stringify({ text: 'Отправить' })}`,
    'ответь готово',
  ].join('; ')
  await givePrompt(user, paneId, text)
  await until('the message', () => phone.app.sent.length > 0, 90_000)
  expect(phone.app.sent).toEqual(['привет'])
  // The model is told what its touch has done.
  const last = await until('the last answer', () => model.bodies.findLast((body) => body.includes('нажал e')), 60_000)
  expect(last).toContain('· изменения')
  expect(last).toContain('Телефон пользователя (phone_*)')
})
