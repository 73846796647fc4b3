import { type SyntheticEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useWorkspaceVisible } from '#pages/model/panes'
import { useSettingsStore } from '#pages/model/settings'
import { useAsksToStart } from '#pages/model/statuses'
import { LimitFallbackBanner } from '#pages/programs/limits'
import type { Pane } from '#shared/window/state'
import { type PanePage, QUIET_VIEW } from './core.ts'
import { CoveredNotes } from './covered-notes.tsx'
import { markedLinks } from './links.ts'
import { MissingProgram } from './missing-program.tsx'
import { type OpenPane, openPane } from './open-pane.ts'
import { ExitBar, QuestionBadge, RefusedBar, SleepBadge, StartOverlay } from './overlays.tsx'
import { SearchBar } from './search-bar.tsx'
import { createWidget } from './widget.ts'
import '@xterm/xterm/css/xterm.css'
import '../terminal.css'

export interface TerminalPaneProps {
  pane: Pane
  /** The workspace's root folder, for a pane without one of its own. */
  cwd: string
  workspaceId: string
  active: boolean
  onFocus(): void
}

/** The banners are used beside the terminal: a press in them leaves the keyboard where it is. */
const inTerminal = ({ target }: SyntheticEvent): boolean =>
  !(target as Element).closest('.limit-banner, .terminal-notes, .terminal-search')

function TerminalView({ pane, cwd, workspaceId, active, onFocus }: TerminalPaneProps) {
  const host = useRef<HTMLDivElement>(null)
  const opened = useRef<OpenPane>(undefined)
  const visible = useWorkspaceVisible()
  const [view, setView] = useState(QUIET_VIEW)
  const asks = useAsksToStart(pane.id)
  const look = useSettingsStore(({ settings }) =>
    [settings.themeId, settings.fontSize, settings.scrollback, settings.renderer, settings.paneOpacity].join('|'),
  )
  const latest = useRef({ pane, cwd, workspaceId, onFocus, visible })
  useLayoutEffect(() => {
    latest.current = { pane, cwd, workspaceId, onFocus, visible }
  })

  useEffect(() => {
    const element = host.current
    if (!element) return
    const paneId = latest.current.pane.id
    const page: PanePage = {
      pane: () => latest.current.pane,
      workspaceId: () => latest.current.workspaceId,
      cwd: () => latest.current.pane.cwd || latest.current.cwd,
      settings: () => useSettingsStore.getState().settings,
      onFocus: () => latest.current.onFocus(),
      show: (change) => setView((before) => ({ ...before, ...change })),
    }
    const widget = createWidget({
      host: element,
      settings: page.settings(),
      agent: () => page.pane().agent,
      links: markedLinks(() => widget.term, paneId),
    })
    const terminal = openPane({ paneId, host: element, widget, page, shown: latest.current.visible })
    opened.current = terminal
    return () => {
      opened.current = undefined
      terminal.close()
    }
  }, [])

  useEffect(() => opened.current?.setShown(visible), [visible])
  useEffect(() => opened.current?.setActive(active && visible), [active, visible])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the terminal reads the new values itself
  useEffect(() => opened.current?.applySettings(), [look, pane.agent])

  const { ended, startingAt, bigChatMb, sleep, heldPreview, refused, finding } = view
  return (
    // Capturing: a press that belongs to a program's own mouse handling goes no further than the widget.
    <div
      className="terminal-pane"
      data-focused={(active && visible) || undefined}
      onMouseDownCapture={(event) => inTerminal(event) && onFocus()}
      // Tab leads into a terminal too, and what is typed must go to the pane that is marked.
      onFocusCapture={(event) => !active && inTerminal(event) && onFocus()}
    >
      <div ref={host} className="terminal-host" />
      {asks && <QuestionBadge />}
      {startingAt !== null && !ended && !asks && <StartOverlay pane={pane} since={startingAt} bigChatMb={bigChatMb} />}
      {sleep && !ended && (!asks || sleep.preview) && <SleepBadge {...sleep} />}
      {refused.length > 0 && !ended && <RefusedBar lines={refused} onClose={() => opened.current?.closeRefused()} />}
      {ended && !ended.missing && (
        <ExitBar end={ended} heldPreview={heldPreview} onRestart={() => opened.current?.restart()} />
      )}
      {ended?.missing && (
        <MissingProgram
          program={ended.missing}
          workspaceId={workspaceId}
          onStart={(takesKeyboard) => opened.current?.restart(takesKeyboard)}
        />
      )}
      {finding > 0 && <SearchBar asked={finding} search={() => opened.current?.search} />}
      <CoveredNotes paneId={pane.id} />
      <LimitFallbackBanner paneId={pane.id} />
    </div>
  )
}

/** A pane's terminal. Unmounting it leaves the process running; another pane id makes another terminal. */
export const TerminalPane = (props: TerminalPaneProps) => <TerminalView key={props.pane.id} {...props} />
