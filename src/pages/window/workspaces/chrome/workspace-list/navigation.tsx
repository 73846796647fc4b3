import { type DragEvent, useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Badge, tip } from '#pages/kit/ui'
import { countUnread, useCommunity } from '#pages/model/community'
import { mainCanvasSize, type Screen, useStore } from '#pages/model/workspaces'
import { hasCanvasPaneDrag, readCanvasPaneDrag } from '../../views/drag/payload.ts'
import { bringToCanvas } from '../../views/main-canvas/focus.ts'

interface Entry {
  screen: Screen
  name: string
  hint: string
  icon: IconName
  open: 'openDashboard' | 'openMainCanvas' | 'openLibrary' | 'openHosting' | 'openMessenger' | 'openGames'
}

const ENTRIES: readonly Entry[] = [
  {
    screen: 'dashboard',
    name: 'Дашборд',
    hint: 'Дашборд: все проекты и создание нового',
    icon: 'home',
    open: 'openDashboard',
  },
  {
    screen: 'canvas',
    name: 'Главный холст',
    hint: 'Сводный экран: терминалы со всех воркспейсов на одном холсте. Можно перетащить сюда терминал из воркспейса',
    icon: 'grid',
    open: 'openMainCanvas',
  },
  {
    screen: 'library',
    name: 'Библиотека',
    hint: 'Библиотека: готовые скиллы и MCP-серверы для агентов',
    icon: 'book',
    open: 'openLibrary',
  },
  {
    screen: 'hosting',
    name: 'Хостинг',
    hint: 'Хостинг: серверы и публикация проектов в интернет',
    icon: 'cloud',
    open: 'openHosting',
  },
  {
    screen: 'messenger',
    name: 'Чат',
    hint: 'Чат йелткодеров: общий, личные, группы и комнаты с общим холстом',
    icon: 'send',
    open: 'openMessenger',
  },
  {
    screen: 'games',
    name: 'Игры',
    hint: 'Игры: шахматы, шашки, дурак и другие — с ботом, своим ИИ или людьми',
    icon: 'trophy',
    open: 'openGames',
  },
]

const MAX_COUNT = 99

/** Takes panes that are dragged to the main canvas. */
function useCanvasDrop() {
  const [over, setOver] = useState(false)
  return {
    'data-drop': over || undefined,
    onDragOver(event: DragEvent) {
      if (!hasCanvasPaneDrag(event.dataTransfer)) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'copy'
      setOver(true)
    },
    onDragLeave: () => setOver(false),
    onDrop(event: DragEvent) {
      setOver(false)
      if (!hasCanvasPaneDrag(event.dataTransfer)) return
      event.preventDefault()
      bringToCanvas(readCanvasPaneDrag(event.dataTransfer))
      useStore.getState().openMainCanvas()
    },
  }
}

export function Navigation() {
  const screen = useStore((store) => store.screen)
  const onCanvas = useStore(mainCanvasSize)
  const unread = useCommunity(({ chats }) => countUnread(chats))
  const drop = useCanvasDrop()
  const counts: Partial<Record<Screen, number>> = { canvas: onCanvas, messenger: unread }

  return (
    <nav className="sidebar-nav" aria-label="Экраны">
      {ENTRIES.map((entry) => {
        const count = counts[entry.screen] ?? 0
        return (
          <button
            key={entry.screen}
            type="button"
            className="sidebar-entry"
            aria-current={screen === entry.screen ? 'page' : undefined}
            {...tip(entry.hint)}
            {...(entry.screen === 'canvas' ? drop : {})}
            onClick={() => useStore.getState()[entry.open]()}
          >
            <Icon name={entry.icon} />
            <span>{entry.name}</span>
            {count > 0 && <Badge>{count > MAX_COUNT ? `${MAX_COUNT}+` : count}</Badge>}
          </button>
        )
      })}
    </nav>
  )
}
