import { globalPath, installScript } from '#main/base/platform'
import bridgeScript from './scripts/mcp-bridge.cjs?raw'

/** An MCP server that a program starts itself, as its configuration names it. */
interface StdioServerEntry {
  type: 'stdio'
  command: string
  args: string[]
  env?: Record<string, string>
}

/** The script that carries MCP messages between a program's pipes and one of our servers. */
function ensureBridgeScript(): string {
  const path = globalPath('yelto-mcp-bridge.cjs')
  installScript(path, bridgeScript)
  return path
}

/** Either the server's address, or a JSON file that names it as `url` and may change while the program runs. */
export function stdioServerEntry(server: { url: string } | { file: string }): StdioServerEntry {
  const entry = { type: 'stdio', command: process.execPath } as const
  const script = ensureBridgeScript()
  return 'file' in server
    ? { ...entry, args: [script, server.file] }
    : { ...entry, args: [script], env: { YELTO_MCP_URL: server.url } }
}
