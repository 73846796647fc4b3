import { useEffect, useMemo } from 'react'
import { panesCounted } from '#pages/kit/format'
import { record } from '#pages/kit/system'
import { AIMED_CLICKS_ONLY, Backdrop, Badge, IconButton, Overlay, tip, useClock, useOccluder } from '#pages/kit/ui'
import { useHotkey } from '#pages/model/actions'
import type { ReturnInfo } from '#pages/model/modes'
import { AgentStatusIcon, useActivityTexts, useAgentActivity } from '#pages/model/statuses'
import { gotoPane, useStore } from '#pages/model/workspaces'
import { PaneGlyph, WorkspaceDot } from '../marks.tsx'
import { buildReturnGroups, countReturn, type ReturnGroup, type ReturnItem } from './groups.ts'
import { fmtDur, statusPhrase, summaryLine } from './phrases.ts'
import './return-screen.css'

const TICK_MS = 15_000

interface GroupProps {
  group: ReturnGroup
  /** The last answers, by pane. */
  texts: Readonly<Record<string, string>>
  now: number
  onChoose(item: ReturnItem): void
}

function Group({ group: { workspace, items, silent }, texts, now, onChoose }: GroupProps) {
  const poppedOut = useStore((store) => store.poppedOut.includes(workspace.id))
  return (
    <section className="return-group">
      <header>
        <WorkspaceDot workspace={workspace} />
        <h3 className="ui-label">{workspace.name}</h3>
        {poppedOut && <Badge>в отдельном окне</Badge>}
        <small>{panesCounted(workspace.panes.length)}</small>
      </header>
      {items.map((item) => (
        <button
          key={item.pane.id}
          type="button"
          data-status={item.status}
          data-changed={item.changed || undefined}
          {...tip('Перейти к панели')}
          onClick={() => onChoose(item)}
        >
          <span className="return-row">
            <AgentStatusIcon status={item.status} size={11} />
            <PaneGlyph pane={item.pane} />
            <span className="ui-label">{item.pane.title}</span>
            {item.changed && <Badge tone="accent">без вас</Badge>}
            <small>{statusPhrase(item.status, item.since, now)}</small>
          </span>
          {texts[item.pane.id] && <small className="return-answer">{texts[item.pane.id]}</small>}
        </button>
      ))}
      {silent.length > 0 && (
        <small className="return-silent ui-label">
          {items.length > 0 && 'ещё: '}
          {[...new Set(silent.map(({ title }) => title))].join(', ')}
        </small>
      )}
    </section>
  )
}

function Hints({ canChoose }: { canChoose: boolean }) {
  const hotkey = useHotkey('return-screen')
  return (
    <footer className="return-foot">
      <span>
        <kbd>Esc</kbd> или любая клавиша — закрыть
      </span>
      {canChoose && <span>клик по строке — перейти к панели</span>}
      {hotkey && (
        <span>
          <kbd>{hotkey}</kbd> — открыть снова
        </span>
      )}
    </footer>
  )
}

/** Not modal: the keyboard stays where it was, so that the user can just go on typing. */
export function ReturnScreen({ info, onClose }: { info: ReturnInfo; onClose(): void }) {
  const workspaces = useStore((store) => store.workspaces)
  const activity = useAgentActivity()
  const texts = useActivityTexts(activity)
  const now = useClock(TICK_MS)
  const awaySince = info.manual ? 0 : info.since
  const groups = useMemo(() => buildReturnGroups(workspaces, activity, awaySince), [workspaces, activity, awaySince])
  useOccluder()
  useEffect(() => record('return_screen_shown', { mode: info.manual ? 'manual' : 'auto' }), [info])

  function choose({ workspace, pane }: ReturnItem) {
    onClose()
    gotoPane(workspace.id, pane.id)
  }

  const nothingOpen = workspaces.length > 0 ? 'Ни одной открытой панели' : 'Ни одного открытого воркспейса'
  const quiet = groups.length > 0 ? 'Агенты в панелях пока не подавали сигналов' : nothingOpen
  return (
    <Overlay>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press must not take the focus from the terminal */}
      <div onMouseDown={(event) => event.preventDefault()}>
        <Backdrop onPress={onClose}>
          <div className="ui-dialog return-screen" role="dialog" aria-label="Экран возвращения">
            <header className="return-head">
              <div>
                <h2>
                  {info.manual || info.awayMs <= 0 ? 'Где вы остановились' : `Вас не было ${fmtDur(info.awayMs)}`}
                </h2>
                <p>{summaryLine(countReturn(groups)) || quiet}</p>
              </div>
              <IconButton icon="close" label="Закрыть (Esc)" aria-label="Закрыть" onClick={onClose} />
            </header>
            <div className="return-body" {...AIMED_CLICKS_ONLY}>
              {groups.map((group) => (
                <Group key={group.workspace.id} group={group} texts={texts} now={now} onChoose={choose} />
              ))}
            </div>
            <Hints canChoose={groups.some(({ items }) => items.length > 0)} />
          </div>
        </Backdrop>
      </div>
    </Overlay>
  )
}
