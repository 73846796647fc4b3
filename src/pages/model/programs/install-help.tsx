import { useEffect, useEffectEvent } from 'react'
import { create } from 'zustand'
import { Button, CopyButton, tellUser } from '#pages/kit/ui'
import { findPane } from '#pages/model/records'
import { followChange, useStore } from '#pages/model/workspaces'
import { messageOf, without } from '#shared/base'
import type { InstallStep } from '#shared/programs/engines'
import { useEnginesStore } from './store.ts'
import './install-help.css'

interface Install {
  paneId: string
  /** The terminal has taken the command. */
  begun: boolean
}

/** What runs in terminals to install something, each by its command. */
const useInstalls = create<Readonly<Record<string, Install>>>()(() => ({}))

/** Empty when the terminal waits for a command, undefined when that can't be told. */
const programIn = (paneId: string) => yelto.ptyProgram(paneId).catch(() => undefined)

/** Runs the line in a terminal of its own, where the user sees how it goes and can answer. */
export async function installInTerminal(workspaceId: string, command: string): Promise<void> {
  const { workspaces, addPane } = useStore.getState()
  const last = findPane(workspaces, useInstalls.getState()[command]?.paneId ?? '')
  // After a failure the next try goes on in the same terminal.
  const isFree = last?.workspace.id === workspaceId && (await programIn(last.pane.id)) === ''
  const paneId = isFree ? last.pane.id : addPane(workspaceId, 'shell', 'grid', undefined, 'Установка')
  followChange(workspaceId)
  if (!paneId) return
  useInstalls.setState({ [command]: { paneId, begun: false } })
  // A shell may ask something first, such as whether to update its own programs. What goes wrong later shows in the terminal.
  const given = await yelto
    .paneSubmit(paneId, command, true)
    .catch((error) => ({ ok: false as const, reason: messageOf(error) }))
  if (given.ok) return useInstalls.setState({ [command]: { paneId, begun: true } })
  useInstalls.setState((installs) => without(installs, command), true)
  if (findPane(useStore.getState().workspaces, paneId)) {
    void tellUser(`Команда установки не введена: ${given.reason}. Введите её в терминал сами:\n\n${command}`)
  }
}

/** How often a terminal is asked whether it has finished. */
const LOOK_MS = 2000

/**
 * Whether the user has begun to install it, and its terminal is still open. `onEnd` hears that what ran there has ended,
 * well or not.
 */
export function useInstalling(command: string | undefined, onEnd: (paneId: string) => void): boolean {
  const { paneId, begun = false } = useInstalls((installs) => (command ? installs[command] : undefined)) ?? {}
  const isOpen = useStore(({ workspaces }) => paneId !== undefined && findPane(workspaces, paneId) !== undefined)
  const ended = useEffectEvent(onEnd)
  useEffect(() => {
    if (!isOpen || !paneId) return
    // What fails at once has ended before the first look.
    let runs = begun
    const timer = setInterval(async () => {
      const program = await programIn(paneId)
      // A look that began before the end may have passed by the new program.
      if (program === undefined || (runs && !program && useEnginesStore.getState().loading)) return
      if (runs && !program) ended(paneId)
      runs = program !== ''
    }, LOOK_MS)
    return () => clearInterval(timer)
  }, [isOpen, paneId, begun])
  return isOpen
}

interface Props extends InstallStep {
  /** Installs it at once, where there is a place for that. */
  onInstall?(command: string): void
}

/** How to get a missing program, or what it needs before. */
export const InstallHelp = ({ command, site, first, onInstall }: Props) => (
  <div className="install-help">
    {first && <span>Сначала нужен {first}:</span>}
    {command && (
      <span className="install-help-line">
        <code>{command}</code>
        <CopyButton compact text={command} />
      </span>
    )}
    {command && onInstall && (
      <Button kind="primary" onClick={() => onInstall(command)}>
        Установить{first && ` ${first}`}
      </Button>
    )}
    {!command && site && (
      <span className="install-help-line">
        <Button kind="link" onClick={() => void yelto.openExternal(site)}>
          {site}
        </Button>
        <CopyButton compact text={site} />
      </span>
    )}
  </div>
)
