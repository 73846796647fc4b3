import {
  activeProfileId,
  cleanupInstanceJson,
  configuration,
  type LoopbackCall,
  type LoopbackService,
  startLoopbackService,
  writeInstanceJson,
} from '#main/base/platform'
import { type Clock, systemClock } from '#main/base/timing'
import { agentRoutes } from './agent-routes.ts'
import { browserRoute } from './browser-routes.ts'
import { paneRoutes } from './pane-routes.ts'
import { parallelRoute, serviceRoutes } from './service-routes.ts'
import { type Answer, type Call, type ControlDeps, fault, type Route } from './types.ts'

const CONTROL_FILE = 'control.json'
const DEFAULT_PORT = 51789
const MAX_BODY_BYTES = 1_000_000

const ROUTES: Readonly<Record<string, Route>> = { ...serviceRoutes, ...paneRoutes, ...agentRoutes }
/** Whole families of POST paths. */
const FAMILIES: readonly [prefix: string, route: Route][] = [
  ['/parallel/', parallelRoute],
  ['/browser/', browserRoute],
]

/** The way into the application for everything outside its windows: hook scripts, tools and agents in panes. */
export class ControlService {
  private service?: LoopbackService

  constructor(private readonly clock: Clock = systemClock) {}

  /** Resolves once programs can find the service. */
  async startControlServer(deps: ControlDeps): Promise<void> {
    this.service = await startLoopbackService({
      port: deps.settings.current().controlPort || DEFAULT_PORT,
      maxBodyBytes: MAX_BODY_BYTES,
      answer: (request) => this.route(deps, request),
    })
    writeInstanceJson(CONTROL_FILE, {
      port: this.service.port,
      token: this.service.token,
      profile: activeProfileId(),
      version: configuration.version,
      startedAt: this.clock.now(),
    })
  }

  /** 0 before the start. */
  controlBoundPort(): number {
    return this.service?.port ?? 0
  }

  cleanupControlFile(): void {
    cleanupInstanceJson(CONTROL_FILE)
  }

  stop(): void {
    this.service?.stop()
  }

  private async route(
    deps: ControlDeps,
    { method, path, query, body, header, callerWaits }: LoopbackCall,
  ): Promise<Answer> {
    const call: Call = {
      deps,
      agents: deps.subAgents,
      clock: this.clock,
      path,
      query,
      body,
      callerPane: header('x-yelto-pane'),
      callerWorkspace: header('x-yelto-workspace'),
      callerWaits,
    }
    const family = method === 'POST' && FAMILIES.find(([prefix]) => path.startsWith(prefix))
    if (family) return family[1](call)
    const name = `${method} ${path}`
    return Object.hasOwn(ROUTES, name) ? ROUTES[name]!(call) : fault(404, `не найдено: ${name}`)
  }
}
