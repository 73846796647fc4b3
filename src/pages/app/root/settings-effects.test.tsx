// @vitest-environment happy-dom
// What each setting does in a window. Those that the main process sees to are in main/app/start/settings.test.ts.

import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { act, useRef, useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { lastTheme } from '#pages/kit/themes'
import { renderPage } from '#pages/kit/ui/testing'
import { openLink } from '#pages/model/browser'
import { useAttachments } from '#pages/model/chats'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { View as Cards } from '#pages/programs/notices/window'
import { Composer } from '#pages/team/chats'
import { pttCancel } from '#pages/voice'
import { fakeMicrophone } from '#pages/voice/testing'
import type { LimitItem } from '#shared/programs/limits'
import { type AppSettings, defaults, normalizeSettings } from '#shared/programs/settings'
import type { Effect, EffectsIn } from '#shared/programs/settings/testing'
import { MainApp } from './main-app.tsx'

const MINUTE_MS = 60_000
const initial = useStore.getState()
const before: AppSettings = { ...defaults, onboarded: true, startOnDashboard: false, renderer: 'dom' }
const AGENT = 't1'
const LIMIT = { provider: 'claude', kind: 'session', group: 'g', label: '5ч', percent: 30, severity: 'normal' }

let main: FakeBridge
/** A page subscribes to the output of its panes once. */
let first: FakeBridge | undefined
const calls = {
  openExternal: vi.fn(),
  openDoc: vi.fn(async () => ''),
  notifyResize: vi.fn(),
  sttStart: vi.fn(async (_options: { purpose?: string }) => ({ sessionId: 's', provider: 'whisper' })),
  sttAudio: vi.fn(),
}
const settled = () => act(async () => {})

/** The window as it starts with these settings. */
async function open(settings: AppSettings) {
  let stored = settings
  main = fakeBridge({
    ...calls,
    loadState: async () => ({
      version: 1,
      workspaces: [workspace('w', [pane(AGENT, { agent: 'claude' })])],
      activeWorkspaceId: 'w',
    }),
    settingsLoad: async () => stored,
    settingsSave: async (change) => {
      stored = normalizeSettings({ ...stored, ...change })
      return stored
    },
    limitsGet: async () => ({ ok: true, updatedAt: 1, limits: [LIMIT as LimitItem] }),
    listPopouts: async () => [],
    turnOffers: async () => [],
    agentStatuses: async () => [],
    parallelList: async () => [],
    backgroundsData: async () => 'data:image/png;base64,',
    ptyHas: async () => true,
    ptySnapshot: async () => null,
    pathResolve: async (path) => ({ exists: true, isDir: false, path }),
    sttStop: async () => ({ seconds: 1, chars: 1, finals: 1 }),
    sttVad() {},
    ttsStop: async () => ({ ok: true }),
  })
  first ??= main
  await renderPage(<MainApp />)
  await settled()
}

beforeEach(() => {
  sessionStorage.clear()
  vi.clearAllMocks()
  // Terminals wait for their fonts.
  Object.assign(document, { fonts: Object.assign(new EventTarget(), { load: async () => [], ready: undefined }) })
  useStore.setState(initial, true)
  useSettingsStore.setState({ loaded: false })
  useChromeStore.setState({ mode: 'code', returnInfo: null, paletteOpen: false })
})

// The last change is saved a moment later.
afterEach(async () => {
  await act(() => useSettingsStore.getState().flush())
  vi.unstubAllGlobals()
})

const styleOf = (selector: string, name: string) =>
  document.querySelector<HTMLElement>(selector)?.style.getPropertyValue(name)
const background = (name: string) => styleOf('[data-workspace-area]', name)
const quickButtons = () =>
  [...document.querySelectorAll('.title-quick')].map((button) => button.getAttribute('aria-label'))

async function opensPalette(key: string) {
  useChromeStore.setState({ paletteOpen: false })
  const press = { code: `Key${key}`, key, ctrlKey: true, shiftKey: true, bubbles: true, cancelable: true }
  await act(async () => document.body.dispatchEvent(new KeyboardEvent('keydown', press)))
  return useChromeStore.getState().paletteOpen
}

async function greetsAfter(minutes: number) {
  await act(async () => main.emit('onWindowReturned', { since: 1, awayMs: minutes * MINUTE_MS }))
  const greets = useChromeStore.getState().returnInfo !== null
  await act(async () => useChromeStore.getState().closeReturn())
  return greets
}

/** Lets the time pass for what waits, while `work` is done. */
async function inTime(work: () => unknown) {
  vi.useFakeTimers()
  await act(async () => void (await work()))
  await act(() => vi.advanceTimersByTimeAsync(10_000))
  vi.useRealTimers()
}

/** What becomes of speech when the user presses the microphone in the head of the window and speaks softly. */
async function spoken() {
  const SOFT = 0.012
  const microphone = fakeMicrophone()
  vi.clearAllMocks()
  await inTime(async () => {
    fireEvent.click(document.querySelector('.voice-control button')!)
    await vi.advanceTimersByTimeAsync(0)
    microphone.hear(50, SOFT)
    pttCancel()
  })
  const [[asked] = []] = microphone.getUserMedia.mock.calls as unknown as [[MediaStreamConstraints]?]
  return {
    device: JSON.stringify(asked),
    purpose: calls.sttStart.mock.calls[0]?.[0].purpose,
    isHeard: calls.sttAudio.mock.calls.length > 0,
  }
}

/** Whether speech goes on after the key for it is released. */
async function listensOn() {
  fakeMicrophone()
  const key = { code: 'KeyU', key: 'U', ctrlKey: true, shiftKey: true, bubbles: true }
  const press = (type: string) => document.body.dispatchEvent(new KeyboardEvent(type, key))
  vi.useFakeTimers()
  await act(async () => press('keydown'))
  await act(() => vi.advanceTimersByTimeAsync(1000))
  await act(async () => press('keyup'))
  await act(() => vi.advanceTimersByTimeAsync(5000))
  const listens = document.querySelector('.voice-control button')?.getAttribute('aria-pressed') === 'true'
  pttCancel()
  await act(() => vi.advanceTimersByTimeAsync(10_000))
  vi.useRealTimers()
  return listens
}

function Chat({ onSend }: { onSend(text: string): void }) {
  const [value, setValue] = useState('')
  const held = useRef('')
  const attachments = useAttachments('c')
  const onChange = (text: string) => {
    held.current = text
    setValue(text)
  }
  const text = { value, textNow: () => held.current, onChange }
  return <Composer {...{ root: '/w', busy: false, onStop() {}, ...text, onSend, attachments }} />
}
/** What a chat makes of a dictated text, and of a name that the user corrects in it. */
async function dictated() {
  const microphone = fakeMicrophone()
  const onSend = vi.fn()
  const { container, unmount } = render(<Chat onSend={onSend} />)
  const input = () => container.querySelector('textarea')!
  await inTime(async () => {
    fireEvent.click(container.querySelector('[aria-label="Голосовой ввод"]')!)
    await vi.advanceTimersByTimeAsync(0)
    microphone.hear(5)
    main.emit('onSttFinal', { sessionId: 's', text: 'открой ельтокод' })
    microphone.hear(40, 0)
    main.emit('onSttState', { sessionId: 's', state: 'listening', provider: 'whisper', recognising: false })
  })
  const sent = onSend.mock.calls.length > 0
  if (!sent) await inTime(() => fireEvent.change(input(), { target: { value: 'открой YeltoCode' } }))
  const asksToRemember = container.textContent?.includes('Запомнить') ?? false
  unmount()
  return { sent, asksToRemember }
}

/** The width that the cards ask for, and the height of their texts. */
async function cardSize() {
  await act(() => useSettingsStore.getState().flush())
  const { container, unmount } = render(<Cards />)
  await settled()
  const notice = {
    id: 'n',
    paneId: 'p',
    title: 'Т',
    workspace: 'w',
    text: 'Готов',
    reason: 'idle',
    sticky: true,
    ts: 1,
  }
  await act(async () => main.emit('onNotifyAdd', notice as never))
  const size = { width: calls.notifyResize.mock.lastCall?.[1], html: container.innerHTML }
  unmount()
  return size
}

const gauges = () => document.querySelectorAll('.limit-gauges .limit-pill').length
/** What the terminal could not draw with: a test has only the slow way. */
const missed = () => vi.mocked(console.warn).mock.calls.map(([text]) => text)

const COUNTED = { quickBarMode: 'auto', quickBarCounts: { memory: 9, usage: 5 } } as const
const PICTURE = { backgroundId: 'custom:x' }
const TALK = { hotkeys: { 'voice-ptt': 'Ctrl+Shift+U' } }

const EFFECTS: EffectsIn<'page'> = {
  themeId: { change: { themeId: 'nord' }, look: () => lastTheme().id, seen: 'nord' },
  fontSize: {
    change: { fontSize: 20 },
    look: () => styleOf('.xterm-char-measure-element', 'font-size'),
    seen: '20px',
  },
  renderer: {
    change: { renderer: 'canvas' },
    look: missed,
    seen: expect.arrayContaining([expect.stringContaining('canvas недоступен')]),
  },
  onboarded: {
    change: { onboarded: false },
    look: () => screen.queryByLabelText('Знакомство с YeltoCode') !== null,
    seen: true,
  },
  startOnDashboard: {
    onlyAtStart: true,
    change: { startOnDashboard: true },
    look: () => useStore.getState().screen,
    seen: 'dashboard',
  },
  uiMode: { onlyAtStart: true, change: { uiMode: 'chat' }, look: () => useChromeStore.getState().mode, seen: 'chat' },
  sidebarWidth: { change: { sidebarWidth: 300 }, look: () => styleOf('.page-frame', '--sidebar-w'), seen: '300px' },
  backgroundId: { change: PICTURE, look: () => background('--bg-image'), seen: 'url("data:image/png;base64,")' },
  backgroundDim: { given: PICTURE, change: { backgroundDim: 0.7 }, look: () => background('--bg-dim'), seen: '0.7' },
  backgroundBlur: {
    given: PICTURE,
    change: { backgroundBlur: 4 },
    look: () => background('--bg-filter'),
    seen: 'blur(4px)',
  },
  paneOpacity: { change: { paneOpacity: 0.8 }, look: () => styleOf('.page-frame', '--pane-alpha'), seen: '0.8' },
  voiceReviewBeforeSend: {
    change: { voiceReviewBeforeSend: false },
    look: dictated,
    seen: expect.objectContaining({ sent: true }),
  },
  voiceLearnCorrections: {
    change: { voiceLearnCorrections: false },
    look: dictated,
    seen: { sent: false, asksToRemember: false },
  },
  voiceDeviceId: {
    change: { voiceDeviceId: 'usb' },
    look: spoken,
    seen: expect.objectContaining({ device: expect.stringContaining('usb') }),
  },
  voiceVadLevel: {
    given: { voiceVadLevel: 1 },
    change: { voiceVadLevel: 5 },
    look: spoken,
    seen: expect.objectContaining({ isHeard: true }),
  },
  voiceCommandMode: {
    change: { voiceCommandMode: true },
    look: spoken,
    seen: expect.objectContaining({ purpose: 'command' }),
  },
  notifyWidth: { change: { notifyWidth: 600 }, look: cardSize, seen: expect.objectContaining({ width: 600 }) },
  notifyTextHeight: {
    change: { notifyTextHeight: 333 },
    look: cardSize,
    seen: expect.objectContaining({ html: expect.stringContaining('333px') }),
  },
  returnScreen: { change: { returnScreen: false }, look: () => greetsAfter(30), seen: false },
  returnAfterMin: { change: { returnAfterMin: 60 }, look: () => greetsAfter(30), seen: false },
  linkTarget: {
    change: { linkTarget: 'internal' },
    async look() {
      vi.clearAllMocks()
      await act(async () => openLink('https://a.example/'))
      return calls.openExternal.mock.calls.length
    },
    seen: 0,
  },
  autoOpenAgentDocs: {
    change: { autoOpenAgentDocs: true },
    async look() {
      await inTime(() => first?.emit('onPtyData', { paneId: AGENT, data: 'Отчёт: /w/отчёт.md\r\n' }))
      return calls.openDoc.mock.calls[0]
    },
    seen: ['/w/отчёт.md'],
  },
  autoShowAgentMedia: {
    change: { autoShowAgentMedia: false },
    async look() {
      const id = crypto.randomUUID()
      const completion = { id, text: `Смотри /w/${id}.png`, agent: 'claude' } as const
      const status = { paneId: AGENT, status: 'idle', event: 'AgentTurnComplete', ts: 1, completion } as const
      const panes = () => useStore.getState().workspaces[0]!.panes.length
      const count = panes()
      await inTime(() => main.emit('onAgentStatus', status))
      const shows = panes() > count
      useStore.setState({ workspaces: [workspace('w', [pane(AGENT, { agent: 'claude' })])] })
      return shows
    },
    seen: false,
  },
  quickBarMode: {
    given: { quickBarCounts: { memory: 9 }, quickBarAutoCount: 1 },
    change: { quickBarMode: 'auto' },
    look: quickButtons,
    seen: ['Память'],
  },
  quickBarItems: { change: { quickBarItems: ['memory'] }, look: quickButtons, seen: ['Память'] },
  quickBarAutoCount: {
    given: COUNTED,
    change: { quickBarAutoCount: 2 },
    look: quickButtons,
    seen: ['Память', 'Расход'],
  },
  quickBarCounts: {
    given: { ...COUNTED, quickBarAutoCount: 1 },
    change: { quickBarCounts: { usage: 9 } },
    look: quickButtons,
    seen: ['Расход'],
  },
  quickBarVoice: { change: { quickBarVoice: false }, look: () => document.querySelector('.voice-control'), seen: null },
  hotkeysEnabled: {
    given: { hotkeys: { palette: 'Ctrl+Shift+Y' } },
    change: { hotkeysEnabled: false },
    look: () => opensPalette('Y'),
    seen: false,
  },
  hotkeys: { change: { hotkeys: { palette: 'Ctrl+Shift+Y' } }, look: () => opensPalette('Y'), seen: true },
  pushToTalkMode: { given: TALK, change: { pushToTalkMode: 'toggle' }, look: listensOn, seen: true },
  limitsShow: { change: { limitsShow: false }, look: gauges, seen: 0 },
  limitsHidden: { change: { limitsHidden: ['claude:*'] }, look: gauges, seen: 0 },
}

const rows = Object.values(EFFECTS).flat() as Effect[]

test.each(rows)('$change has its effect at once and in a window that starts with it', async (row) => {
  const { given, change, look, seen, onlyAtStart } = row
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await open({ ...before, ...given })
  expect(await look()).not.toEqual(seen)
  if (!onlyAtStart) {
    await act(async () => useSettingsStore.getState().update(change))
    expect(await look()).toEqual(seen)
  }
  cleanup()
  vi.clearAllMocks()
  sessionStorage.clear()
  useStore.setState(initial, true)
  useSettingsStore.setState({ loaded: false })
  await open({ ...before, ...given, ...change })
  expect(await look()).toEqual(seen)
})

test('a page that is loaded anew, as after a crash, shows what it showed', async () => {
  await open({ ...before, startOnDashboard: true })
  act(() => useStore.getState().setActiveWorkspace('w'))
  cleanup()
  useStore.setState(initial, true)
  await open({ ...before, startOnDashboard: true })
  expect(useStore.getState().screen).toBe('workspace')
})
