import type { HostingProgress, HostingSnapshot } from '#shared/online/hosting'
import { createApps } from './apps.ts'
import { createChecks } from './checks.ts'
import type { Cloud } from './cloud/client.ts'
import { createMoney } from './cloud/money.ts'
import { createOverview } from './cloud/overview.ts'
import { createCommands } from './commands.ts'
import { createJobs } from './jobs.ts'
import { createLink, type LinkDeps } from './link.ts'
import { createPublishing, type PublishingDeps, sourceOf } from './publishing.ts'
import { createServers } from './servers.ts'

const NEWEST_JOBS = 20
const IPV4 = /^\d{1,3}(?:\.\d{1,3}){3}$/

export interface HostingServiceDeps extends LinkDeps, Pick<PublishingDeps, 'tls' | 'mirror' | 'openProject'> {
  cloud: Cloud['cloud']
  paymentHosts: readonly string[]
  /** Names below it lead to the address that they hold. */
  addressDomain: string
  emit(progress: HostingProgress): void
  openUrl(address: string): void
}

/** Everything that is done with servers, apps and the money for them. */
export function createHostingService(deps: HostingServiceDeps) {
  const { folder, cloud, openUrl, paymentHosts, addressDomain, tls, mirror, openProject, sshBinary } = deps
  const overview = createOverview(cloud)
  const jobs = createJobs(deps.emit)
  const link = createLink(deps)
  const checks = createChecks(link)
  const domainOfAddress = (host: string | null) =>
    host && IPV4.test(host) ? `${host.replaceAll('.', '-')}.${addressDomain}` : null
  const servers = createServers({ folder, cloud, overview, checks, link, domainOfAddress })
  const publicKey = async (): Promise<string> => (await link.ensureKey()).publicKey
  const money = createMoney({ cloud, overview, publicKey, openUrl, paymentHosts })
  const { hasOrdered } = money
  const publishing = createPublishing({
    servers,
    checks,
    link,
    jobs,
    domainOfAddress,
    hasOrdered,
    tls,
    mirror,
    openProject,
  })

  return {
    ...servers,
    ...createApps({ servers, checks, link, publishing }),
    ...createCommands(servers, link),
    prepare: publishing.prepare,
    deploy: publishing.deploy,
    sourceOf,
    money,
    publicKey,
    jobs,

    /** The next account has servers of its own, and pays for what it orders itself. */
    leaveAccount() {
      overview.forget()
      money.forget()
      servers.forgetRented()
    },

    async snapshot(force = false): Promise<HostingSnapshot> {
      await overview.load(force)
      const state = overview.state()
      const [listed, key] = await Promise.all([servers.servers(), publicKey().catch(() => null)])
      for (const server of listed) void publishing.prepareNew(server)
      return {
        cloud: state,
        servers: listed,
        publicKey: key,
        sshAvailable: sshBinary() !== null,
        jobs: jobs.newest(NEWEST_JOBS),
      }
    },
  }
}

export type HostingService = ReturnType<typeof createHostingService>
