export { codexServer, codexServerWithToken } from './codex-server.ts'
export {
  type McpServer,
  type McpServerOptions,
  type McpTool,
  startMcpServer,
  type ToolAnswer,
  type ToolCall,
} from './mcp-server.ts'
export { hostAllowed } from './messages.ts'
export { stdioServerEntry } from './stdio-bridge.ts'
export { type ToolCaller, ToolError, type ToolFamily } from './tool-family.ts'
