// The proxy that the user's system names for connections to other machines, as browsers read it.

import { execFile } from 'node:child_process'
import { BlockList, isIP, type Socket } from 'node:net'
import { domainToASCII } from 'node:url'
import { promisify } from 'node:util'
import { pickEnv } from '#shared/platform'
import { dial } from './dial.ts'
import { parseLink } from './links/link.ts'

const HTTP_PORT = 80
/** A VPN that was switched on counts soon, and a page with a hundred connections asks once. */
const FRESH_MS = 5000
const READ_MS = 2000

const familyOf = (address: string) => (isIP(address) === 6 ? 'ipv6' : 'ipv4')

function isInNet(host: string, net: string): boolean {
  const [address = '', bits] = net.split('/')
  if (!isIP(host) || !isIP(address)) return false
  // What is no net must not fail the connection.
  if (!(Number(bits) <= (isIP(address) === 6 ? 128 : 32))) return false
  const list = new BlockList()
  list.addSubnet(address, Number(bits), familyOf(address))
  return list.check(host, familyOf(host))
}

/** As browsers write it: they refuse a whole list in which one name is Russian. */
const inAscii = (name: string) => name.toLowerCase().replace(/[^:]*\P{ASCII}[^:]*/u, (host) => domainToASCII(host))

const entriesOf = (list: string) =>
  list
    .split(/[\s,]+/)
    .map(inAscii)
    .filter(Boolean)

/**
 * Whether the user's environment keeps this host from proxies. An entry there is a host with all below it, "host:port", a net such
 * as "10.0.0.0/8", or "*".
 */
export function goesRound(env: NodeJS.ProcessEnv, to: string, port: number): boolean {
  const host = inAscii(to)
  return entriesOf(pickEnv(env, 'NO_PROXY') ?? '').some((entry) => {
    const name = entry.replace(/^\*?\./, '').replace(`:${port}`, '')
    return entry === '*' || host === name || host.endsWith(`.${name}`) || isInNet(host, entry)
  })
}

/** The link of the system's proxy; nothing when the address is to be reached directly. */
export function systemProxyFor(host: string, port: number, env: NodeJS.ProcessEnv): string | undefined {
  const named = pickEnv(env, port === HTTP_PORT ? 'HTTP_PROXY' : 'HTTPS_PROXY') || pickEnv(env, 'ALL_PROXY')
  if (!named || goesRound(env, host, port)) return undefined
  return named.includes('://') ? named : `http://${named}`
}

/** GNOME's settings in the words of the environment. Desktop VPN programs set them too. */
export function fromGnome(listed: string): NodeJS.ProcessEnv {
  const settingOf = (key: string) =>
    listed
      .split(`org.gnome.system.proxy${key} `)[1]
      ?.split('\n')[0]
      ?.replace(/[[\]']/g, '')
  const serverOf = (kind: string, scheme: string) => {
    const [host, port] = [settingOf(`.${kind} host`), settingOf(`.${kind} port`)]
    return host && Number(port) ? `${scheme}://${host}:${port}` : undefined
  }
  if (settingOf(' mode') !== 'manual') return {}
  return {
    HTTP_PROXY: serverOf('http', 'http'),
    HTTPS_PROXY: serverOf('https', 'http'),
    ALL_PROXY: serverOf('socks', 'socks5'),
    NO_PROXY: settingOf(' ignore-hosts'),
  }
}

let gnome: { at: number; settings: Promise<NodeJS.ProcessEnv> } | undefined

function gnomeSettings(): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return Promise.resolve({})
  if (gnome && performance.now() - gnome.at < FRESH_MS) return gnome.settings
  const listed = promisify(execFile)('gsettings', ['list-recursively', 'org.gnome.system.proxy'], { timeout: READ_MS })
  const settings = listed.then(
    ({ stdout }) => fromGnome(stdout),
    () => ({}), // another desktop or system
  )
  gnome = { at: performance.now(), settings }
  return settings
}

export const namesProxy = (env: NodeJS.ProcessEnv): boolean =>
  ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'].some((name) => !!pickEnv(env, name))

const systemSettings = async () => (namesProxy(process.env) ? process.env : gnomeSettings())

/** The link of the proxy that stands between; nothing when the address is to be reached directly. */
export async function systemProxyTo(host: string, port: number): Promise<string | undefined> {
  return systemProxyFor(host, port, await systemSettings())
}

/**
 * What never goes through the proxy, as browsers write it: "*" for everything, "http://*" for a scheme, ".name" for all
 * below a name.
 */
export function exceptionsIn(env: NodeJS.ProcessEnv): string[] {
  if (!namesProxy(env)) return ['*']
  const hasProxy = (kind: string) => pickEnv(env, kind) || pickEnv(env, 'ALL_PROXY')
  const schemes = [
    // Browsers send sockets through the proxy for https; a development server's own would be lost there.
    ...(hasProxy('HTTP_PROXY') ? [] : ['http://*', 'ws://*']),
    ...(hasProxy('HTTPS_PROXY') ? [] : ['https://*', 'wss://*']),
  ]
  const hosts = entriesOf(pickEnv(env, 'NO_PROXY') ?? '').flatMap((entry) => {
    const name = entry.replace(/^\*?\.(?=.)/, '')
    return name === '*' || name.includes('/') || isIP(name) ? name : [name, `.${name}`]
  })
  return [...schemes, ...hosts]
}

/** Nothing when the address is to be reached directly. Rejects when the proxy does not open the connection. */
export async function connectBySystemProxy(host: string, port: number): Promise<Socket | undefined> {
  const link = await systemProxyTo(host, port)
  return link === undefined ? undefined : dial(parseLink(link), { host, port })
}

/** For web pages. */
export const systemWayOut = {
  connect: connectBySystemProxy,
  directHosts: async (): Promise<string[]> => exceptionsIn(await systemSettings()),
}
