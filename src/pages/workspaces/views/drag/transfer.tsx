import { create } from 'zustand'
import { Button, Dialog } from '#pages/kit/ui'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { focusActiveTerminal } from '#pages/terminal'
import { type PaneTransfer, paneAcceptsDrop } from './payload.ts'
import './transfer.css'

const useTransfer = create<{ transfer: PaneTransfer | null }>()(() => ({ transfer: null }))

/** Null closes the dialog. */
export function requestTransfer(transfer: PaneTransfer | null): void {
  // The drag has left the keyboard nowhere, and a dialog gives it back to where it found it.
  if (transfer) focusActiveTerminal()
  useTransfer.setState({ transfer })
}

const close = (): void => requestTransfer(null)

/** Answers a pane that was dropped into another one, in an application that can't copy conversations. */
export function TransferHost() {
  const transfer = useTransfer((state) => state.transfer)
  return transfer && <TransferDialog {...transfer} />
}

function TransferDialog({ from, to }: PaneTransfer) {
  const source = useStore(({ workspaces }) => findPane(workspaces, from.paneId)?.pane)
  const target = useStore(({ workspaces }) => findPane(workspaces, to.paneId)?.pane)
  const [title, note] =
    source && target && paneAcceptsDrop(target, from)
      ? [
          `Перенести беседу из «${source.title}» в «${target.title}»?`,
          'Перенос перетаскиванием заработает после обновления приложения (нужна версия 0.8.8 или новее).',
        ]
      : ['Перенос не выполнен', 'Одна из панелей уже закрыта или открыта в другом профиле.']
  return (
    <Dialog
      title={title}
      className="transfer-dialog"
      onClose={close}
      footer={
        <Button kind="primary" autoFocus onClick={close}>
          Понятно
        </Button>
      }
    >
      <p>{note}</p>
    </Dialog>
  )
}
