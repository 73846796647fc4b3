// @vitest-environment happy-dom

import { fireEvent, screen } from '@testing-library/react'
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage, tick } from '#pages/kit/ui/testing'
import type { ConnectionInput, IntegrationConnection, IntegrationOperation } from '#shared/project/integrations'
import { Integrations } from './index.ts'

const github: IntegrationConnection = {
  id: 'c1',
  provider: 'github',
  label: 'Наш',
  baseUrl: 'https://api.github.com',
  resource: 'anna/app',
}
const sentry: IntegrationConnection = { ...github, id: 'c2', provider: 'sentry', label: 'Сбои' }
const issue = { id: '7', title: 'Сбой', body: '', url: '', state: 'open', kind: 'issue' as const }

const bridge = {
  integrationsList: vi.fn(async () => [github, sentry]),
  integrationsOperations: vi.fn(async (): Promise<IntegrationOperation[]> => []),
  integrationsItems: vi.fn(async () => ({ items: [issue] })),
  integrationsCreatePull: vi.fn(),
  integrationsBranch: vi.fn(async () => ({ branch: 'feature', sha: 'abc' })),
}

const fill = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } })

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge(bridge)
})

test('an issue goes into the draft of a task, where there is one', async () => {
  const [importItem, onClose] = [vi.fn(), vi.fn()]
  await renderPage(<Integrations onClose={onClose} />)
  await press('Загрузить')
  expect(screen.queryByText('В черновик новой задачи')).toBeNull()
  await renderPage(<Integrations onClose={onClose} importItem={importItem} />)
  await press('В черновик новой задачи')
  expect(importItem).toHaveBeenCalledWith(issue)
  expect(onClose).toHaveBeenCalled()
})

test('only code hosts open pull requests', async () => {
  await renderPage(<Integrations onClose={vi.fn()} />)
  expect(screen.queryByRole('heading', { name: 'Создать PR / MR' })).not.toBeNull()
  await act(async () => fill('Подключение', sentry.id))
  expect(screen.queryByRole('heading', { name: 'Создать PR / MR' })).toBeNull()
})

test('the checks of one branch do not pass for those of another', async () => {
  await renderPage(<Integrations root="/app" onClose={vi.fn()} />)
  await act(async () => fill('Что показать', 'checks'))
  await act(async () => fill('Ветка или SHA', 'main'))
  await press('Загрузить')
  expect(screen.queryByText(issue.title)).not.toBeNull()
  await press('Прочитать текущую ветку и SHA')
  expect(screen.getByLabelText<HTMLInputElement>('Ветка или SHA').value).toBe('feature')
  expect(screen.queryByText(issue.title)).toBeNull()
})

test('a request of unknown outcome keeps its id until something changes', async () => {
  await renderPage(<Integrations root="/app" onClose={vi.fn()} />)
  const send = async () => {
    await tick(/Подтверждаю публикацию/)
    await press('Создать PR / MR')
    return bridge.integrationsCreatePull.mock.lastCall![0]
  }
  bridge.integrationsCreatePull.mockResolvedValue({ state: 'unknown', message: 'Исход неизвестен.' })
  await press('Прочитать текущую ветку и SHA')
  await act(async () => fill('Заголовок', 'Правка'))
  const first = await send()
  expect(first).toMatchObject({ head: 'feature', expectedHead: 'abc', base: 'main', draft: true, confirmed: true })
  expect(screen.getByRole('status').textContent).toBe('Исход неизвестен.')
  expect((await send()).id).toBe(first.id)
  await act(async () => fill('Заголовок', 'Другая'))
  expect((await send()).id).not.toBe(first.id)
})

test('what was typed for a new connection stays while its form is folded, and the key only until it is stored', async () => {
  const integrationsConnect = vi.fn(async (_input: ConnectionInput) => github)
  fakeBridge({ ...bridge, integrationsConnect })
  await renderPage(<Integrations onClose={vi.fn()} />)
  const key = 'API-токен / Personal Access Token'
  const textIn = (label: string) => screen.getByLabelText<HTMLInputElement>(label).value
  await press('Подключить сервис')
  await act(async () => fill('Название', 'Второй'))
  await act(async () => fill('owner/repo (GitLab допускает вложенные группы)', 'anna/app'))
  await act(async () => fill(key, 'секрет'))
  await press('Закрыть настройку')
  await press('Подключить сервис')
  expect([textIn('Название'), textIn(key)]).toEqual(['Второй', 'секрет'])
  await tick(/^Разрешаю отправить ключ/)
  await press('Проверить и подключить')
  expect(integrationsConnect.mock.lastCall![0]).toMatchObject({ label: 'Второй', secret: 'секрет', confirmed: true })
  await press('Подключить сервис')
  expect([textIn('Название'), textIn(key)]).toEqual(['Второй', ''])
})
