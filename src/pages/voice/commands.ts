import { record } from '#pages/kit/system'

/** `workspaceId`: where it was spoken. By the time it is recognised, the user may look at another workspace. */
type Take = (command: string, workspaceId: string | undefined) => void

let take: Take | undefined

/** The own agent takes the commands that are spoken in this window. */
export function hearCommands(taker: Take): () => void {
  take = taker
  return () => {
    if (take === taker) take = undefined
  }
}

export function takeCommand(command: string, workspaceId: string | undefined): undefined {
  take?.(command, workspaceId)
  record('voice_command_submitted', { len: command.length })
}
