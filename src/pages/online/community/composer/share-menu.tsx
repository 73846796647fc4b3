import { panesCounted } from '#pages/kit/format'
import { ListEmpty, ListItem, ListPopover, ListRest } from '#pages/kit/ui'
import { workCard } from '#pages/model/community'
import { useStore } from '#pages/model/workspaces'
import type { WorkCard } from '#shared/secrets'

const MOST_WORKSPACES = 12

interface Props {
  at: Element
  onShare(card: WorkCard): void
  onClose(): void
}

/** Offers the workspaces whose card the user can show to others. */
export function ShareMenu({ at, onShare, onClose }: Props) {
  const workspaces = useStore((store) => store.workspaces)
  const shareable = workspaces.filter(({ panes }) => panes.length > 0)
  const offered = shareable.slice(0, MOST_WORKSPACES)
  return (
    <ListPopover at={at} onClose={onClose} label="Поделиться работой" className="talk-menu">
      <p className="ui-hint">Карточка: название, агенты, статус и схема панелей. Кода, путей и вывода в ней нет.</p>
      {offered.length === 0 && <ListEmpty>Нет воркспейсов с панелями</ListEmpty>}
      {offered.map((workspace) => {
        const { id, emoji, name, panes } = workspace
        return (
          <ListItem
            key={id}
            label={`${emoji || '📁'} ${name} · ${panesCounted(panes.length)}`}
            onClick={() => {
              onClose()
              onShare(workCard(workspace))
            }}
          />
        )
      })}
      <ListRest count={shareable.length - offered.length} />
    </ListPopover>
  )
}
