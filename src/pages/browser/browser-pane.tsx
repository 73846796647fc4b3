import { useEffect, useEffectEvent, useRef } from 'react'
import { enterHome } from '#pages/kit/keyboard'
import { FindBar, useMoment } from '#pages/kit/ui'
import { useBrowserState } from '#pages/model/browser'
import { usePaneShown } from '#pages/model/panes'
import type { PaneBodyProps } from '#pages/model/parts'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { togglePick } from './agents/agent-controls.tsx'
import { Banners } from './banners.tsx'
import { focusPage } from './hole/focus-page.ts'
import { Hole } from './hole/hole.tsx'
import { chromeKey, type PaneActions, useChromeFocus, usePageKeys } from './keys.ts'
import { BrowserTabStrip } from './tab-strip.tsx'
import { useAddress } from './toolbar/address-field.tsx'
import { Toolbar } from './toolbar/toolbar.tsx'
import { usePaneTools } from './tools.ts'
import { useAttach } from './use-attach.ts'
import { useFind } from './use-find.ts'
import { useFullscreen } from './use-fullscreen.ts'
import './browser.css'

const agentName = (paneId: string): string => findPane(useStore.getState().workspaces, paneId)?.pane.title || 'агент'

/** The bars of a browser. The web page itself is the main process's, which lays it over the hole. */
export function BrowserPane(host: PaneBodyProps) {
  const { pane, active, onFocus } = host
  const paneId = pane.id
  const root = useRef<HTMLDivElement>(null)
  const attach = useAttach(pane)
  const state = useBrowserState(paneId)
  const address = useAddress(paneId)
  const find = useFind(paneId)
  const fullscreen = useFullscreen(root)
  const shown = usePaneShown(host) && !fullscreen.byAnother
  const [flash, flashNote] = useMoment<string>(6000)
  const tools = usePaneTools(host.root)

  const { beginEdit, openNewTab } = address
  const actions: PaneActions = {
    beginEdit,
    openNewTab,
    openFind: find.openFind,
    setFullscreen: fullscreen.set,
    togglePick: () => togglePick(state),
  }
  usePageKeys(paneId, shown, actions)
  useChromeFocus(paneId, root)

  // A hotkey may lead to another workspace, which the marks of full screen would keep hidden.
  const leaveFullscreen = useEffectEvent(() => fullscreen.set(false))
  useEffect(() => {
    if (!shown) leaveFullscreen()
  }, [shown])

  useEffect(() => {
    if (!active || !shown) return
    const focus = (letter?: string) => focusPage(paneId, root.current, letter)
    return enterHome({ paneId, body: root.current, focus, write: focus })
  }, [active, shown, paneId])

  const classes = [
    'browser-pane',
    active && shown && 'active',
    fullscreen.on && 'fullscreen',
    state.agentBusy && 'agent-driving',
  ]
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears what its controls leave over
    <div
      ref={root}
      className={classes.filter(Boolean).join(' ')}
      onMouseDown={onFocus}
      onKeyDown={(event) => chromeKey(event, paneId, actions)}
    >
      <Toolbar
        host={host}
        state={state}
        address={address}
        actions={actions}
        flashNote={flashNote}
        tools={tools.items}
        fullscreen={fullscreen.on}
      />
      {find.asked > 0 && (
        <FindBar
          className="browser-strip browser-find"
          label="Найти на странице"
          text={find.text}
          asked={find.asked}
          result={state.find}
          onType={find.type}
          onStep={find.step}
          onClose={find.closeFind}
        />
      )}
      {tools.open.map(({ key, View, onClose }) => (
        <View key={key} state={state} onClose={onClose} root={host.root} />
      ))}
      <Banners state={state} flash={flash} flashNote={flashNote} />
      {state.tabs.length > 1 && (
        <BrowserTabStrip
          tabs={state.tabs}
          activeTabId={state.activeTabId}
          agentName={agentName}
          onActivate={(tabId) => {
            yelto.browserActivateTab(paneId, tabId)
            address.backToPage()
          }}
          onClose={(tabId) => yelto.browserCloseTab(paneId, tabId)}
          onNew={openNewTab}
        />
      )}
      <Hole
        state={state}
        shown={shown}
        fullscreen={fullscreen.on}
        onClaim={attach}
        onFocus={() => active || onFocus()}
      />
    </div>
  )
}
