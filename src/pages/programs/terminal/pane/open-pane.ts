import { useStore } from '#pages/model/workspaces'
import { codexTerminalSessionId } from '#shared/programs/harness'
import { createDocWatcher } from '../links/doc-watcher.ts'
import { registerTerminalLinks } from '../links/provider.ts'
import { moveCursorByClick } from './click-cursor.ts'
import { createClipboard } from './clipboard.ts'
import type { PaneCore, PanePage, PaneState, Widget } from './core.ts'
import { followFocus } from './cursor.ts'
import { onPaneData, onPaneExit, unwatchPane, watchPane } from './fan-out.ts'
import { takeDrops } from './file-drop.ts'
import { withoutFirstClick } from './first-press.ts'
import { createFitting } from './fitting.ts'
import { openImages } from './image-click.ts'
import { createInput } from './input.ts'
import { createInputBox } from './input-box.ts'
import { dragInput } from './input-drag.ts'
import { takeKeys } from './keyboard.ts'
import { createOutput } from './output.ts'
import { createProcess } from './process.ts'
import { attachments, inputDrops, inputSelectors, respawners, wakers } from './registries.ts'
import { createRenderer } from './renderer.ts'
import { createSearch, type Search } from './search.ts'
import { createSleep, leaveText } from './sleep.ts'
import { createStarting } from './starting.ts'
import { watchTextField } from './text-field.ts'
import { takeWheel } from './wheel.ts'

export interface PaneSetup {
  paneId: string
  host: HTMLElement
  widget: Widget
  page: PanePage
  /** The pane's workspace is on screen. */
  shown: boolean
}

/** A terminal bound to the process of its pane. */
export interface OpenPane {
  restart(takesKeyboard?: boolean): void
  closeRefused(): void
  search: Search
  setShown(shown: boolean): void
  setActive(active: boolean): void
  applySettings(): void
  /** Ends the view; the process goes on. */
  close(): void
}

/** Entries of a page-wide table, taken out only while they are still this view's own. */
function register<T>(core: PaneCore, table: Map<string, T>, entry: T): void {
  table.set(core.paneId, entry)
  core.onEnd(() => {
    if (table.get(core.paneId) === entry) table.delete(core.paneId)
  })
}

function registerPane(core: PaneCore): void {
  const { paneId, host, page, state, clipboard, inputBox, widget } = core
  register(core, respawners, core.process.respawn)
  register(core, inputSelectors, { host, select: inputBox.selectInputLine })
  register(core, wakers, () => {
    if (!state.sleeping && !state.exited) return false
    core.sleep.startWake()
    return true
  })
  register(core, inputDrops, {
    host,
    paste: clipboard.pasteText,
    drop(text) {
      leaveText(paneId, text)
      page.onFocus()
      widget.term.focus()
    },
    takeUpLeft() {
      // A view that still opens does so at its end.
      if (!state.replaying) core.sleep.takeUpLeft()
    },
  })
}

function listenToWidget(core: PaneCore): void {
  const { paneId, page, widget, input } = core
  const { term } = widget
  const take = withoutFirstClick(core, input.onTypedData)
  const listeners = [
    term.onData(take),
    // Reports of the old mouse protocol come this way.
    term.onBinary(take),
    term.onTitleChange((title) => {
      const session = page.pane().agent === 'codex' && codexTerminalSessionId(title)
      if (session) useStore.getState().bindCodexSession(paneId, session)
    }),
  ]
  core.onEnd(() => {
    for (const listener of listeners) listener.dispose()
  })
}

export function openPane({ paneId, host, widget, page, shown }: PaneSetup): OpenPane {
  const ends: (() => void)[] = []
  const listening = new AbortController()
  const state: PaneState = {
    disposed: false,
    replaying: true,
    restoring: false,
    exited: false,
    sleeping: false,
    shown,
    liveFrame: false,
    cols: 0,
    rows: 0,
    lastInputAt: Number.NEGATIVE_INFINITY,
  }
  const base = {
    paneId,
    host,
    widget,
    page,
    state,
    signal: listening.signal,
    onEnd: (end: () => void) => void ends.push(end),
    debug: (record: Record<string, unknown>) => yelto.termDebug({ pane: paneId, ...record }),
  }
  // The parts reach each other through the record, and only once all of them are in it.
  const core = base as unknown as PaneCore
  const add = <Name extends keyof PaneCore>(name: Name, part: PaneCore[Name]): void => {
    Object.assign(core, { [name]: part })
  }

  const links = registerTerminalLinks(widget.term, page.cwd, paneId, () => core.inputBox.runsAgent())
  const docs = createDocWatcher(page.cwd, page.pane().agent !== 'shell')
  ends.push(
    () => links.dispose(),
    () => docs.dispose(),
  )

  add('starting', createStarting(core))
  add('fitting', createFitting(core))
  add('renderer', createRenderer(core))
  add('output', createOutput(core, docs.feed))
  add('inputBox', createInputBox(core))
  add('clipboard', createClipboard(core))
  add('search', createSearch(core))
  const field = watchTextField(core)
  add(
    'input',
    createInput(core, (count) => field.countSpace('tx', count)),
  )
  add('sleep', createSleep(core))
  add('process', createProcess(core))

  takeKeys(core, field)
  openImages(core)
  moveCursorByClick(core, dragInput(core))
  takeDrops(core)
  takeWheel(core)
  const setActive = followFocus(core)
  listenToWidget(core)
  registerPane(core)

  // Before the attach, so that nothing the process writes meanwhile is lost.
  ends.push(onPaneData(paneId, core.output.handleData), onPaneExit(paneId, core.process.handleExit))
  watchPane(paneId)
  ends.push(() => unwatchPane(paneId))
  register(core, attachments, core.process.attach())
  core.fitting.follow()

  return {
    restart(takesKeyboard = true) {
      core.process.restart()
      // The button that has the keyboard is about to go.
      if (takesKeyboard) widget.term.focus()
    },
    closeRefused: core.sleep.closeRefused,
    search: core.search,
    setShown: core.output.setShown,
    setActive,
    applySettings: core.renderer.applySettings,
    close() {
      state.disposed = true
      listening.abort()
      for (const end of ends) end()
      widget.dispose()
    },
  }
}
