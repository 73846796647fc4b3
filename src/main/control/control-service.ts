import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type Clock, systemClock } from '#main/harness'
import { activeProfileId, cleanupInstanceJson, writeInstanceJson } from '#main/platform'
import { messageOf } from '#shared/unknown'
import { type AgentPane, AgentRegistry } from './agent-registry.ts'
import { agentRoutes } from './agent-routes.ts'
import { readBody } from './body.ts'
import { browserRoute } from './browser-routes.ts'
import { paneRoutes } from './pane-routes.ts'
import { parallelRoute, serviceRoutes } from './service-routes.ts'
import { type Answer, type Call, type ControlDeps, fault, type Route } from './types.ts'

const CONTROL_FILE = 'control.json'
const DEFAULT_PORT = 51789
const LOOPBACK = '127.0.0.1'
const OWN_NAMES = [LOOPBACK, 'localhost']

const ROUTES: Readonly<Record<string, Route>> = { ...serviceRoutes, ...paneRoutes, ...agentRoutes }
/** Whole families of POST paths. */
const FAMILIES: readonly [prefix: string, route: Route][] = [
  ['/parallel/', parallelRoute],
  ['/browser/', browserRoute],
]

const header = (request: IncomingMessage, name: string): string => {
  const value = request.headers[name]
  return typeof value === 'string' ? value : ''
}

function sendJson(response: ServerResponse, { status, value }: Answer): void {
  response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8' }).end(JSON.stringify(value))
}

/**
 * The way into the application for everything outside its windows: hook scripts, tools and agents in panes. It also
 * keeps the registry of sub-agents.
 */
export class ControlService {
  private readonly agents: AgentRegistry
  private server?: Server
  private token = ''
  private port = 0

  constructor(private readonly clock: Clock = systemClock) {
    this.agents = new AgentRegistry(clock)
  }

  /** Resolves once programs can find the service. */
  async startControlServer(deps: ControlDeps): Promise<void> {
    const server = createServer((request, response) => void this.answer(deps, request, response))
    this.server = server
    await listen(server, deps.controlPort || DEFAULT_PORT).catch(() => listen(server, 0))
    this.token = randomBytes(24).toString('hex')
    this.port = (server.address() as AddressInfo).port
    writeInstanceJson(CONTROL_FILE, {
      port: this.port,
      token: this.token,
      profile: activeProfileId(),
      version: deps.version,
      startedAt: this.clock.now(),
    })
  }

  /** 0 before the start. */
  controlBoundPort(): number {
    return this.port
  }

  cleanupControlFile(): void {
    cleanupInstanceJson(CONTROL_FILE)
  }

  stop(): void {
    this.server?.close()
    this.server?.closeAllConnections()
  }

  /** A pane that the application's own agent started; answers its agent id. */
  registerAgentPane(pane: AgentPane): string {
    return this.agents.register({ ...pane, origin: 'yelt' }).agentId
  }

  describeAgents(): string {
    return this.agents.describeAgents()
  }

  unregisterPane(paneId: string): void {
    this.agents.unregisterPane(paneId)
  }

  private async answer(deps: ControlDeps, request: IncomingMessage, response: ServerResponse) {
    const answer = await this.route(deps, request).catch((error) => fault(500, messageOf(error)))
    if (!response.destroyed) sendJson(response, answer)
  }

  private async route(deps: ControlDeps, request: IncomingMessage): Promise<Answer> {
    const { pathname: path, searchParams: query } = new URL(request.url ?? '/', `http://${LOOPBACK}`)
    const method = request.method ?? 'GET'
    const host = header(request, 'host').split(':')[0]
    // Against DNS rebinding: a web page whose name resolves to this machine still sends that name as Host.
    if (host && !OWN_NAMES.includes(host)) return fault(403, 'недопустимый Host')
    if (!this.knowsToken(header(request, 'x-yelto-token'))) return fault(401, 'неверный токен')

    const call: Call = {
      deps,
      agents: this.agents,
      clock: this.clock,
      page: (cmd, payload) => deps.inPage(cmd, payload) as Promise<Record<string, unknown>>,
      path,
      query,
      body: method === 'POST' ? await readBody(request) : {},
      callerPane: header(request, 'x-yelto-pane'),
      callerWorkspace: header(request, 'x-yelto-workspace'),
    }
    const family = method === 'POST' && FAMILIES.find(([prefix]) => path.startsWith(prefix))
    if (family) return family[1](call)
    const name = `${method} ${path}`
    return Object.hasOwn(ROUTES, name) ? ROUTES[name]!(call) : fault(404, `не найдено: ${name}`)
  }

  private knowsToken(given: string): boolean {
    const [own, theirs] = [Buffer.from(this.token), Buffer.from(given)]
    return own.length > 0 && own.length === theirs.length && timingSafeEqual(own, theirs)
  }
}

function listen(server: Server, port: number): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, LOOPBACK, () => {
      server.off('error', reject)
      resolve()
    })
  })
}
