// Keeps pages of public sites from this machine and its network, unless the user has allowed it to a site. The engine
// does that by itself, but only for connections that it opens without a proxy: else it never learns an address. So the
// filter proxy gets just what the user's system sends through a proxy.

import { lookup } from 'node:dns/promises'
import { serialQueue } from '#shared/base'
import type { DevTools } from '../protocol/devtools.ts'
import type { PartitionRules } from '../web-types.ts'
import type { SiteSettings } from './site-settings.in-page.ts'
import { PERMISSIONS } from './site-settings.ts'
import type { NetworkSettings, RequestRule } from './tab-extension.in-page.ts'

/** How the engine writes this machine in an address. */
const THIS_MACHINE = String.raw`(?:[^/@:]+\.)?localhost\.?|127\.[\d.]+|\[::1\]|0\.0\.0\.0|\[::\]|\[::ffff:(?:7f..|0):[^/]+\]`
/** The other forms, and the addresses of a single cable, are never sent through a proxy anyway. */
const ALWAYS_DIRECT = ['0.0.0.0/8', '::/128', '::ffff:0:0/104', '::ffff:7f00:0/104']
const ONE_CABLE = String.raw`169\.254\.[\d.]+|\[fe[89ab][^/]+\]`
const PRIVATE_NETS = new Map([
  ['10.0.0.0/8', String.raw`10\.[\d.]+`],
  ['172.16.0.0/12', String.raw`172\.(?:1[6-9]|2\d|3[01])\.[\d.]+`],
  ['192.168.0.0/16', String.raw`192\.168\.[\d.]+`],
  ['100.64.0.0/10', String.raw`100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7])\.[\d.]+`],
  ['fc00::/7', String.raw`\[f[cd][^/]+\]`],
])

/** No public site has such a name, so a proxy that answers for one found it next to the user. */
const PRIVATE_NAMES = ['test', 'local', 'internal', 'home.arpa']

const ANY_PORT = String.raw`(?::\d+)?`
/** The engine takes no long expressions. */
const at = (hosts: string, port = ANY_PORT, schemes = '[a-z]+') => `^(?:${schemes})://(?:[^/@]*@)?(?:${hosts})${port}/`

/** Names, which only the engine looks up, are not among them. */
const LOCAL_ADDRESS = new RegExp(at([THIS_MACHINE, ONE_CABLE, ...PRIVATE_NETS.values()].join('|')))

export interface Reach {
  /** Hosts that are reached without a proxy, as browsers write exceptions; "*" for all. */
  direct: readonly string[]
  filterPort: number
  /** Ports of this machine that no page may reach. */
  guarded: readonly number[]
  /** Origins that may reach this machine and its network. */
  allowed: readonly string[]
  /** Private addresses whose pages the user has opened. They are of the network themselves. */
  opened: readonly string[]
}

export function networkSettings({ direct, filterPort, guarded, allowed, opened }: Reach): NetworkSettings {
  const rules: Omit<RequestRule, 'id'>[] = guarded.map((port) => ({
    priority: 3,
    action: { type: 'block' },
    condition: { regexFilter: at(THIS_MACHINE, `:${port}`) },
  }))
  if (!direct.includes('*')) {
    const schemes = ['http', 'ws', 'https', 'wss'].filter((scheme) => !direct.includes(`${scheme}://*`)).join('|')
    const excepted = direct.flatMap((entry) => /^\.?([a-z][\w.-]*)$/i.exec(entry)?.[1]?.toLowerCase() ?? [])
    const names = [...PRIVATE_NAMES, ...excepted]
    const nets = [...PRIVATE_NETS].flatMap(([net, hosts]) => (direct.includes(net) ? [] : hosts))
    const mark = { header: 'content-security-policy', operation: 'append', value: 'treat-as-public-address' } as const
    rules.push(
      // The engine takes a page that came through a proxy for a local one, unless the page says otherwise.
      {
        priority: 1,
        action: { type: 'modifyHeaders', responseHeaders: [mark] },
        condition: { regexFilter: `^(?:${schemes}):`, excludedRequestDomains: names },
      },
      ...[THIS_MACHINE, ONE_CABLE, ...PRIVATE_NETS.values()].map((hosts) => ({
        priority: 2,
        action: { type: 'allow' } as const,
        condition: { regexFilter: at(hosts) },
      })),
    )
    // Through a proxy it cannot judge these. An address that the user opens himself is no request of another site.
    for (const hosts of nets)
      rules.push({
        priority: 3,
        action: { type: 'block' },
        condition: {
          regexFilter: at(hosts, ANY_PORT, schemes),
          domainType: 'thirdParty',
          excludedInitiatorDomains: [
            ...new Set([
              'localhost',
              '127.0.0.1',
              '[::1]',
              ...names,
              ...opened,
              ...allowed.map((origin) => new URL(origin).hostname),
            ]),
          ],
          excludedResourceTypes: ['main_frame'],
        },
      })
  }
  return {
    rules: rules.map((rule, place) => ({ id: place + 1, ...rule })),
    proxy: {
      singleProxy: { scheme: 'socks5', host: '127.0.0.1', port: filterPort },
      bypassList: [...direct, ...ALWAYS_DIRECT],
    },
  }
}

export const directHosts = async ({ wayOut }: Pick<PartitionRules, 'wayOut'>): Promise<readonly string[]> =>
  (await wayOut?.directHosts()) ?? ['*']

export interface ReachDeps {
  rules: Pick<PartitionRules, 'blockedPorts' | 'wayOut' | 'localAccess'>
  filterPort: number
  devtools: Pick<DevTools, 'send'>
  apply(settings: NetworkSettings): Promise<void>
  /** The sites to which the browser's settings allowed it at the start. */
  allowed: readonly string[]
  changeSites(sites: readonly SiteSettings[]): Promise<void>
}

const ON_THIS_MACHINE = new RegExp(at(THIS_MACHINE))
const ON_PRIVATE_NET = new RegExp(at([...PRIVATE_NETS.values()].join('|')))

export interface ReachControl {
  /**
   * Brings the running browser up to date with the rules, before it asks for `url`. It costs next to nothing when they
   * are the same. `isPage`: the user opens it.
   */
  applyRules(url?: string, isPage?: boolean): Promise<void>
  /** Whether the URL is a local address to which the user may let a site. */
  canAllow(url: string): boolean
  /** As `canAllow`, but also for addresses with a name, which is looked up. */
  leadsToLocal(url: string): Promise<boolean>
  /**
   * A payment or a login in a frame ends with a form that is posted to the page around it. When that is one of this
   * machine, the engine wants a permission of the page, which it gets until the answer has come. Answers what ends it.
   */
  letReturn(url: string, pageUrl: string): Promise<(() => void) | undefined>
}

export const NO_REACH: ReachControl = {
  applyRules: async () => {},
  canAllow: () => false,
  leadsToLocal: async () => false,
  letReturn: async () => undefined,
}

export function createReach({ rules, filterPort, devtools, apply, allowed, changeSites }: ReachDeps): ReachControl {
  const turns = serialQueue()
  const returning = new Map<string, number>()
  const opened = new Set<string>()
  let direct: readonly string[] | undefined
  let applied = ''
  let permitted = allowed
  let permitting = Promise.resolve()

  const set = (origin: string, setting: 'granted' | 'prompt') =>
    Promise.all(
      PERMISSIONS.map((name) =>
        devtools
          .send('Browser.setPermission', { origin, setting, permission: { name } })
          .catch((error) => console.error('[desktop] доступ к локальной сети:', origin, error.message)),
      ),
    )

  async function permit(wanted: readonly string[]) {
    const sites = [
      ...permitted.filter((origin) => !wanted.includes(origin)).map((origin) => ({ origin, allowed: false })),
      ...wanted.filter((origin) => !permitted.includes(origin)).map((origin) => ({ origin, allowed: true })),
    ]
    permitted = wanted
    if (sites.length > 0)
      await changeSites(sites).catch((error) => console.error('[desktop] доступ к локальной сети:', error.message))
  }

  async function applyRules(url = '', isPage = false) {
    await turns.run(async () => {
      // A page of this machine need not wait until the system has told its proxy.
      if (!direct || !ON_THIS_MACHINE.test(url)) direct = await directHosts(rules)
      if (isPage && !direct.includes('*') && ON_PRIVATE_NET.test(url)) opened.add(new URL(url).hostname)
      const allowed = rules.localAccess?.() ?? []
      const guarded = [...new Set(rules.blockedPorts())]
      const reach: Reach = { direct, filterPort, guarded, allowed, opened: [...opened] }
      const wanted = JSON.stringify(reach)
      if (wanted === applied) return
      permitting = permitting.then(() => permit(allowed))
      await apply(networkSettings(reach))
      applied = wanted
    })
    // Permissions take much longer, and no page waits for them.
    if (!url) await permitting
  }

  const canAllow = (url: string) => LOCAL_ADDRESS.test(url) && !rules.blockedPorts().includes(Number(new URL(url).port))

  return {
    applyRules,
    canAllow,
    async leadsToLocal(url) {
      if (canAllow(url)) return true
      const { hostname, port } = new URL(url)
      const found = await lookup(hostname, { all: true }).catch(() => [])
      return found.some(({ address, family }) =>
        canAllow(`ws://${family === 6 ? `[${address}]` : address}:${port || 80}/`),
      )
    },
    async letReturn(url, pageUrl) {
      const { origin } = new URL(url)
      if (!ON_THIS_MACHINE.test(url) || origin !== new URL(pageUrl).origin) return undefined
      returning.set(origin, (returning.get(origin) ?? 0) + 1)
      await set(origin, 'granted')
      return () => {
        const left = returning.get(origin)! - 1
        returning.set(origin, left)
        if (left === 0) set(origin, 'prompt')
      }
    },
  }
}
