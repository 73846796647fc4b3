import { create } from 'zustand'
import { Button, CopyButton } from '#pages/kit/ui'
import { findPane } from '#pages/model/records'
import { followChange, useStore } from '#pages/model/workspaces'
import type { InstallStep } from '#shared/programs/engines'
import './install-help.css'

/** The terminals in which commands install something, each by its command. */
const useInstalls = create<Readonly<Record<string, string>>>()(() => ({}))

/** Runs the line in a terminal of its own, where the user sees how it goes and can answer. */
export function installInTerminal(workspaceId: string, command: string): void {
  const paneId = useStore.getState().addPane(workspaceId, 'shell', 'grid', undefined, 'Установка')
  followChange(workspaceId)
  if (!paneId) return
  useInstalls.setState({ [command]: paneId })
  // What goes wrong shows in the terminal.
  void yelto.paneSubmit(paneId, command).catch(() => {})
}

/** The user has begun to install it, and its terminal is still open. */
export function useInstalling(command: string | undefined): boolean {
  const paneId = useInstalls((installs) => (command ? installs[command] : undefined))
  return useStore(({ workspaces }) => paneId !== undefined && findPane(workspaces, paneId) !== undefined)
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
