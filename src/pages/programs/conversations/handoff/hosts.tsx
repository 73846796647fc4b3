import { useState } from 'react'
import { focusActivePane } from '#pages/kit/keyboard'
import { record } from '#pages/kit/system'
import { Button, Dialog } from '#pages/kit/ui'
import { kindOf } from '#pages/model/panes'
import { findPane } from '#pages/model/records'
import { usePaneStatus } from '#pages/model/statuses'
import { followChange, useStore } from '#pages/model/workspaces'
import { restartPane } from '#pages/programs/terminal'
import type { HandoffPlan, HandoffResult } from '#shared/programs/conversations'
import { harnessOf } from '#shared/programs/harness'
import { providerOfPane } from '#shared/programs/sessions'
import type { Pane } from '#shared/window/state'
import { providerLabel } from '../programs.ts'
import { type PaneHandoffRequest, type PaneTransferRequest, useSessionStore } from '../store/store.ts'
import { HandoffDialog } from './handoff-dialog.tsx'
import { outcomeNote } from './plan-texts.ts'
import { type HandoffTarget, switchPane, targetFor } from './switch-pane.ts'
import { tellOutcome } from './tell-outcome.ts'

export const requestHandoff = (requested: PaneHandoffRequest): void => useSessionStore.setState({ requested })

export function requestTransfer(transfer: PaneTransferRequest): void {
  // The drag has left the keyboard nowhere, and a dialog gives it back to where it found it.
  focusActivePane()
  useSessionStore.setState({ transfer })
}

/** A run may end after its dialog was closed, when the store holds another request. */
const isShown = (field: 'requested' | 'transfer', request: object): boolean =>
  useSessionStore.getState()[field] === request

function withdraw(field: 'requested' | 'transfer', request: object): void {
  if (isShown(field, request)) useSessionStore.setState({ [field]: undefined })
}

export function HandoffHost() {
  const request = useSessionStore((store) => store.requested)
  return request && <HandoffModal key={request.paneId + request.provider} request={request} />
}

export function TransferHost() {
  const request = useSessionStore((store) => store.transfer)
  return request && <TransferDialog key={request.from.paneId + request.to.paneId} request={request} />
}

function Outcome({ title, note, onClose }: { title: string; note: string; onClose(): void }) {
  const button = (
    <Button kind="primary" autoFocus onClick={onClose}>
      Понятно
    </Button>
  )
  return (
    <Dialog title={title} label="Итог переноса беседы" footer={button} onClose={onClose}>
      <p role="alert">{note}</p>
    </Dialog>
  )
}

/** Says what a run has come to where the user is: in its dialog, unless he has closed that. */
function conclude(
  field: 'requested' | 'transfer',
  request: object,
  { workspaceId, paneId, note, show }: { workspaceId: string; paneId: string; note: string; show(note: string): void },
): void {
  const isOpen = isShown(field, request)
  if (note) {
    if (isOpen) show(note)
    else tellOutcome(paneId, 'выполнен', note)
  } else if (isOpen) {
    followChange(workspaceId)
    withdraw(field, request)
  }
}

/** Restarts the pane. Answers what the user must know after that; nothing when all is as the plan has said. */
async function restarted(paneId: string, name: string, result?: HandoffResult, plan?: HandoffPlan): Promise<string> {
  const note = outcomeNote(result, plan)
  if (await restartPane(paneId)) return note
  return `Беседа перенесена, но ${name} открыт в другом окне — перезапустите его там. ${note}`.trim()
}

function HandoffModal({ request }: { request: PaneHandoffRequest }) {
  const { workspaceId, paneId, provider } = request
  // A refused hand-off may have taken the pane into a branch.
  const conversationId = useStore((store) => findPane(store.workspaces, paneId)?.pane.conversationId)
  const [told, setTold] = useState('')
  const close = () => withdraw('requested', request)
  const target = targetFor(provider)

  async function finish(result?: HandoffResult, plan?: HandoffPlan) {
    switchPane(workspaceId, paneId, target, result)
    const note = await restarted(paneId, 'этот терминал', result, plan)
    conclude('requested', request, { workspaceId, paneId, note, show: setTold })
  }

  if (told) return <Outcome title="Перенос выполнен" note={told} onClose={close} />
  return (
    <HandoffDialog
      paneId={paneId}
      target={target}
      conversationId={conversationId ?? request.conversationId}
      onCancel={close}
      onDone={finish}
    />
  )
}

/** A shell takes over the program of the source; any other pane keeps its own. */
function transferTarget(source: Pane, pane: Pane): HandoffTarget {
  const model = pane.agent === 'shell' ? source : pane
  const command = model.agent === 'custom' && { customCommand: model.customCommand ?? source.customCommand }
  return { provider: providerOfPane({ ...model, ...command }), agent: model.agent, ...command }
}

function transferIntro(source: Pane, pane: Pane, { provider }: HandoffTarget): string {
  const start = `«${source.title}» продолжит работать со своей беседой, а в «${pane.title}» откроется её копия`
  const label = provider ? providerLabel(provider) : kindOf(source).label
  if (pane.agent === 'shell') return `${start} — панель станет панелью ${label}.`
  return provider && provider !== providerOfPane(source) ? `${start} в ${label}.` : `${start}.`
}

function transferWarning(pane: Pane, working: boolean): string | undefined {
  const { agent, title, conversationId, agentSessionId } = pane
  // Of other programs we know no sessions.
  const isListed = providerOfPane(pane) !== 'generic'
  if (working) {
    const rest = isListed ? ', его беседа останется в списке сессий' : ''
    return `агент в «${title}» сейчас работает — незаконченный ответ прервётся${rest}`
  }
  if (agent === 'shell' || !(conversationId || agentSessionId)) return undefined
  return `текущая беседа «${title}» закроется${isListed ? ' — она останется в списке сессий' : ''}`
}

function TransferDialog({ request }: { request: PaneTransferRequest }) {
  const workspaces = useStore((store) => store.workspaces)
  const source = findPane(workspaces, request.from.paneId)?.pane
  const place = findPane(workspaces, request.to.paneId)
  const working = usePaneStatus(request.to.paneId) === 'working'
  const [told, setTold] = useState('')
  const close = () => withdraw('transfer', request)

  const refuse = (note: string) => <Outcome title="Перенос не выполнен" note={note} onClose={close} />
  if (!source || !place || kindOf(place.pane).fixed || source === place.pane) {
    return refuse('Одна из панелей уже закрыта или открыта в другом профиле.')
  }
  if (!harnessOf(source)) return refuse(`В «${source.title}» нет беседы, которую можно перенести.`)
  const { workspace, pane } = place
  if (told) return <Outcome title="Перенос выполнен" note={told} onClose={close} />

  const target = transferTarget(source, pane)
  const finish = async (result?: HandoffResult, plan?: HandoffPlan) => {
    switchPane(workspace.id, pane.id, target, result)
    useStore.getState().setActivePane(workspace.id, pane.id)
    record('session_transfer_drop', { from: source.agent, agent: target.agent, count: result?.messages ?? 0 })
    const note = await restarted(pane.id, `«${pane.title}»`, result, plan)
    conclude('transfer', request, { workspaceId: workspace.id, paneId: pane.id, note, show: setTold })
  }
  return (
    <HandoffDialog
      conversationId={source.conversationId}
      target={target}
      paneId={pane.id}
      fromPaneId={source.id}
      title={`Перенести беседу из «${source.title}» в «${pane.title}»?`}
      intro={transferIntro(source, pane, target)}
      warning={transferWarning(pane, working)}
      goLabel={`Перенести и перезапустить «${pane.title}»`}
      onCancel={close}
      onDone={finish}
    />
  )
}
