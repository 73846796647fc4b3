import { randomBytes } from 'node:crypto'
import { type McpServer, startMcpServer } from '#main/base/rpc'
import type { ExtensionManager } from '#main/library/extensions'
import type { Lease, Leases } from './leases.ts'

const INSTRUCTIONS = 'Каждый вызов разрешает пользователь, поэтому ответ может прийти не сразу.'

export interface ToolServerDeps {
  tools: ExtensionManager['tools']
  leases: Leases
}

/** The tools of extensions for agent programs. Each session sees those of its own folder. */
export class ExtensionToolServer {
  private starting: Promise<McpServer> | undefined

  constructor(private readonly deps: ToolServerDeps) {}

  newToken = (): string => randomBytes(32).toString('hex')

  start(): Promise<McpServer> {
    this.starting ??= this.listen()
    return this.starting
  }

  /** Calls that wait for the user count as refused. */
  async release({ token }: Lease): Promise<void> {
    if (token) (await this.starting)?.cancelCalls(token)
  }

  async stop(): Promise<void> {
    const server = await this.starting
    this.starting = undefined
    server?.stop()
  }

  private async listen(): Promise<McpServer> {
    const { tools, leases } = this.deps
    const server = await startMcpServer<Lease>({
      name: 'yelto-extensions',
      version: '1.0.0',
      port: leases.port,
      refusesNullOrigin: true,
      callerOf: (token) => leases.holderOf(token),
      giveBack: (token) => leases.forgetToken(token),
      instructions: () => INSTRUCTIONS,
      tools: ({ root }) =>
        tools.list(root).map(({ name, tool: { description, inputSchema } }) => ({ name, description, inputSchema })),
      async call({ name, args, caller, signal }) {
        const value = await tools.call({ root: caller.root, name, input: args, signal })
        return JSON.stringify(value ?? null)
      },
    })
    leases.port = server.port
    return server
  }
}
