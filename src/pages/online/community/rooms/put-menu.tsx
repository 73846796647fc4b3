import { ListEmpty, ListItem, ListPopover, ListRest } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import type { Pane } from '#shared/window/state'
import { agentLabel } from '../conversation/cards.tsx'

const MOST_PANES = 30

interface Props {
  at: Element
  onPut(pane: Pane): void
  onClose(): void
}

export function PutMenu({ at, onPut, onClose }: Props) {
  const workspaces = useStore((store) => store.workspaces)
  const panes = workspaces.flatMap(({ emoji, name, panes }) =>
    panes.map((pane) => ({ pane, place: `${emoji || '📁'} ${name}` })),
  )
  return (
    <ListPopover at={at} align="end" onClose={onClose} label="Выложить панель" className="talk-menu">
      <p className="ui-hint">
        На холст уходит карточка: название, агент и статус. Экран — только если вы сами включите показ.
      </p>
      {panes.length === 0 && <ListEmpty>Откройте воркспейс с панелями</ListEmpty>}
      {panes.slice(0, MOST_PANES).map(({ pane, place }) => (
        <ListItem
          key={pane.id}
          label={`${place} · ${pane.title || agentLabel(pane.agent) || pane.agent}`}
          onClick={() => onPut(pane)}
        />
      ))}
      <ListRest count={panes.length - MOST_PANES} />
    </ListPopover>
  )
}
