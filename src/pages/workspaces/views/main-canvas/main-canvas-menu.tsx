import { useState } from 'react'
import { Button, IconButton, Popover, tip } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import { type AgentKind, AUTO_COUNTS, type LayoutMode } from '#shared/state'
import { offeredKinds, PANE_KINDS } from '../pane-kinds.ts'
import { availableWorkspaces } from './items.ts'

const FORMS: [LayoutMode, string][] = [
  ['split', 'Сплиты'],
  ['canvas', 'Холст'],
]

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
  const activeId = useStore((state) => state.activeWorkspaceId)
  const store = useStore.getState()

  const [chosen, setChosen] = useState<string>()
  const available = availableWorkspaces({ workspaces, poppedOut })
  const target = [chosen, activeId].find((id) => available.some((one) => one.id === id)) ?? available[0]?.id

  function add(kind: AgentKind) {
    if (!target) return
    const paneId = store.addPane(target, kind)
    // In auto mode a new pane counts as just used, which brings it here.
    if (paneId && !auto) store.addToMainCanvas(target, paneId)
    store.openMainCanvas()
    onClose()
  }

  return (
    <>
      <label
        className="main-menu-auto"
        {...tip(
          'Холст сам показывает панели, которыми вы пользовались последними, из всех воркспейсов. Свой набор окон вернётся, когда выключите',
        )}
      >
        <input type="checkbox" checked={auto} onChange={() => store.setMainCanvasAuto(!auto)} />
        <span>
          Авто: последние панели
          <small>холст сам собирает их из всех воркспейсов</small>
        </span>
      </label>
      <h3>{auto ? 'Сколько окон' : 'Раскладка'}</h3>
      <div className="main-menu-row">
        {auto
          ? AUTO_COUNTS.map((number) => (
              <Button
                key={number}
                kind="quiet"
                aria-pressed={number === count}
                aria-label={`Держать ${number} последних панелей`}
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
      <h3>Добавить окно в проект</h3>
      <select
        aria-label="Проект для нового окна"
        value={target ?? ''}
        disabled={!target}
        onChange={(event) => setChosen(event.target.value)}
      >
        {available.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
        {!target && <option value="">Сначала создайте воркспейс</option>}
      </select>
      <div className="main-menu-kinds">
        {offeredKinds().map((kind) => (
          <Button key={kind} kind="quiet" icon={PANE_KINDS[kind].icon} disabled={!target} onClick={() => add(kind)}>
            {PANE_KINDS[kind].label}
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
