import { randomUUID } from 'node:crypto'
import { type ParsedProxy, parseProxyText } from '#main/base/http'
import { extensionOf } from '#main/library/extensions'
import { anyLocalPort, type Network } from '#main/programs/network'

interface KnownTunnel {
  provider: string
  proxy: ParsedProxy
  port: number
}

const UNAVAILABLE = 'VPN-туннель недоступен'

function soleProxy(config: string): ParsedProxy {
  const { entries, errors, subscriptions } = parseProxyText(config)
  const [proxy] = entries
  if (!proxy || entries.length > 1 || errors.length > 0 || subscriptions.length > 0) {
    throw new Error('Нужна одна готовая VPN-конфигурация; подписку сначала загрузите через SDK')
  }
  return proxy
}

/** One local tunnel for each configuration that an extension offers, shared by all sessions that chose it. */
export class ExtensionTunnels {
  private readonly known = new Map<string, KnownTunnel>()
  private readonly manager

  constructor(
    folder: string,
    private readonly network: Pick<Network, 'openTunnels' | 'hasTunnelEngine'>,
    /** Where sessions look for theirs that have outlived the last run. */
    leased: () => number[],
  ) {
    const tunnelOf = (id: string) => {
      const tunnel = this.known.get(id)
      if (!tunnel) throw new Error('туннель закрыт')
      return tunnel
    }
    this.manager = network.openTunnels({
      folder,
      ports: () => [...[...this.known.values()].map(({ port }) => port), ...leased()],
      parsedProxy: (id) => tunnelOf(id).proxy,
      proxyPort: async (id, another) => {
        const tunnel = tunnelOf(id)
        if (another) tunnel.port = this.freePort()
        return tunnel.port
      },
    })
  }

  /** `port`: where a session that has outlived the last run looks for it. */
  async open(provider: string, config: string, port?: number): Promise<{ url: string; port: number }> {
    const proxy = soleProxy(config)
    if (proxy.outbound && !(await this.network.hasTunnelEngine())) {
      throw new Error('Установите sing-box в настройках сети')
    }
    const id = this.find(provider, proxy) ?? this.add({ provider, proxy, port: port || this.freePort() })
    const { state, error } = await this.manager.ensure(id)
    const url = this.manager.urlOf(id)
    const tunnel = this.known.get(id)
    if (state !== 'up' || !url || !tunnel) {
      console.error('[extension-sessions]', provider, error)
      throw new Error(UNAVAILABLE)
    }
    return { url, port: tunnel.port }
  }

  async stopOf(extension: string): Promise<void> {
    for (const [id, { provider }] of this.known) {
      if (extensionOf(provider) !== extension) continue
      this.known.delete(id)
      await this.manager.stop(id)
    }
  }

  async close(): Promise<void> {
    this.known.clear()
    await this.manager.stopAll()
  }

  private find(provider: string, { raw }: ParsedProxy): string | undefined {
    return [...this.known].find(([, known]) => known.provider === provider && known.proxy.raw === raw)?.[0]
  }

  private add(tunnel: KnownTunnel): string {
    const id = `ext-${randomUUID()}`
    this.known.set(id, tunnel)
    return id
  }

  private freePort(): number {
    return anyLocalPort([...this.known.values()].map(({ port }) => port))
  }
}
