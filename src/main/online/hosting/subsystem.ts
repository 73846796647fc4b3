import type { Keychain } from '#desktop'
import { configuration, globalPath, type Settings } from '#main/base/platform'
import type { ToolFamily } from '#main/base/rpc'
import type { Subsystem } from '#main/base/subsystem'
import type { AccountService } from '#main/online/account'
import type { PaneLinks } from '#main/programs/conversations'
import type { Copies } from '#main/project/copies'
import { askConsent, listedPane, type Shell } from '#main/window/shell'
import { platform } from '#shared/platform'
import type { HostingFamilyDeps } from './agents/family.ts'
import { hostingRequests } from './requests.ts'
import type { HostingService } from './service.ts'

export interface HostingDeps {
  /** The folder of the built programs. */
  dist: string
  settings: Settings
  links: Pick<PaneLinks, 'paneSession'>
  /** Makes a key of the model router for an app. */
  routerKey: HostingFamilyDeps['routerKey']
  shell: Pick<Shell, 'ui' | 'broadcast' | 'inPage' | 'tellAtWork'>
  keychain: Keychain
  account: Pick<AccountService, 'on' | 'getAccount' | 'readSession'>
  copies: Pick<Copies, 'refreshSettings'>
}

/** Publishes projects to servers and keeps them running there. */
export function createHosting({ dist, settings, shell, links, keychain, account, routerKey, copies }: HostingDeps) {
  const { cloud: cloudNames, hosting } = configuration
  const folder = globalPath('hosting')
  let loading: ReturnType<typeof load> | undefined
  let made: HostingService | undefined

  async function load() {
    const [{ createCloud }, { createHostingService }, { createProjectReader }] = await Promise.all([
      import('./cloud/client.ts'),
      import('./service.ts'),
      import('./project/thread.ts'),
    ])
    const { address, token: fixedToken, tokenPrefix: prefix, paymentHosts, passes } = cloudNames
    const openProject = createProjectReader(dist)
    const cloud = createCloud({ address, fixedToken, prefix, passes, folder, keychain, account })
    const service = createHostingService({
      ...hosting,
      folder,
      paymentHosts,
      cloud: cloud.cloud,
      sshBinary: () => platform.findExecutable('ssh', process.env),
      runtime: () => import('./server/index.ts'),
      async openProject(place, syncEnv) {
        await copies.refreshSettings(place)
        return openProject(place, syncEnv)
      },
      emit(progress) {
        shell.broadcast('hosting:progress', progress)
        shell.tellAtWork()
      },
      openUrl: (page) => shell.ui().opener.openExternalSafe(page),
    })
    made = service
    return { service, cloud }
  }

  const ready = () => (loading ??= load())
  const hostingService = async (): Promise<HostingService> => (await ready()).service

  let user: string | undefined
  account.on('changed', (userId) => {
    if (user) made?.leaveAccount()
    user = userId
  })
  account.on('signedOut', () => {
    // The service is made for this if nothing of hosting was used in this run: the token lies on the disk.
    ready()
      .then(({ cloud }) => cloud.forgetToken())
      .catch((error) => console.error('[hosting] доступ к облаку не забыт:', error))
  })

  /** Hosting as tools for agents. */
  async function tools(): Promise<ToolFamily> {
    const { createHostingFamily } = await import('./agents/family.ts')
    return createHostingFamily({
      addressDomain: hosting.addressDomain,
      enabled: () => settings.current().hostingMcp,
      service: hostingService,
      async pane({ paneId, workspaceId }) {
        const { workspace, pane } = await listedPane(shell.inPage, paneId, workspaceId)
        return { title: pane?.title, cwd: links.paneSession(paneId)?.cwd || pane?.cwd || workspace?.root }
      },
      confirm: (request, signal) => askConsent(shell.ui(), request, signal),
      routerKey,
      routerPage: configuration.site,
    })
  }

  return {
    tools,
    /** The apps that are being published. */
    publishing: () => made?.jobs.publishing() ?? [],
    requests: hostingRequests(hostingService),
  } satisfies Subsystem & { tools: unknown; publishing: unknown }
}
