import { cleanupInstanceJson, configuration, writeInstanceJson } from '#main/base/platform'
import { startMcpServer, ToolError, type ToolFamily } from '#main/base/rpc'
import { paneId as asPaneId } from '#shared/base'
import { SERVER_NAME } from './access/programs.ts'
import { PaneTokens } from './access/tokens.ts'
import { failureText } from './tools/failure.ts'

/** The port stays the same at every start, so that programs which outlive the application find the server again. */
const PORT = 51791
/** Where this profile's server listens. */
const COORDINATES = 'mcp-browser.json'

/** The tool server of the agent panes. `families` in the order in which their tools are listed. */
export async function startBrowserMcpServer(families: readonly ToolFamily[]) {
  const on = () => families.filter(({ enabled }) => enabled())
  /** By what ends it: the family of each call under way. */
  const underWay = new Map<AbortController, ToolFamily>()

  async function run(family: ToolFamily, ...[name, args, caller, signal]: Parameters<ToolFamily['call']>) {
    const stop = new AbortController()
    signal.addEventListener('abort', () => stop.abort(), { once: true })
    if (signal.aborted) stop.abort()
    underWay.set(stop, family)
    try {
      return await family.call(name, args, caller, stop.signal)
    } catch (error) {
      throw family.enabled() ? error : new ToolError('disabled', family.whenOff)
    } finally {
      underWay.delete(stop)
    }
  }

  const server = await startMcpServer({
    name: SERVER_NAME,
    version: configuration.version,
    port: PORT,
    callerOf: (token) => tokens.holderOf(token),
    instructions: () =>
      on()
        .flatMap(({ instructions }) => instructions || [])
        .join(' '),
    tools: () => on().flatMap(({ tools }) => tools),
    async call({ name, args, caller, signal }) {
      try {
        const family = families.find(({ tools }) => tools.some((tool) => tool.name === name))
        if (!family) throw new ToolError('bad_request', `неизвестный инструмент: ${name}`)
        if (!family.enabled()) throw new ToolError('disabled', family.whenOff)
        return await run(family, name, args, caller, signal)
      } catch (error) {
        throw new Error(failureText(error))
      }
    },
  })
  const tokens: PaneTokens = new PaneTokens(server.urlFor)

  if (server.port !== PORT) console.log('[mcp-browser] слушаю нестандартный порт', server.port)
  const moved = await tokens.restore()
  if (moved > 0) console.warn('[mcp-browser] адрес сменился: панелям с агентами нужен перезапуск, их', moved)
  writeInstanceJson(COORDINATES, {
    port: server.port,
    url: `http://127.0.0.1:${server.port}/mcp/`,
    startedAt: Date.now(),
  })

  return {
    tokens,
    urlFor: server.urlFor,
    /** The user has taken tools away from the agents: what they are doing with them ends too. */
    endForbidden() {
      for (const [stop, { enabled }] of underWay) if (!enabled()) stop.abort()
    },
    /** The pane's program has ended. */
    forget(paneId: string) {
      if (!asPaneId(paneId)) return
      for (const family of families) family.forget?.(paneId)
      const access = tokens.forget(paneId)
      if (access) server.cancelCalls(access.token)
    },
    /** The panes keep their access: programs that go on find the next server by it. */
    stop() {
      cleanupInstanceJson(COORDINATES)
      server.stop()
    },
  }
}

export type BrowserMcpServer = Awaited<ReturnType<typeof startBrowserMcpServer>>
