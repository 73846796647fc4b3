import { useState } from 'react'
import { Button, IconButton, ListHeading, type Option, Picker, Popover, Toggle } from '#pages/kit/ui'
import { workspaceInUse } from '#pages/model/actions'
import { OFFERED_KINDS } from '#pages/model/panes'
import { useStore } from '#pages/model/workspaces'
import { AGENT_TITLES, AUTO_COUNTS, type LayoutMode, type PaneKind } from '#shared/window/state'
import { bringToCanvas } from './focus.ts'
import { availableWorkspaces } from './items.ts'

const FORMS: [LayoutMode, string][] = [
  ['split', 'Сплиты'],
  ['canvas', 'Холст'],
]

const NO_WORKSPACE: Option = { value: '', label: 'Сначала создайте воркспейс' }

/** How the main canvas arranges its windows, and new panes for it. */
export function MainCanvasMenu() {
  const [anchor, setAnchor] = useState<Element>()
  const close = (): void => setAnchor(undefined)
  const label = 'Раскладка и окна главного холста'
  return (
    <>
      <IconButton
        icon="layout"
        label={label}
        aria-haspopup="dialog"
        aria-expanded={anchor !== undefined}
        onClick={({ currentTarget }) => setAnchor(anchor ? undefined : currentTarget)}
      />
      {anchor && (
        <Popover at={anchor} align="end" label={label} className="main-menu" onClose={close}>
          <MenuContent onClose={close} />
        </Popover>
      )}
    </>
  )
}

function MenuContent({ onClose }: { onClose(): void }) {
  const auto = useStore((state) => state.mainCanvasAuto)
  const count = useStore((state) => state.mainCanvasAutoCount)
  const mode = useStore((state) => state.mainCanvasLayoutMode)
  const workspaces = useStore((state) => state.workspaces)
  const poppedOut = useStore((state) => state.poppedOut)
  const [activeId] = useState(() => workspaceInUse()?.id)
  const store = useStore.getState()

  const [chosen, setChosen] = useState<string>()
  const available = availableWorkspaces({ workspaces, poppedOut })
  const target = [chosen, activeId].find((id) => available.some((one) => one.id === id)) ?? available[0]?.id

  const hasFolder = available.some(({ id, root }) => id === target && root)
  const obstacle = !target ? 'Сначала создайте воркспейс' : !hasFolder && 'У воркспейса пока нет папки проекта'

  function add(kind: PaneKind) {
    if (!target) return
    const paneId = store.addPane(target, kind)
    if (paneId) bringToCanvas([{ workspaceId: target, paneId }])
    store.openMainCanvas()
    onClose()
  }

  return (
    <>
      <Toggle
        label="Авто: последние панели"
        hintText="холст сам собирает их из всех воркспейсов"
        tooltip="Холст сам показывает панели, которыми вы пользовались последними, из всех воркспейсов. Свой набор окон вернётся, когда выключите"
        checked={auto}
        onChange={store.setMainCanvasAuto}
      />
      <ListHeading>{auto ? 'Сколько окон' : 'Раскладка'}</ListHeading>
      <div className="main-menu-row">
        {auto
          ? AUTO_COUNTS.map((number) => (
              <Button
                key={number}
                kind="quiet"
                aria-pressed={number === count}
                aria-label={`Сколько последних панелей держать: ${number}`}
                onClick={() => store.setMainCanvasAutoCount(number)}
              >
                {number}
              </Button>
            ))
          : FORMS.map(([form, name]) => (
              <Button
                key={form}
                kind="quiet"
                icon={form === 'split' ? 'layout' : 'canvas'}
                aria-pressed={form === mode}
                onClick={() => {
                  store.setMainCanvasLayoutMode(form)
                  onClose()
                }}
              >
                {name}
              </Button>
            ))}
      </div>
      <hr />
      <ListHeading>Добавить окно в проект</ListHeading>
      <Picker
        label="Проект для нового окна"
        value={target ?? ''}
        options={target ? available.map(({ id, name }) => ({ value: id, label: name })) : [NO_WORKSPACE]}
        disabled={!target}
        onChange={setChosen}
      />
      <div className="main-menu-kinds">
        {OFFERED_KINDS.map(({ kind, icon }) => (
          <Button key={kind} kind="quiet" icon={icon} disabled={obstacle} onClick={() => add(kind)}>
            {AGENT_TITLES[kind]}
          </Button>
        ))}
      </div>
      {!target && (
        <Button
          onClick={() => {
            store.openNewWorkspace()
            onClose()
          }}
        >
          Создать воркспейс…
        </Button>
      )}
    </>
  )
}
