import type { CommandHandlers } from '#bridge'
import { paneCommands } from './pane-commands.ts'
import { screenCommands } from './screen-commands.ts'
import { workspaceCommands } from './workspace-commands.ts'

/** What the main process can ask of the page, by command name. */
export const commands: CommandHandlers = { ...workspaceCommands, ...screenCommands, ...paneCommands }
