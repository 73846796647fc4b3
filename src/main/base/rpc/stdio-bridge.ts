import { globalPath, installNodeScript, nodeCommand } from '#main/base/platform'
import { platform } from '#shared/platform'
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
  installNodeScript(path, bridgeScript)
  return path
}

/**
 * Either the server's address, or a JSON file that names it as `url` and may change while the program runs, or a variable in
 * the program's environment.
 */
export function stdioServerEntry(server: { url: string } | { file: string } | { variable: string }): StdioServerEntry {
  const script = ensureBridgeScript()
  // On Windows an upgrade leaves Node.js in its place, and `node` may be one that the agent's project names.
  const [command, ...args] = platform.isWindows ? [process.execPath, script] : nodeCommand(script)
  if ('url' in server) return { type: 'stdio', command, args, env: { YELTO_MCP_URL: server.url } }
  return { type: 'stdio', command, args: [...args, 'file' in server ? server.file : server.variable] }
}
