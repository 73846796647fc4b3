import { readFileSync } from 'node:fs'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { afterEach } from 'vitest'
import type { createAgentUser } from './agents.ts'
import { until } from './application.ts'

/** Starts agents, and speaks in their place to the tool server that their command lines name. */
export function createToolAgents(user: ReturnType<typeof createAgentUser>) {
  const clients: Client[] = []
  afterEach(async () => {
    await Promise.all(clients.splice(0).map((client) => client.close()))
  })

  return async function startAgent() {
    const known = user.sessions('claude').length
    await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })
    const { args } = await until('the agent', () => user.sessions('claude')[known])
    const config = JSON.parse(readFileSync(args[args.indexOf('--mcp-config') + 1]!, 'utf8'))
    const client = new Client({ name: 'agent', version: '1' })
    clients.push(client)
    await client.connect(new StdioClientTransport(config.mcpServers['yelto-browser']))
    return async (name: string, input: object = {}) => {
      const { content } = await client.callTool({ name, arguments: { ...input } })
      return content as { type: string; text: string; data: string }[]
    }
  }
}
