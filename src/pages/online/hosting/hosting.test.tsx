// @vitest-environment happy-dom

import { fireEvent, screen } from '@testing-library/react'
import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { ScreenActionsSlot } from '#pages/model/headers'
import { withParts } from '#pages/model/parts/testing'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { openAccount } from '#pages/online/account'
import { startParallelSync } from '#pages/project/git/testing'
import {
  type HostedApp,
  type HostingJob,
  type HostingPlan,
  type HostingServer,
  type HostingSnapshot,
  KEY_REFUSED,
  NO_ANSWER,
  nameTaken,
  RENTED_REFUSED,
  type RentedServer,
} from '#shared/online/hosting'
import type { UnreleasedWork } from '#shared/project/git'
import { rub, serverStatus } from './format.ts'
import { HostingView } from './hosting-view.tsx'
import { mergeJobs, withProgress } from './jobs.ts'

const machine: HostingServer = {
  id: 'own:1',
  source: 'own',
  name: 'vps',
  host: '203.0.113.10',
  port: 22,
  user: 'root',
  status: 'ready',
  appsDomain: 'apps.example.org',
  runtime: { state: 'ready' },
  apps: [],
}
const rented = (status: string): HostingServer => ({ ...machine, id: 'cloud:1', source: 'cloud', status })
const RENTED: RentedServer = {
  serviceId: '1',
  planName: 'S',
  cpu: 1,
  memoryMb: 1024,
  diskGb: 20,
  location: 'de',
  billingMode: 'monthly',
  monthlyPrice: 45_000,
  hourlyPrice: 60,
  fundedThrough: null,
  deleteAfter: null,
  autoRenew: true,
  powerState: 'off',
}
const job: HostingJob = { id: 'j', kind: 'deploy', serverId: 'own:1', startedAt: 1, lines: ['a'], state: 'running' }
const event = { jobId: 'j', kind: 'deploy', serverId: 'own:1', state: 'running' } as const
const plan: HostingPlan = {
  id: 'p',
  name: 'S',
  cpu: 1,
  memoryMb: 1536,
  diskGb: 20,
  locations: ['de', 'fi'],
  monthlyPrice: 50_000,
  hourlyPrice: 70,
  prices: { de: { monthlyPrice: 45_000, hourlyPrice: 60 }, fi: { monthlyPrice: 60_000, hourlyPrice: 80 } },
}
const app: HostedApp = {
  name: 'app',
  kind: 'web',
  runtime: 'node',
  state: 'running',
  url: null,
  domains: [],
  release: '1',
  port: 3000,
  updatedAt: 1,
  previous: null,
  addons: [],
}

const plainRub = (sum: number | undefined) => rub(sum).replace(/\s/g, ' ')

test('money is written as the user reads it', () =>
  expect([15_000, 12_345, 100_050, undefined].map(plainRub)).toEqual(['150 ₽', '123,45 ₽', '1 000,5 ₽', '—']))

test.each([
  [{ ...rented('active'), simulated: true }, 'тестовый'],
  [rented('pending'), 'создаётся'],
  [rented('archived'), 'archived'],
  [rented('active'), 'готов'],
  [{ ...machine, status: 'pending' }, 'готов'],
  [{ ...machine, runtime: { state: 'unknown' } } as HostingServer, 'проверяю…'],
])('what a server is called %#', (server, label) => expect(serverStatus(server)[0]).toBe(label))

test('events and snapshots tell one story of a job, in whatever order they come', () => {
  const heard = withProgress({ j: job }, { ...event, line: 'b\nc' })
  expect(mergeJobs(heard, [job]).j?.lines).toEqual(['a', 'b', 'c'])
  // The end of a failed job's log comes with the snapshot alone.
  const failed: HostingJob = { ...job, lines: ['z'], state: 'failed', error: 'e' }
  expect(mergeJobs(heard, [failed]).j).toEqual(failed)
  expect(withProgress({}, { ...event, line: 'first' }).j).toMatchObject({ kind: 'deploy', lines: ['first'] })
  const many = { j: { ...job, lines: Array.from({ length: 400 }, (_, at) => `${at + 1}`) } }
  expect(withProgress(many, { ...event, line: '401' }).j?.lines).toMatchObject({ length: 400, 0: '2', 399: '401' })
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
const press = async (name: string | RegExp) => {
  fireEvent.click(screen.getByRole('button', { name }))
  await wait(0)
}
const seen = (text: string | RegExp) => screen.queryByText(text) !== null

async function open(servers: HostingServer[] = [], served = {}, jobs: HostingJob[] = []) {
  const snapshot: HostingSnapshot = {
    cloud: { state: 'ok', salesOpen: true, wallet: { available: 0 } },
    servers,
    publicKey: null,
    sshAvailable: true,
    jobs,
  }
  const hostingSource = async (folder: string) => folder
  const bridge = fakeBridge({ hostingSnapshot: async () => snapshot, hostingSource, ...served })
  await renderPage(
    withParts(
      <>
        <ScreenActionsSlot />
        <HostingView />
      </>,
    ),
  )
  await wait(0)
  return bridge
}

const hidden = { state: 'unavailable', hidesServers: true } as const
test.each<[HostingSnapshot['cloud'], HostingServer[]]>([
  [hidden, []],
  [hidden, [machine]],
  [{ state: 'signed-out' }, [machine]],
])('rented servers that can not be seen are told to cost money (%#)', async (cloud, servers) => {
  const snapshot: HostingSnapshot = { cloud, servers, publicKey: null, sshAvailable: true, jobs: [] }
  await open([], { hostingSnapshot: async () => snapshot })
  expect([seen(/но( они)? работают и оплачиваются дальше/), seen(/Серверов пока нет/)]).toEqual([true, false])
})

test.each([
  ['canceled', 'Оплата не прошла'],
  ['succeeded', /^Оплата прошла/],
])('a payment that ends as "%s"', async (end, told) => {
  const payment = { kind: 'payment', paymentId: 'x', amount: 100, confirmationUrl: '', sandbox: false }
  const statuses = ['creating', 'pending', end]
  const hostingPayment = vi.fn(async () => ({ status: statuses.shift() }))
  const served = { hostingPlans: async () => [plan], hostingOrder: async () => payment, hostingPayment }
  const bridge = await open([], served)
  await press('Заказать сервер')
  expect(seen(/^от 450\s₽\/мес$/)).toBe(true)
  await press(/^Заказать за 450\s₽ в месяц$/)
  hostingPayment.mockRejectedValueOnce(new Error('нет связи'))
  // Somebody publishes meanwhile: each line draws the screen anew.
  for (let second = 0; second < 13; second++) {
    await act(async () => bridge.emit('onHostingProgress', { ...event, line: `${second}` }))
    await wait(1_000)
  }
  expect(hostingPayment).toHaveBeenCalledTimes(4)
  expect(seen(told)).toBe(true)
})

test('whoever comes back to the screen finds the payment that he has left, in place of a second order', async () => {
  const payment = { kind: 'payment', paymentId: 'x', amount: 100, confirmationUrl: '', sandbox: false }
  const hostingPayment = vi.fn(async () => ({ status: 'pending' }))
  const served = { hostingPlans: async () => [plan], hostingOrder: async () => payment, hostingPayment }
  await open([], served)
  await press('Заказать сервер')
  await press(/^Заказать за 450\s₽ в месяц$/)
  await renderPage(null)
  await open([], served)
  expect(seen(/^К оплате/)).toBe(true)
  hostingPayment.mockResolvedValue({ status: 'paid' })
  await wait(3_000)
  expect(seen(/^Оплата прошла/)).toBe(true)
})

test('whoever no longer waits for a payment hears that it may still buy the server, before he orders another', async () => {
  const payment = { kind: 'payment', paymentId: 'x', amount: 100, confirmationUrl: '', sandbox: false }
  await open([], { hostingPlans: async () => [plan], hostingOrder: async () => payment })
  await press('Заказать сервер')
  await press(/^Заказать за 450\s₽ в месяц$/)
  await press('Отменить ожидание')
  expect([seen(/платёж не отменён: .* сервер создастся/), seen(/^Заказать за/)]).toEqual([true, true])
})

test('a payment is awaited for the user who has ordered, and not for the next one', async () => {
  const payment = { kind: 'payment', paymentId: 'x', amount: 100, confirmationUrl: '', sandbox: false }
  const hostingPayment = async () => ({ status: 'pending' })
  const served = { hostingPlans: async () => [plan], hostingOrder: async () => payment, hostingPayment }
  const openAs = async (userId?: string) => {
    await renderPage(null)
    await open([], { ...served, accountGet: async () => ({ userId }) })
    return seen(/^К оплате/)
  }
  await openAs('anna')
  await press('Заказать сервер')
  await press(/^Заказать за 450\s₽ в месяц$/)
  expect([await openAs(), await openAs('anna'), await openAs('boris')]).toEqual([true, true, false])
})

test('who rents a server is told before and after the order that only the balance keeps it', async () => {
  const told = () => screen.queryAllByText(/^Продлевается сервер только с баланса облака/).length
  await open([machine], { hostingPlans: async () => [plan] })
  expect(told()).toBe(0)
  await press('Заказать сервер')
  expect(told()).toBe(1)
  await renderPage(null)
  const of = (status: string, more: Partial<RentedServer> = {}): HostingServer => ({
    ...rented(status),
    id: `cloud:${status}`,
    cloud: { ...RENTED, ...more },
  })
  await open([of('pending'), of('active'), of('closing'), { ...of('active', { autoRenew: false }), id: 'cloud:ends' }])
  expect(told()).toBe(2)
})

test('who orders a server in Russia is told which models do not answer there', async () => {
  const russian = { ...plan, id: 'r', name: 'R', locations: ['ru-msk'] }
  await open([], { hostingPlans: async () => [russian, plan] })
  await press('Заказать сервер')
  const told = () => seen(/^Модели OpenAI, Anthropic и Google не отвечают на запросы из России/)
  expect(told()).toBe(true)
  await press(/^S/)
  expect(told()).toBe(false)
})

test('who rents a server that the cloud has suspended can pay for it', async () => {
  const payment = { kind: 'payment', paymentId: 'x', amount: 70_000, confirmationUrl: '', sandbox: false }
  const hostingTopUp = vi.fn(async () => payment)
  const hostingServerAction = vi.fn(async () => {})
  const cloud = { ...RENTED, autoRenew: false, deleteAfter: '2027-02-10T12:00:00Z' }
  const hostingPayment = async () => ({ status: 'succeeded' })
  await open([{ ...rented('suspended'), cloud }], { hostingTopUp, hostingPayment, hostingServerAction })
  expect(seen(/Включите продление: .* удалится вместе с данными после 10\.02\.2027/)).toBe(true)
  await press('Включить продление')
  expect(hostingServerAction).toHaveBeenCalledWith('cloud:1', 'enable_renewal')
  await press('Пополнить баланс')
  fireEvent.change(screen.getByRole('spinbutton', { name: 'Сумма, ₽' }), { target: { value: '700' } })
  await press('Перейти к оплате')
  expect(hostingTopUp).toHaveBeenCalledWith(70_000)
  expect(seen(/Баланс пополнится сразу после неё/)).toBe(true)
  await wait(3_000)
  expect(seen('Оплата прошла. Баланс облака пополнен.')).toBe(true)
})

test('what fails is told where the user looks, and a name that no address can have is not published', async () => {
  const hostingApp = vi.fn(async () => Promise.reject(new Error('HostError: С этим сервером уже идёт работа')))
  await open([{ ...machine, apps: [{ ...app, previous: '0' }] }], { hostingApp })
  await press('Остановить')
  expect(hostingApp).toHaveBeenCalledWith('own:1', 'app', 'stop')
  expect(screen.getByText('С этим сервером уже идёт работа')).toBeTruthy()
  hostingApp.mockResolvedValueOnce({ ...app, notice: 'Файлы остались у отменённой версии.' } as never)
  await press('Откатить')
  expect(seen('Вернул прошлую версию. Файлы остались у отменённой версии.')).toBe(true)
  const name = screen.getByRole('textbox', { name: 'Имя приложения' })
  expect(seen('Адрес: https://app.apps.example.org')).toBe(true)
  fireEvent.change(name, { target: { value: 'My_App' } })
  expect([(name as HTMLInputElement).value, name.getAttribute('aria-invalid')]).toEqual(['my_app', 'true'])
  expect(seen(/^Адрес/)).toBe(false)
})

test('a double click unbinds no domain, and a variable that the server keeps is not told as saved', async () => {
  const hostingDomain = vi.fn(async () => app)
  const kept = 'Не изменены, их ведёт сервер: DATABASE_URL'
  const hostingEnv = async (_server: string, _app: string, change?: object) => {
    if (change) throw new Error(kept)
    return ['DATABASE_URL']
  }
  await open([{ ...machine, apps: [{ ...app, domains: ['shop.example'] }] }], { hostingDomain, hostingEnv })
  await press('Домен')
  await press('Отвязать домен shop.example')
  const unbind = screen.getByRole('button', { name: 'Отвязать shop.example?' })
  fireEvent.click(unbind, { detail: 2 })
  expect(hostingDomain).not.toHaveBeenCalled()
  fireEvent.click(unbind, { detail: 1 })
  expect(hostingDomain).toHaveBeenCalledWith('own:1', 'app', 'remove', 'shop.example')
  await press('Переменные')
  const field = screen.getByLabelText<HTMLInputElement>('Новая переменная')
  fireEvent.change(field, { target: { value: 'DATABASE_URL=mine' } })
  await press('Сохранить')
  expect([seen(kept), field.value]).toEqual([true, 'DATABASE_URL=mine'])
})

test('a domain that was refused can be corrected', async () => {
  const hostingDomain = vi.fn(async () => Promise.reject(new Error('Домен ещё не ведёт на этот сервер')))
  await open([{ ...machine, apps: [app] }], { hostingDomain })
  await press('Домен')
  const field = screen.getByLabelText<HTMLInputElement>('Домен')
  fireEvent.change(field, { target: { value: 'shop.example' } })
  await press('Привязать')
  expect([seen('Домен ещё не ведёт на этот сервер'), field.value]).toEqual([true, 'shop.example'])
})

test('whoever binds a domain reads what is still to be done for it', async () => {
  const notice = 'Вам нужно создать у регистратора домена A-запись'
  await open([{ ...machine, apps: [app] }], { hostingDomain: async () => ({ ...app, notice }) })
  await press('Домен')
  fireEvent.change(screen.getByLabelText('Домен'), { target: { value: 'shop.example' } })
  await press('Привязать')
  expect(seen(`Домен привязан. ${notice}`)).toBe(true)
})

test('whoever signs in sees at once what the cloud has for him', async () => {
  let userId: string | undefined
  let asked = 0
  const hostingSnapshot = async (force?: boolean): Promise<HostingSnapshot> => {
    asked += force ? 1 : 0
    const cloud = userId ? ({ state: 'ok' } as const) : ({ state: 'signed-out' } as const)
    return { cloud, servers: [], publicKey: null, sshAvailable: true, jobs: [] }
  }
  await open([], { hostingSnapshot, accountGet: async () => ({ userId }) })
  fireEvent.focus(window)
  await wait(0)
  expect([asked, seen(/покупаются на ваш аккаунт/)]).toEqual([1, true])
  userId = 'anna'
  // As the dialog closes.
  act(() => openAccount())
  await wait(0)
  expect([asked, seen(/покупаются на ваш аккаунт/)]).toEqual([2, false])
})

test('what is typed while a variable is saved or removed stays', async () => {
  const answers: ((names: string[]) => void)[] = []
  const hostingEnv = vi.fn(() => new Promise<string[]>((resolve) => answers.push(resolve)))
  await open([{ ...machine, apps: [app] }], { hostingEnv })
  await press('Переменные')
  const field = screen.getByLabelText<HTMLInputElement>('Новая переменная')
  const type = (value: string) => fireEvent.change(field, { target: { value } })
  const answer = () => act(async () => answers.shift()!(['A']))
  await answer()
  type('B=1')
  await press('Сохранить')
  await answer()
  expect(field.value).toBe('')
  type('B=1')
  await press('Сохранить')
  type('C=2')
  await answer()
  await press('Удалить переменную A')
  await answer()
  expect(field.value).toBe('C=2')
})

test.each([
  ['URL="postgres://a:b@c/d?e=1"', 'postgres://a:b@c/d?e=1'],
  [String.raw`URL="{\"a\":1}"`, '{"a":1}'],
  [String.raw`URL="-----BEGIN\nMII="`, '-----BEGIN\nMII='],
  ["URL= 'x # y' ", 'x # y'],
  ['URL="Анна" <anna@example.org>', '"Анна" <anna@example.org>'],
  ['URL="a" "b"', '"a" "b"'],
  ['URL="', '"'],
])('a pasted line %s sets %s', async (line, value) => {
  const hostingEnv = vi.fn(async () => ['URL'])
  await open([{ ...machine, apps: [app] }], { hostingEnv })
  await press('Переменные')
  fireEvent.change(screen.getByLabelText('Новая переменная'), { target: { value: line } })
  await press('Сохранить')
  expect(hostingEnv).toHaveBeenLastCalledWith('own:1', 'app', { set: { URL: value } })
})

const KEY = '-----BEGIN PRIVATE KEY-----\nMII+\nabc=\n-----END PRIVATE KEY-----'
/** As `base64` writes a file. */
const ENCODED = `${'eyJ0'.repeat(19)}\n${'eyJ0'.repeat(19)}\nfQ==`
test.each<[pasted: string, set: Record<string, string> | undefined]>([
  ['# bot\nA=1\n\nEMPTY=\nexport B="x y"\n', { A: '1', EMPTY: '', B: 'x y' }],
  [`A=1\nKEY=${KEY}\nB=2`, { A: '1', KEY, B: '2' }],
  [`KEY="${KEY}"\nOTHER='${KEY}'`, { KEY, OTHER: KEY }],
  ['ACCOUNT={\n  "id": 1\n}\nB=2', { ACCOUNT: '{\n  "id": 1\n}', B: '2' }],
  ['CONFIG="[a]\n# b\nport=1"\n\nB=\'2\'', { CONFIG: '[a]\n# b\nport=1', B: '2' }],
  [`FILE=${ENCODED}\nB=\nC=3`, { FILE: ENCODED, B: '', C: '3' }],
  ['PORT=3000 # web\nEMPTY= # none\nCOLOUR=#fff', { PORT: '3000', EMPTY: '', COLOUR: '#fff' }],
  [`A="x"  # note\nB='x # y'\nC="1\n# 2" # note`, { A: 'x', B: 'x # y', C: '1\n# 2' }],
  ['hello\nB=2', undefined],
  ['# A=1', undefined],
])('pasted lines %j set %j', async (pasted, set) => {
  const hostingEnv = vi.fn(async () => [])
  await open([{ ...machine, apps: [app] }], { hostingEnv })
  await press('Переменные')
  fireEvent.change(screen.getByLabelText('Новая переменная'), { target: { value: pasted } })
  await press('Сохранить')
  if (set) expect(hostingEnv).toHaveBeenLastCalledWith('own:1', 'app', { set })
  else expect([hostingEnv.mock.calls.length, seen('Формат: ИМЯ=значение')]).toEqual([1, true])
})

test('another project gives way only to a press that names it', async () => {
  useStore.setState({ workspaces: [{ ...workspace('w'), root: '/b/web' }] })
  const hostingDeploy = vi.fn(async () => ({}))
  const refused = { ...job, app: 'web', startedAt: Date.now(), state: 'failed' as const }
  const jobs = [{ ...refused, root: '/b/web', error: nameTaken('web', '/a/web') }]
  await open([machine], { hostingDeploy }, jobs)
  expect(seen(/оно из папки \/a\/web/)).toBe(true)
  await press('Заменить приложение web')
  expect(hostingDeploy).toHaveBeenCalledWith(expect.objectContaining({ root: '/b/web', name: 'web', replace: true }))
  // A press for another folder must not replace anything.
  fireEvent.change(screen.getByRole('textbox', { name: 'Имя приложения' }), { target: { value: 'shop' } })
  expect(screen.queryByRole('button', { name: /^Заменить/ })).toBeNull()
})

test('who publishes hears what its agents have not released into the project, also of a turn that has just ended', async () => {
  const claude = { ...pane('p', { agent: 'claude' }), title: 'Корзина' }
  useStore.setState({ workspaces: [{ ...workspace('w', [claude]), root: '/b/web' }] })
  const own = [{ paneId: 'p', inCopy: true }]
  let left: UnreleasedWork[] = []
  const served = { parallelList: async () => own, parallelUnreleased: async () => left }
  const panes = fakeBridge(served)
  onTestFinished(startParallelSync())
  await wait(0)
  await open([machine], served)
  expect(screen.queryByRole('status')).toBeNull()
  left = [{ paneId: 'p', amount: { files: 3, commits: 0 } }]
  const { apply } = useAgentStatusStore.getState()
  for (const status of ['working', 'idle'] as const) apply({ paneId: 'p', status, event: 'Stop', ts: 1 })
  await wait(0)
  expect(screen.getByRole('status').textContent).toContain('«Корзина»: 3 файла')
  left = []
  panes.emit('onParallelState', own)
  await wait(0)
  expect(screen.queryByRole('status')).toBeNull()
})

test('a project is published again under the name that it has on the server', async () => {
  useStore.setState({ workspaces: [{ ...workspace('w'), root: '/link/web' }] })
  const apps = ['old', 'shop', 'other'].map((name, at) => ({ ...app, name, updatedAt: at, source: '/b/web' }))
  const served = { hostingDeploy: vi.fn(async () => ({})), hostingSource: async () => '/b/web' }
  await open([{ ...machine, apps: [...apps.slice(0, 2), { ...apps[2]!, source: '/a/web' }] }], served)
  await press('Опубликовать')
  expect(served.hostingDeploy).toHaveBeenCalledWith(expect.objectContaining({ root: '/link/web', name: 'shop' }))
})

test('nothing is published before it is known where the project runs, and a second copy is told beforehand', async () => {
  useStore.setState({ workspaces: [{ ...workspace('w'), root: '/b/web' }] })
  const first: HostingServer = { ...machine, runtime: { state: 'unknown' } }
  const second: HostingServer = { ...machine, id: 'own:2', name: 'second' }
  const shop = { ...app, name: 'shop', source: '/b/web' }
  const servers = [first, second]
  const hostingInspect = async () => {
    await new Promise((resolve) => setTimeout(resolve, 1_000))
    servers.splice(0, 2, machine, { ...second, apps: [shop] })
    return machine
  }
  const hostingDeploy = vi.fn(async () => ({}))
  await open(servers, { hostingInspect, hostingDeploy })
  await press('Опубликовать')
  expect([hostingDeploy.mock.calls.length, seen(/уже опубликован/)]).toEqual([0, false])
  await wait(1_000)
  expect(seen(/уже опубликован на сервере second как shop/)).toBe(true)
  fireEvent.change(screen.getByRole('combobox', { name: 'Сервер' }), { target: { value: 'own:2' } })
  expect(seen(/уже опубликован/)).toBe(false)
  await press('Опубликовать')
  expect(hostingDeploy).toHaveBeenCalledWith(expect.objectContaining({ serverId: 'own:2', name: 'shop' }))
})

test.each([
  ['whose look has failed', () => Promise.reject(new Error('Сервер не найден')), []],
  ['that is away', () => new Promise(() => {}), [{ ...app, source: '/b/web' }]],
])('a server %s keeps nobody from publishing where that is safe', async (_, look, apps) => {
  useStore.setState({ workspaces: [{ ...workspace('w'), root: '/b/web' }] })
  const servers: HostingServer[] = [machine, { ...machine, id: 'own:2' }].map((one) => ({
    ...one,
    runtime: { state: 'unknown' },
  }))
  const hostingInspect = async (id: string) => {
    if (id === 'own:2') return look()
    servers[0] = { ...machine, apps }
  }
  const hostingDeploy = vi.fn(async () => ({}))
  await open(servers, { hostingInspect, hostingDeploy })
  await press('Опубликовать')
  expect(hostingDeploy).toHaveBeenCalledOnce()
})

test('a publication that fails after the user has chosen another project is told by its own name', async () => {
  const crash = new Error('Приложение упало при запуске')
  await open([machine], { hostingDeploy: () => new Promise((_, reject) => setTimeout(reject, 5_000, crash)) })
  const name = screen.getByRole('textbox', { name: 'Имя приложения' })
  fireEvent.change(name, { target: { value: 'shop' } })
  await press('Опубликовать')
  fireEvent.change(name, { target: { value: 'blog' } })
  await wait(5_000)
  expect(screen.getByRole('alert').textContent).toBe('Приложение shop не опубликовано: Приложение упало при запуске')
  fireEvent.change(name, { target: { value: 'shop' } })
  expect(screen.getByRole('alert').textContent).toBe('Приложение упало при запуске')
})

const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } })

test.each([
  ['Приложение shop не опубликовано', () => type('Имя приложения', 'shop'), 'Опубликовать'],
  ['Переменные приложения app', () => press('Переменные').then(() => type('Новая переменная', 'A=1')), 'Сохранить'],
  ['Заказ сервера yelto-apps', () => press('Заказать сервер'), /^Заказать за/],
])('"%s" is told to whoever has left the screen meanwhile', async (what, begin, button) => {
  const fail = () => new Promise<never>((_, reject) => setTimeout(reject, 5_000, new Error('нет связи')))
  useStore.setState({ workspaces: [{ ...workspace('w'), root: '/b/web' }] })
  await open([{ ...machine, apps: [app] }], {
    hostingDeploy: fail,
    hostingPlans: async () => [plan],
    hostingOrder: fail,
    hostingEnv: (_server: string, _app: string, change?: object) => (change ? fail() : Promise.resolve([])),
  })
  await begin()
  await press(button)
  await renderPage(null)
  await wait(5_000)
  expect(seen(`${what}: нет связи`)).toBe(true)
})

test.each([
  ['Опубликовать', 'Приложение web опубликовано'],
  ['Откатить', 'Вернул прошлую версию'],
])('what "%s" leaves to do is told to whoever has left the screen meanwhile', async (button, done) => {
  const notice = 'Прежняя версия хранила файлы у себя: bot.db.'
  const answer = () => new Promise((resolve) => setTimeout(resolve, 5_000, { notice }))
  useStore.setState({ workspaces: [{ ...workspace('w'), root: '/b/web' }] })
  await open([{ ...machine, apps: [{ ...app, previous: '0' }] }], { hostingDeploy: answer, hostingApp: answer })
  await press(button)
  await renderPage(null)
  await wait(5_000)
  expect(seen(`${done}. ${notice}`)).toBe(true)
})

test('"Обновить" looks at every server anew, and the screen by itself at what may have changed', async () => {
  const hostingInspect = vi.fn(async (_id: string) => machine)
  const looked = () => hostingInspect.mock.calls.splice(0).flat()
  const others: HostingServer[] = [
    { ...machine, id: 'own:2', runtime: { state: 'unknown' } },
    // It would lock the application out some day.
    { ...machine, id: 'own:3', runtime: { state: 'unreachable', error: KEY_REFUSED } },
  ]
  await open([{ ...machine, runtime: { state: 'ready', checkedAt: Date.now() } }, ...others], { hostingInspect })
  await wait(59_000)
  expect(looked()).toEqual(['own:2'])
  await press('Обновить')
  expect(looked()).toEqual(['own:1', 'own:2', 'own:3'])
  // A bot has crashed since it was looked at.
  await wait(21_000)
  expect(looked()).toEqual(['own:1'])
})

test('an app whose server is away is not called running', async () => {
  const runtime = { state: 'unreachable', error: NO_ANSWER } as const
  await open([{ ...machine, runtime, apps: [app] }])
  expect(screen.getByRole('img', { name: 'нет связи с сервером' })).toBeTruthy()
})

const preparation = { ...job, kind: 'prepare' as const, state: 'failed' as const, lines: ['E: unmet dependencies'] }
test.each([
  ['unreachable', KEY_REFUSED, 1, false],
  ['missing', KEY_REFUSED, 0, false],
  ['missing', RENTED_REFUSED, 0, false],
  ['missing', 'Не удалось поставить Docker', 1, true],
] as const)(
  'a server that is "%s" after "%s" says so %i times, with its log: %s',
  async (state, error, times, logged) => {
    const runtime = { state, ...(state === 'unreachable' && { error }) }
    await open([{ ...machine, runtime }], {}, [{ ...preparation, error }])
    expect([screen.queryAllByText(error).length, seen('E: unmet dependencies')]).toEqual([times, logged])
  },
)

test('whoever has just rented a server does not read that it refuses him while it starts', async () => {
  const server: HostingServer = { ...rented('active'), runtime: { state: 'unreachable', error: RENTED_REFUSED } }
  const preparing = { ...preparation, serverId: server.id, state: 'running' as const }
  await open([server], {}, [preparing])
  expect([seen('готовится…'), seen(RENTED_REFUSED)]).toEqual([true, false])
})

test('a variable that is saved stands there, also when the app crashes with it', async () => {
  let names: string[] = []
  const hostingEnv = async (_server: string, _app: string, change?: { set?: object }) => {
    names = [...names, ...Object.keys(change?.set ?? {})]
    if (change) throw new Error('Приложение упало при запуске')
    return names
  }
  await open([{ ...machine, apps: [{ ...app, kind: 'static' }] }], { hostingEnv })
  await press('Переменные')
  expect(seen(/при следующей публикации/)).toBe(true)
  fireEvent.change(screen.getByLabelText('Новая переменная'), { target: { value: 'A=1' } })
  await press('Сохранить')
  expect([seen('Приложение упало при запуске'), seen('A')]).toEqual([true, true])
})

test('whoever changes a variable of the pages reads who sees it, and that they keep the former value for now', async () => {
  // The last two change with the next start.
  let names = ['NEXT_PUBLIC_AI', 'TOKEN', 'NUXT_PUBLIC_API', 'PUBLIC_URL']
  const hostingEnv = async (_server: string, _app: string, change?: { unset?: string[] }) => {
    names = names.filter((name) => !change?.unset?.includes(name))
    return names
  }
  await open([{ ...machine, apps: [app] }], { hostingEnv })
  await press('Переменные')
  const isTold = () => seen(/^Значения NEXT_PUBLIC_AI стоят на страницах: .*только после новой публикации/)
  expect(isTold()).toBe(true)
  await press('Удалить переменную NEXT_PUBLIC_AI')
  expect([isTold(), seen('NEXT_PUBLIC_AI')]).toEqual([true, false])
})

test.each([
  [KEY_REFUSED, true],
  ['Сервер не отвечает по SSH', false],
])('a new server that fails with "%s" is told to need the key: %s', async (error, needsKey) => {
  const added: HostingServer = { ...machine, runtime: { state: 'unreachable', error } }
  await open([], { hostingAddServer: async () => added })
  await press('Подключить свой')
  fireEvent.change(screen.getByLabelText('IP или домен сервера'), { target: { value: added.host } })
  await press('Подключить')
  expect(seen(/не пустил ключ приложения\. Добавьте/)).toBe(needsKey)
})
