import { randomBytes } from 'node:crypto'
import type { Keychain } from '#desktop'
import {
  factsOf,
  fetchBySystemProxy,
  holdsSecret,
  NAME_LENGTH,
  networkReason,
  type ParsedProxy,
  type ParsedText,
  parseProxyText,
} from '#main/base/http'
import { NO_KEYCHAIN, openText, sealText } from '#main/base/platform'
import { bytesUpTo } from '#shared/platform'
import type { AddedProxies, ProxyPreview, ProxyView } from '#shared/programs/network'
import type { NetProxy, PolicyFile } from './policy-file.ts'
import { anyLocalPort } from './tunnels/tunnel.ts'

const SUBSCRIPTION_MS = 15_000
const SUBSCRIPTION_BYTES = 1024 * 1024

export const cleanName = (name: string): string => name.trim().slice(0, NAME_LENGTH)

export const viewOf = ({ secret: _secret, link: _link, localPort: _port, ...view }: NetProxy): ProxyView => view

export function previewProxyText(text: string): ProxyPreview[] {
  const { entries, subscriptions, errors } = parseProxyText(text)
  const summary = 'Подписка: серверы загрузятся при добавлении'
  return [
    ...entries.map((entry): ProxyPreview => ({ ok: true, ...factsOf(entry) })),
    ...subscriptions.map((address): ProxyPreview => {
      const { host } = new URL(address)
      return { ok: true, kind: 'subscription', name: host, server: host, summary, needsEngine: false }
    }),
    ...errors.map((error): ProxyPreview => ({ ok: false, error })),
  ]
}

/** Errors name only the host: the rest of the address is the subscriber's key. */
async function readSubscription(address: string): Promise<Omit<ParsedText, 'subscriptions'>> {
  const named = (problem: string) => `Подписка ${new URL(address).host}: ${problem}`
  try {
    const response = await fetchBySystemProxy(address, { signal: AbortSignal.timeout(SUBSCRIPTION_MS) })
    if (!response.ok) throw new Error(`сервер ответил ${response.status}`)
    const list = await bytesUpTo(response.body, SUBSCRIPTION_BYTES)
    if (!list) throw new Error('ответ слишком велик')
    const { entries, errors } = parseProxyText(list.toString())
    if (entries.length === 0) throw new Error('в ответе нет ни одной знакомой ссылки')
    return { entries, errors: errors.map(named) }
  } catch (error) {
    return { entries: [], errors: [named(networkReason(error))] }
  }
}

/** The stored list of proxies. */
export function createProxies(file: PolicyFile, keychain: Keychain) {
  const find = (id: string) => file.read().proxies.find((proxy) => proxy.id === id)
  const linkOf = ({ secret, link }: NetProxy) => (secret ? openText(keychain, secret) : link)

  return {
    find,

    async addProxies(text: string, name = ''): Promise<AddedProxies> {
      const pasted = parseProxyText(text)
      const lists = [pasted, ...(await Promise.all(pasted.subscriptions.map(readSubscription)))]
      const entries = lists.flatMap((list) => list.entries)
      return file.change(({ proxies }) => {
        const outcome: AddedProxies = { added: [], skipped: 0, errors: lists.flatMap(({ errors }) => errors) }
        const stored = new Set(proxies.map(linkOf))
        for (const entry of entries) {
          if (stored.has(entry.raw)) outcome.skipped++
          else if (holdsSecret(entry) && !keychain.available()) outcome.errors.push(`${entry.name}: ${NO_KEYCHAIN}`)
          else {
            const view = { id: `p-${randomBytes(6).toString('hex')}`, ...factsOf(entry) }
            if (entries.length === 1) view.name = cleanName(name) || view.name
            const kept = holdsSecret(entry) ? { secret: sealText(keychain, entry.raw) } : { link: entry.raw }
            proxies.push({ ...view, ...kept })
            stored.add(entry.raw)
            outcome.added.push(view)
          }
        }
        return outcome
      })
    },

    renameProxy: (id: string, name: string) =>
      file.change(({ proxies }) => {
        const proxy = cleanName(name) ? proxies.find((each) => each.id === id) : undefined
        if (proxy) proxy.name = cleanName(name)
        return !!proxy
      }),

    forget: (id: string) =>
      file.change((next) => {
        const known = next.proxies.some((proxy) => proxy.id === id)
        next.proxies = next.proxies.filter((proxy) => proxy.id !== id)
        if (next.policy.defaultProxyId === id) next.policy.defaultProxyId = ''
        for (const account of next.accounts) if (account.proxyId === id) account.proxyId = ''
        return known
      }),

    revealProxy(id: string): string | null {
      const proxy = find(id)
      return (proxy && linkOf(proxy)) ?? null
    },

    parsedProxy(id: string): ParsedProxy {
      const proxy = find(id)
      if (!proxy) throw new Error('прокси удалён')
      const link = linkOf(proxy)
      if (link === undefined) throw new Error('ссылка не расшифрована: ключница ОС закрыта или сменилась')
      const { entries, errors } = parseProxyText(link)
      if (!entries[0]) throw new Error(errors[0] ?? 'ссылка повреждена')
      return entries[0]
    },

    proxyPort: (id: string, another: boolean) =>
      file.change(({ proxies }) => {
        const proxy = proxies.find((each) => each.id === id)
        if (!proxy) throw new Error('прокси удалён')
        if (proxy.localPort && !another) return proxy.localPort
        proxy.localPort = anyLocalPort(proxies.map(({ localPort }) => localPort))
        return proxy.localPort
      }),
  }
}
