import { record } from '#pages/kit/system'

type Take = (command: string) => void

let take: Take | undefined

/** The own agent takes the commands that are spoken in this window. */
export function hearCommands(taker: Take): () => void {
  take = taker
  return () => {
    if (take === taker) take = undefined
  }
}

export function takeCommand(command: string): undefined {
  take?.(command)
  record('voice_command_submitted', { len: command.length })
}
