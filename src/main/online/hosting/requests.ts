import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import { isRecord, number, numberOnly } from '#shared/base'
import type {
  DeployRequest,
  EnvChange,
  HostedAppAction,
  OrderRequest,
  OwnServerInput,
  RentedServerAction,
} from '#shared/online/hosting'
import { domainReply } from './domain-reply.ts'
import { HostError, withLog } from './errors.ts'
import type { HostingService } from './service.ts'

/** As many as a message box shows at once. */
const SHOWN_LINES = 12

/** A text of limited length; anything else stops the request before it does anything. */
function text(value: unknown, most = 256): string {
  if (typeof value !== 'string' || value.length > most) throw new Error('Некорректный параметр')
  return value
}

function record(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) throw new Error('Некорректные параметры')
  return value
}

const stringMap = (value: unknown): Record<string, string> =>
  Object.fromEntries(Object.entries(record(value)).map(([name, set]) => [text(name, 128), text(set, 32_768)]))

function envChange(value: unknown): EnvChange | undefined {
  if (value === undefined || value === null) return undefined
  const { set, unset } = record(value)
  return {
    ...(set !== undefined && { set: stringMap(set) }),
    ...(Array.isArray(unset) && { unset: unset.map((name) => text(name, 128)) }),
  }
}

/** Of a failure the log goes along: its last lines say why, and the user may see no job that shows them. */
const told = <Answer>(work: Promise<Answer>): Promise<Answer> =>
  work.catch((error) => {
    throw error instanceof HostError ? withLog(error, SHOWN_LINES) : error
  })

export function hostingRequests(service: () => Promise<HostingService>) {
  return {
    'hosting:snapshot': async (force) => (await service()).snapshot(force),
    async 'hosting:inspect'(id) {
      const serverId = text(id, 100)
      return (await service()).inspect(serverId)
    },
    async 'hosting:prepare'(id) {
      const serverId = text(id, 100)
      return (await service()).prepare(serverId)
    },
    async 'hosting:source'(folder) {
      const checked = text(folder, 4_096)
      return (await service()).sourceOf(checked)
    },
    async 'hosting:deploy'(request) {
      const { serverId, root, name, syncEnv, replace } = record(request)
      const checked: DeployRequest = {
        serverId: text(serverId, 100),
        root: text(root, 4_096),
        ...(name ? { name: text(name, 64) } : undefined),
        syncEnv: syncEnv !== false,
        replace: replace === true,
      }
      return told((await service()).deploy(checked))
    },
    async 'hosting:app'(id, name, action) {
      const checked = [text(id, 100), text(name, 64), text(action, 16) as HostedAppAction] as const
      return told((await service()).appAction(...checked))
    },
    async 'hosting:logs'(id, name, lines) {
      const checked = [text(id, 100), text(name, 64), numberOnly(lines)] as const
      return (await service()).appLogs(...checked)
    },
    async 'hosting:env'(id, name, change) {
      const checked = [text(id, 100), text(name, 64), envChange(change)] as const
      return told((await service()).appEnv(...checked))
    },
    async 'hosting:domain'(id, name, action, domain) {
      if (action !== 'add' && action !== 'remove') throw new Error('Некорректное действие')
      const checked = [text(id, 100), text(name, 64), action, text(domain, 253)] as const
      const { appDomain, server } = await service()
      const { host } = await server(checked[0])
      const app = await told(appDomain(...checked))
      if (action === 'remove' || app.kind === 'worker') return app
      // The server writes it in its own way, as the last one.
      return { ...app, notice: await domainReply(app.domains.at(-1) ?? '', host ?? '', 'Вам') }
    },
    'hosting:plans': async () => (await service()).money.plans(),
    async 'hosting:order'(request) {
      const { billingMode, planId, location, hostname } = record(request)
      const checked: OrderRequest = {
        billingMode: billingMode === 'hourly' ? 'hourly' : 'monthly',
        planId: text(planId, 100),
        location: text(location, 32),
        hostname: text(hostname, 63),
      }
      return (await service()).money.order(checked)
    },
    'hosting:topup': async (amount) => (await service()).money.topUp(number(amount)),
    async 'hosting:payment'(id) {
      const paymentId = text(id, 64)
      return (await service()).money.payment(paymentId)
    },
    async 'hosting:sandboxConfirm'(id) {
      const paymentId = text(id, 64)
      return (await service()).money.sandboxConfirm(paymentId)
    },
    async 'hosting:serverAction'(id, action) {
      const checked = [text(id, 100), text(action, 32) as RentedServerAction] as const
      return (await service()).serverAction(...checked)
    },
    async 'hosting:addServer'(input) {
      const { name, host, port, user } = record(input)
      const checked: OwnServerInput = {
        name: text(name ?? '', 60),
        host: text(host, 253),
        ...(port !== undefined && { port: Number(port) }),
        ...(user !== undefined && { user: text(user, 32) }),
      }
      return (await service()).addOwnServer(checked)
    },
    async 'hosting:removeServer'(id) {
      const serverId = text(id, 100)
      return (await service()).removeOwnServer(serverId)
    },
  } satisfies Handlers<AppPage>
}
