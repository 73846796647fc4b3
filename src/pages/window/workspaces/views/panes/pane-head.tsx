import { type ComponentProps, type ReactNode, useRef } from 'react'
import { relativeFolder } from '#pages/kit/format'
import { EditableLabel, IconButton, MenuButton, type MenuEntry, tip } from '#pages/kit/ui'
import type { Side } from '#pages/model/layout'
import { usePaneRuntime } from '#pages/model/pane-runtime'
import { useStore } from '#pages/model/workspaces'
import { accountsFor, defaultAccountId, useNetSnapshot } from '#pages/programs/network'
import { PaneCopyBadge } from '#pages/project/git'
import { type AgentStatus, harnessOf } from '#shared/programs/harness'
import { builtinAccountId } from '#shared/programs/network'
import type { Pane } from '#shared/window/state'
import { PaneGrip } from './pane-grip.tsx'

interface PaneHeadProps extends Omit<ComponentProps<'header'>, 'title'> {
  workspaceId: string
  pane: Pane
  status: AgentStatus | undefined
  /** Between the title and the tools: where the pane works or comes from. */
  note?: ReactNode
  menu(): readonly MenuEntry[]
  onGripPress?(): void
  onArrow?(side: Side, resize: boolean): void
  /** The buttons after the menu. */
  children: ReactNode
}

/** What every pane has at its top, in a split, on a canvas and on the main canvas. */
export function PaneHead({
  workspaceId,
  pane,
  status,
  note,
  menu,
  onGripPress,
  onArrow,
  children,
  ...rest
}: PaneHeadProps) {
  const head = useRef<HTMLElement>(null)
  const rename = (): void => {
    // The label opens its field by itself; the menu is the keyboard's way to it.
    head.current?.querySelector('.pane-title')?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  }
  return (
    <header ref={head} className="pane-head" {...rest}>
      <PaneGrip workspaceId={workspaceId} pane={pane} status={status} onPress={onGripPress} onArrow={onArrow} />
      <EditableLabel
        className="pane-title"
        value={pane.title}
        title={`${pane.title}\nДвойной клик — переименовать`}
        stopPropagation
        onSubmit={(title) => useStore.getState().renamePane(workspaceId, pane.id, title)}
      />
      <PaneCopyBadge pane={pane} />
      {pane.accountId && <PaneAccount pane={pane} />}
      {note}
      <div className="pane-tools">
        <MenuButton
          icon="more"
          label="Действия панели"
          align="end"
          className="pane-more"
          entries={() => [...menu(), { label: 'Переименовать', icon: 'edit', run: rename }]}
        />
        {children}
      </div>
    </header>
  )
}

/** Names the account that pays for the pane's agent, unless that is the usual one. */
function PaneAccount({ pane }: { pane: Pane }) {
  const snapshot = useNetSnapshot()
  const running = usePaneRuntime(pane.id)
  const provider = harnessOf(pane) ?? ''
  const account = accountsFor(snapshot, provider).find(({ id }) => id === pane.accountId)
  if (!account || account.id === defaultAccountId(snapshot, provider)) return null
  const name = account.id === builtinAccountId(provider) ? 'основной' : account.name
  const isToCome = running !== undefined && running.accountId !== pane.accountId
  const works = isToCome ? 'После перезапуска будет работать' : 'Работает'
  return (
    <span className="pane-note" {...tip(`${works} в аккаунте «${name}».\nСменить: меню панели → «Модель и усилия»`)}>
      {name}
    </span>
  )
}

export const PaneFolder = ({ pane, root }: { pane: Pane; root: string }) => (
  <span className="pane-note" {...tip(pane.cwd ?? root)}>
    {relativeFolder(pane.cwd, root)}
  </span>
)

interface CloseButtonProps {
  label: string
  hint?: string
  onClick(): void
}

export const CloseButton = ({ label, hint = label, onClick }: CloseButtonProps) => (
  <IconButton className="pane-close" icon="close" label={hint} aria-label={label} onClick={onClick} />
)
