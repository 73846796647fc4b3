import { setTimeout as pause } from 'node:timers/promises'
import type { CommandPayload } from '#bridge'
import type { Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'

const POLL_MS = 100
/** Agent programs take some seconds to end. */
const EXIT_POLLS = 80

export interface ChangeDeps {
  shell: Pick<Shell, 'inPage'>
  terminals: Pick<Terminals, 'has' | 'isLaunching' | 'stop' | 'notePane'> & {
    watchers: Pick<Terminals['watchers'], 'isWatched' | 'send'>
  }
  /** What the user has written to the pane's program and it has not taken up. */
  leftText(paneId: string): Promise<string>
  /**
   * The name of what would end with the pane's program, such as a site that its agent has left running; '' when nothing would,
   * undefined when that can't be told.
   */
  runsIn(paneId: string): Promise<string | undefined>
  /** Starts the pane's program when it has none. `draft`: what it gets of the one before. */
  ensure(paneId: string, options: { draft(): string }): Promise<{ ok: boolean }>
}

/** Changes panes in the main window and has them start anew, also those that no window shows. */
export function createChange({ shell, terminals, leftText, runsIn, ensure }: ChangeDeps) {
  const { has, isLaunching, stop, watchers } = terminals

  /** In the window that shows the pane, or where none does. False when the program does not end, or none starts. */
  async function relaunch(paneId: string): Promise<boolean> {
    // What was typed for a program that is still to come waits for the next one too.
    const draft = isLaunching(paneId) ? '' : await leftText(paneId)
    // A launch that is still being prepared has the options of before.
    if (has(paneId) || isLaunching(paneId)) {
      if (watchers.isWatched(paneId)) return watchers.send(paneId, 'pane:restart', paneId)
      stop(paneId)
      for (let poll = 0; poll < EXIT_POLLS && has(paneId); poll++) await pause(POLL_MS)
      if (has(paneId)) return false
    }
    const { ok } = await ensure(paneId, { draft: () => draft })
    // The new start may wait until the user has answered whether he trusts the folder.
    return ok || isLaunching(paneId)
  }

  /**
   * To be asked before the pane's program is replaced. Answers what then tells the user, who may be away, what has ended
   * with it.
   */
  async function ending(paneId: string): Promise<() => void> {
    const ended = has(paneId) && (await runsIn(paneId))
    return () => {
      if (ended) terminals.notePane(paneId, `С прежней программой завершилось и то, что здесь шло: ${ended}.`)
    }
  }

  /** Answers whether the pane's program was started anew. */
  async function change<Name extends 'setPaneOpts' | 'switchPaneAgent' | 'respawnPane'>(
    command: Name,
    options: CommandPayload<Name>,
  ): Promise<boolean> {
    const { paneId } = options
    const tellEnded = await ending(paneId)
    const answer: { restarted?: boolean; respawned?: boolean } = await shell.inPage(command, options)
    const restarted = answer.restarted || answer.respawned || (await relaunch(paneId))
    if (restarted) tellEnded()
    return restarted
  }

  return { change, ending, relaunch }
}
