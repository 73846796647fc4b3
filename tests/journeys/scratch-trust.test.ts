import { mkdirSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { test } from 'vitest'
import { createAgentUser } from './support/agents.ts'

const user = createAgentUser()
function answers(file: string, answer: unknown): string {
  user.write(file, answer)
  return `; файл ${user.path(file)};`
}
test('trust', async () => {
  const settings = user.read('.config/YeltoCode/settings.json')
  const root = user.path('projects')
  mkdirSync(root)
  user.write('.config/YeltoCode/settings.json', { ...settings, yeltWorkspacesRoot: root })
  user.write('.claude.json', { projects: { [user.agents.project]: { hasTrustDialogAccepted: false } } })
  const page = await user.start()
  await page.getByRole('button', { name: 'Общий YeltoAgent', exact: true }).click()
  const last = answers('last', { reply: 'Их 42', send: [] })
  const inner = answers('inner', { reply: 'Отдаю', send: [{ pane: 'new', agent: 'claude', title: 'Строки', text: `ответь 42${last}` }] })
  const send = [{ workspaceId: 'w1', text: `сделай бота${inner}` }]
  const input = page.getByRole('textbox', { name: 'Сообщение общему YeltoAgent' })
  await input.fill(`нужен бот${answers('outer', { reply: 'Завожу проект', send })}`)
  await input.press('Enter')
  await page.getByRole('group', { name: 'Задачи воркспейсам' }).waitFor()
  user.write('outer', { reply: 'Всё сделано', send: [] })
  await pause(28_000)
  await page.screenshot({ path: '/tmp/trust1.png' })
  await page.getByRole('button', { name: 'Уведомления', exact: true }).click()
  await pause(500)
  await page.screenshot({ path: '/tmp/trust2.png' })
  await page.getByRole('dialog').getByText('Строки').first().click({ timeout: 5000 }).catch(() => {})
  await pause(2000)
  await page.screenshot({ path: '/tmp/trust3.png' })
  await page.keyboard.press('ArrowDown')
  await pause(500)
  await page.keyboard.press('Enter')
  await pause(9000)
  await page.screenshot({ path: '/tmp/trust4.png' })
  await page.getByRole('button', { name: 'Общий YeltoAgent', exact: true }).click()
  await page.getByText('Всё сделано').waitFor()
  await page.screenshot({ path: '/tmp/trust5.png' })
})
