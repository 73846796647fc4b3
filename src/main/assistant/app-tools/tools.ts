import type { Caller } from './caller.ts'
import type { Tool } from './tool.ts'
import { chatTools, messageTool } from './tools/chats.ts'
import { fileTools } from './tools/files.ts'
import { paneTools } from './tools/panes.ts'
import { taskTools } from './tools/tasks.ts'
import { workspaceTools } from './tools/workspaces.ts'

/** All tools of the application, in the order in which programs see them. */
export const APP_TOOLS: readonly Tool[] = [
  ...taskTools,
  messageTool,
  ...workspaceTools,
  ...paneTools,
  ...chatTools,
  ...fileTools,
]

const FOR_TEAMMATES = ['agent_list', 'agent_message']

export const toolsFor = ({ agentId }: Caller): readonly Tool[] =>
  APP_TOOLS.filter((tool) => (agentId ? FOR_TEAMMATES.includes(tool.name) : tool !== messageTool))

export function toolNamed(name: string, caller: Caller): Tool {
  const tool = toolsFor(caller).find((known) => known.name === name)
  if (tool) return tool
  if (caller.agentId) throw new Error('Инструмент недоступен этому агенту')
  throw new Error(name === messageTool.name ? 'Нужен токен агента-отправителя' : `неизвестный инструмент: ${name}`)
}
