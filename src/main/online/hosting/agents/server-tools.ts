import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import type { ConsentRequest } from '#main/window/shell'
import { messageOf, numberOnly } from '#shared/base'
import {
  type HostingPlan,
  type HostingServer,
  hostingLocationName,
  hostingLocationNote,
  keyCommand,
  priceAt,
  RENEWED_FROM_BALANCE,
  SERVERS_HIDDEN,
} from '#shared/online/hosting'
import { CloudError } from '../errors.ts'
import { namedServer } from '../servers.ts'
import type { HostingService } from '../service.ts'
import { asText, optText, waitMs } from './arguments.ts'
import { appLines, cloudLine, gigabytes, rub, serverLine } from './texts.ts'
import type { HostingCall, HostingTool } from './tool.ts'
import type { HostingToolTask } from './tool-tasks.ts'

const PAYMENT_POLL_MS = 3_000
const PAYMENT_POLLS = 601
const ISSUE_POLL_MS = 5_000
const ISSUE_POLLS = 240
const HOSTNAME = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/

/** Unlike a publication, these may mean any server. */
async function findServer({ args, service }: HostingCall): Promise<HostingServer> {
  const hint = optText(args, 'server', 100)
  const { cloud, servers } = await service.snapshot()
  const names = servers.map(({ name }) => name).join(', ')
  const none = cloud.hidesServers ? SERVERS_HIDDEN : 'Серверов нет'
  if (!hint) {
    if (servers.length === 1) return servers[0]!
    throw new Error(servers.length > 0 ? `Укажи server: ${names}` : none)
  }
  const found = namedServer(servers, hint)
  if (!found) {
    const unseen = cloud.hidesServers ? `. ${SERVERS_HIDDEN}` : ''
    throw new Error(`Сервер «${hint}» не найден. Есть: ${names || 'нет'}${unseen}`)
  }
  return found
}

async function addServer({ args, service, agent, ask }: HostingCall): Promise<string> {
  const host = asText(args, 'host', 253)
  const user = args.user === undefined ? undefined : asText(args, 'user', 32)
  const port = numberOnly(args.port)
  const name = optText(args, 'name', 60) ?? ''
  await ask({
    title: 'Подключение сервера',
    message: `${agent} хочет подключить сервер ${host}${port ? `:${port}` : ''}${user ? ` (пользователь ${user})` : ''}.`,
    detail:
      'Сюда приложение будет выкладывать ваши проекты вместе с переменными из .env. Подключайте только свой сервер.',
    action: 'Подключить',
  })
  const server = await service.addOwnServer({ name, host, port, user })
  const { state, error } = server.runtime
  if (state !== 'unreachable') return serverLine(server)
  return [
    `Сервер добавлен, но подключиться не вышло: ${error || 'нет связи'}.`,
    `Попроси пользователя выполнить на сервере (под ${server.user}) одну команду, она добавит ключ приложения:`,
    keyCommand(await service.publicKey()),
    `Потом проверь: hosting_server action=check server=${server.name}`,
  ].join('\n')
}

const SWITCHES = { reboot: 'перезагружается', start: 'включается', stop: 'выключается' } as const

/** What the human reads before an agent does something lasting to a rented server. */
const consents: Record<string, (agent: string, server: HostingServer) => ConsentRequest> = {
  delete: (agent, { name, host }) => ({
    title: 'Удаление сервера',
    message: `${agent} хочет удалить сервер «${name}» (${host ?? 'без адреса'}).`,
    detail: 'Сервер и все приложения и базы на нём будут стёрты. Вернуть их не получится.',
    action: 'Удалить сервер',
  }),
  cancel_renewal: (agent, { name }) => ({
    title: 'Отключение продления',
    message: `${agent} хочет отключить продление сервера «${name}».`,
    detail: 'Когда оплаченный срок кончится, сервер выключат и потом удалят.',
    action: 'Отключить',
  }),
  enable_renewal: (agent, { name }) => ({
    title: 'Продление сервера',
    message: `${agent} хочет включить продление сервера «${name}».`,
    detail: 'Облако будет продлевать сервер с баланса YeltoCode.',
    action: 'Включить',
  }),
}

const server: HostingTool = async (call) => {
  const { args, caller, signal, service, tasks, agent, ask } = call
  const action = asText(args, 'action', 32)
  if (action === 'add') return addServer(call)
  const found = await findServer(call)
  const { id, name, source } = found
  switch (action) {
    case 'check': {
      const checked = await service.inspect(id)
      return [serverLine(checked), ...appLines(checked)].join('\n')
    }
    case 'prepare': {
      const label = `подготовка сервера ${name}`
      const prepare = async () => serverLine(await service.prepare(id, agent))
      return tasks.wait(tasks.start({ paneId: caller.paneId, label, serverId: id }, prepare), waitMs(args), signal)
    }
    case 'forget':
      if (source !== 'own') throw new Error('забыть можно только свой сервер; сервер облака удаляется action=delete')
      await service.removeOwnServer(id)
      return `Сервер «${name}» забыт приложением. На самом сервере ничего не менялось.`
    case 'reboot':
    case 'start':
    case 'stop':
      await service.serverAction(id, action)
      return `Сервер «${name}»: ${SWITCHES[action]}.`
    case 'delete':
    case 'cancel_renewal':
    case 'enable_renewal':
      await ask(consents[action]!(agent, found))
      await service.serverAction(id, action)
      return action === 'delete' ? `Сервер «${name}» удаляется.` : 'Готово.'
    default:
      throw new Error(
        'action: check, prepare, add, forget, reboot, start, stop, delete, cancel_renewal или enable_renewal',
      )
  }
}

function planLine(plan: HostingPlan): string {
  const { id, name, cpu, memoryMb, diskGb, locations } = plan
  const prices = locations.map((location) => {
    const { monthlyPrice, hourlyPrice } = priceAt(plan, location)
    return `${hostingLocationName(location)} (${location}) ${rub(monthlyPrice)}/мес или ${rub(hourlyPrice)}/ч`
  })
  return `• ${id} «${name}»: ${cpu} CPU, ${gigabytes(memoryMb)} ГБ RAM, ${diskGb} ГБ диск; ${prices.join('; ')}`
}

const plans: HostingTool = async ({ service }) => {
  const [snapshot, catalog] = await Promise.all([service.snapshot(), service.money.plans()])
  return [
    cloudLine(snapshot),
    'Тарифы (цена зависит от площадки):',
    ...catalog.map(planLine),
    'Заказ: hosting_order plan=<id> location=<код>.',
  ].join('\n')
}

/** Waits until the human has paid. A question that fails says nothing about the payment, so the waiting goes on. */
async function paid({ money }: HostingService, paymentId: string): Promise<void> {
  for (let poll = 0; poll <= PAYMENT_POLLS; poll++) {
    const status = await money.payment(paymentId).then(
      (payment) => payment.status || 'pending',
      () => 'pending',
    )
    if (status === 'paid' || status === 'succeeded') return
    if (!['pending', 'planned', 'creating'].includes(status)) {
      throw new Error(`Оплата не прошла (${status}). Сервер не заказан.`)
    }
    await pause(PAYMENT_POLL_MS)
  }
  throw new Error(
    'Оплаты не было 30 минут. Если пользователь ещё оплатит, сервер создастся сам: прежде чем заказывать снова, посмотри hosting_status.',
  )
}

/** Waits until the cloud has made the server. */
async function issued(service: HostingService, isNew: (server: HostingServer) => boolean): Promise<HostingServer> {
  for (let poll = 0; poll < ISSUE_POLLS; poll++) {
    const { servers } = await service.snapshot(true)
    const made = servers.find(isNew)
    if (made?.simulated || (made?.status === 'active' && made.host)) return made
    if (made && ['failed', 'closed', 'deleted'].includes(made.status)) {
      throw new Error(`Облако не смогло создать сервер (${made.status})`)
    }
    await pause(ISSUE_POLL_MS)
  }
  throw new Error('Сервер оплачен, но облако не выдало его за 20 минут. Проверь позже hosting_status.')
}

const order: HostingTool = async ({ args, caller, signal, service, tasks, agent, ask }) => {
  const snapshot = await service.snapshot(true)
  const { cloud, servers } = snapshot
  if (cloud.state !== 'ok') throw new Error(cloudLine(snapshot))
  if (!cloud.salesOpen) {
    throw new Error(
      'Заказ серверов в облаке YeltoCode пока закрыт. Предложи пользователю подключить свой сервер (hosting_server action=add).',
    )
  }
  const wanted = asText(args, 'plan', 100)
  const catalog = await service.money.plans()
  const plan = catalog.find(({ id, name }) => id === wanted || name.toLowerCase() === wanted.toLowerCase())
  if (!plan) throw new Error(`Тарифа ${wanted} нет. Есть: ${catalog.map(({ id }) => id).join(', ')}`)
  const location = asText(args, 'location', 32).toLowerCase()
  if (!plan.locations.includes(location)) {
    throw new Error(`У тарифа ${plan.id} нет площадки ${location}. Есть: ${plan.locations.join(', ')}`)
  }
  const billingMode = args.billing === 'hourly' ? 'hourly' : 'monthly'
  const hostname = (optText(args, 'hostname', 63) ?? `app-${randomUUID().slice(0, 6)}`).toLowerCase()
  if (!HOSTNAME.test(hostname)) throw new Error('hostname: латиница, цифры и дефис')
  const { hourlyPrice, monthlyPrice } = priceAt(plan, location)
  const price = billingMode === 'hourly' ? `${rub(hourlyPrice)} в час` : `${rub(monthlyPrice)} в месяц`
  const size = `${plan.cpu} CPU, ${gigabytes(plan.memoryMb)} ГБ RAM, ${plan.diskGb} ГБ`
  const askedAt = Date.now()
  const paying = 'Деньги спишутся с баланса YeltoCode; если его не хватит, откроется страница оплаты.'
  const isPlay = cloud.mode === 'sandbox'
  const terms = isPlay ? `Это песочница: деньги ненастоящие. ${paying}` : `${paying} ${RENEWED_FROM_BALANCE}`
  await ask({
    title: 'Заказ сервера',
    message: `${agent} хочет заказать сервер «${hostname}»: ${plan.name}, ${size}, ${hostingLocationName(location)} - ${price}.`,
    detail: [terms, hostingLocationNote(location)].filter(Boolean).join(' '),
    action: 'Заказать',
  })

  async function rent(task: HostingToolTask): Promise<string> {
    const known = new Set(servers.map(({ id }) => id))
    const checkout = await service.money
      .order({ planId: plan!.id, billingMode, location, hostname })
      .catch((error: unknown) => {
        if (!(error instanceof CloudError) || error.code !== 'UNAVAILABLE') throw error
        // Only the same order is known to the cloud again; with another name it would be a second server.
        const advice = `Заказ мог пройти: посмотри hosting_status. Повторяй только с hostname=${hostname}.`
        throw new Error(`${error.message} ${advice}`)
      })
    if (checkout.kind === 'payment') {
      const { paymentId, sandbox, amount } = checkout
      if (sandbox) {
        await service.money.sandboxConfirm(paymentId)
        task.lines.push('Песочница: оплата подтверждена')
      } else {
        task.lines.push(`Пользователю открыта страница оплаты на ${rub(amount)}. Жду оплату...`)
        await paid(service, paymentId)
      }
      task.lines.push('Оплачено')
    }
    task.lines.push('Облако создаёт сервер...')
    const made = await issued(service, ({ source, name, id }) =>
      // Another server may have the same name.
      checkout.kind === 'order' && checkout.serviceId
        ? id === `cloud:${checkout.serviceId}`
        : source === 'cloud' && name === hostname && !known.has(id),
    )
    if (made.simulated) {
      return `Сервер «${hostname}» создан в песочнице. Это тестовый сервер без настоящей машины: публиковать на него нельзя.`
    }
    task.serverId = made.id
    task.lines.push(`Сервер выдан: ${made.host}. Готовлю к публикации...`)
    try {
      const ready = await service.prepare(made.id, agent)
      return `${serverLine(ready)}\nПубликуй: hosting_deploy server=${hostname}`
    } catch (error) {
      return [
        `Сервер «${hostname}» заказан и выдан (${made.host}), но ещё не подготовлен: ${messageOf(error)}`,
        `Второй не заказывай. Повтори подготовку позже: hosting_server action=prepare server=${hostname}`,
      ].join('\n')
    }
  }

  const task = tasks.start({ paneId: caller.paneId, label: `заказ сервера ${hostname}` }, rent)
  // The agent's patience ran while the human was thinking.
  return tasks.wait(task, Math.max(0, waitMs(args) - (Date.now() - askedAt)), signal)
}

export const serverTools = { hosting_server: server, hosting_plans: plans, hosting_order: order }
