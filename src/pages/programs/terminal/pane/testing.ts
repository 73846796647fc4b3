import headless from '@xterm/headless'
import type { Terminal } from '@xterm/xterm'
import { vi } from 'vitest'
import type { Yelto } from '#bridge'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import { defaults } from '#shared/programs/settings'
import type { Pane } from '#shared/window/state'
import { type PaneView, QUIET_VIEW, type Size } from './core.ts'
import { openPane } from './open-pane.ts'

type KeyHandler = Parameters<Terminal['attachCustomKeyEventHandler']>[0]
type WheelHandler = Parameters<Terminal['attachCustomWheelEventHandler']>[0]

/** The emulator without a window, with the few members that only a window has. */
function headlessWidget(onKeyHandler: (handler: KeyHandler) => void, onWheelHandler: (handler: WheelHandler) => void) {
  const term = new headless.Terminal({ cols: 80, rows: 24, allowProposedApi: true })
  const { _core: core } = term as unknown as { _core: Pick<Terminal, 'onWriteParsed'> }
  const windowed = Object.assign(term, {
    textarea: document.createElement('textarea'),
    onWriteParsed: core.onWriteParsed,
    hasSelection: () => false,
    getSelection: () => '',
    getSelectionPosition: () => undefined,
    clearSelection() {},
    clearTextureAtlas() {},
    refresh() {},
    onRender: () => ({ dispose() {} }),
    focus() {},
    blur() {},
    attachCustomKeyEventHandler: onKeyHandler,
    attachCustomWheelEventHandler: onWheelHandler,
    registerLinkProvider: () => ({ dispose() {} }),
    paste: (text: string) => term.input(`<paste>${text.replace(/\r?\n/g, '\r')}</paste>`, true),
  })
  return windowed as unknown as Terminal
}

export interface PaneFixture {
  pane?: Partial<Pane>
  bridge?: Partial<Yelto>
  settings?: Partial<typeof defaults>
  shown?: boolean
  /** The grid that fits the host. */
  size?: Size
}

/** A pane whose widget has no window, with everything it told the main process. */
export function openTestPane(fixture: PaneFixture = {}) {
  const { shown = true, size = { cols: 100, rows: 30 } } = fixture
  const pane: Pane = { id: 'p1', title: 'Терминал', agent: 'shell', ...fixture.pane }
  useStore.setState({ workspaces: [workspace('w1', [pane])] })
  const bridge = {
    platform: 'linux',
    ptyHas: vi.fn(async () => false),
    ptyEnd: vi.fn(async () => null),
    ptySnapshot: vi.fn(async () => null),
    ptyBuffer: vi.fn(async () => ''),
    scrollbackLoad: vi.fn(async () => ''),
    ptySpawn: vi.fn(),
    ptyKill: vi.fn(),
    ptyInput: vi.fn(),
    termDebug: vi.fn(),
    ptyResize: vi.fn(),
    ptyAck: vi.fn(),
    paneStartStage: vi.fn<NonNullable<Yelto['paneStartStage']>>(async () => 'ready'),
    paneSubmit: vi.fn(async () => ({ ok: true as const })),
    paneDraft: vi.fn(async () => ({ text: '', shown: '' })),
    ...fixture.bridge,
  }
  Object.assign(yelto, bridge)
  Object.assign(document, { fonts: Object.assign(new EventTarget(), { load: async () => [], ready: undefined }) })
  const host = document.createElement('div')
  Object.defineProperties(host, { clientWidth: { value: 800 }, clientHeight: { value: 500 } })
  document.body.append(host)
  let pressKey: KeyHandler = () => false
  let turnWheel: WheelHandler = () => false
  const term = headlessWidget(
    (handler) => (pressKey = handler),
    (handler) => (turnWheel = handler),
  )
  host.append(term.textarea!)
  let view: PaneView = QUIET_VIEW
  const terminal = openPane({
    paneId: pane.id,
    host,
    widget: {
      term,
      proposeSize: () => size,
      viewport: { write: (data, done) => term.write(data, done), fit: (resize) => resize(), dispose() {} },
      images: { imageAt: () => undefined, dispose() {} },
      dispose: () => term.dispose(),
    },
    page: {
      pane: () => pane,
      workspaceId: () => 'w1',
      cwd: () => '/work',
      settings: () => ({ ...defaults, renderer: 'dom', ...fixture.settings }),
      onFocus() {},
      show(change) {
        view = { ...view, ...change }
      },
    },
    shown,
  })
  return {
    bridge,
    terminal,
    term,
    pane,
    view: () => view,
    type: (data: string) => term.input(data, true),
    /** Whether the widget gets it. */
    pressKey: (init: KeyboardEventInit) =>
      // The test's page takes each Alt for AltGr.
      pressKey(Object.assign(new KeyboardEvent('keydown', init), { getModifierState: () => false })),
    /** As a screen keyboard or an emoji picker does: there is no key for the text. */
    putInField(text: string) {
      term.textarea!.value = text
      term.textarea!.dispatchEvent(new InputEvent('input', { data: text, inputType: 'insertText', composed: true }))
    },
    turnWheel: (lines: number) =>
      turnWheel(new WheelEvent('wheel', { deltaY: lines, deltaMode: WheelEvent.DOM_DELTA_LINE })),
    /** The whole buffer, without empty rows at its end. */
    text: () =>
      Array.from({ length: term.buffer.active.length }, (_, y) =>
        term.buffer.active.getLine(y)?.translateToString(true),
      )
        .join('\n')
        .trimEnd(),
  }
}
