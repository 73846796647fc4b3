// @vitest-environment happy-dom

import { screen } from '@testing-library/react'
import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { defaults } from '#shared/programs/settings'
import type { SttStartReply, SttStopResult } from '#shared/voice'
import { hearCommands } from '../commands.ts'
import { fakeMicrophone } from '../testing.ts'
import { pttBusy, pttCancel, pttPress, pttRelease, pttToggle, speakCommand, usePushToTalk } from './push-to-talk.ts'

const STOPPED: SttStopResult = { seconds: 1, chars: 1, finals: 1 }
let bridge: FakeBridge
let microphone: ReturnType<typeof fakeMicrophone>
const main = {
  ptyInput: vi.fn(),
  clipboardWrite: vi.fn(async () => {}),
  sttStart: vi.fn(async (): Promise<SttStartReply> => ({ sessionId: 's', provider: 'whisper' })),
  sttStop: vi.fn(async () => STOPPED),
  sttAudio: vi.fn(),
  sttVad: vi.fn(),
  ttsStop: vi.fn(async () => ({ ok: true as const })),
}

const phase = () => usePushToTalk.getState().phase
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const recognise = (text: string) => bridge.emit('onSttFinal', { sessionId: 's', text })
const typed = () => main.ptyInput.mock.calls

/** Presses the key, and the microphone and the recogniser are there. */
async function press() {
  pttPress()
  expect(phase()).toBe('starting')
  await pass(0)
  microphone.hear(5)
  expect(phase()).toBe('listening')
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  bridge = fakeBridge(main)
  microphone = fakeMicrophone()
  useStore.setState({ workspaces: [workspace('w1', [pane('t1')])], activeWorkspaceId: 'w1', screen: 'workspace' })
  useSettingsStore.setState({ settings: defaults })
})
afterEach(async () => {
  pttCancel()
  await pass(10_000)
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('the last words are awaited, and the text is typed once', async () => {
  await press()
  recognise('раз')
  pttRelease()
  expect(phase()).toBe('flushing')
  await pass(899)
  expect([microphone.released(), typed()]).toEqual([0, []])
  await pass(1)
  expect(microphone.released()).toBe(1)
  expect([phase(), typed()]).toEqual(['idle', [['t1', 'раз ']]])
})

test('the chosen microphone listens, as sensitive as it is set', async () => {
  const QUIET = 0.012
  const heardAt = async (voiceVadLevel: number) => {
    main.sttAudio.mockClear()
    useSettingsStore.setState({ settings: { ...defaults, voiceDeviceId: 'usb', voiceVadLevel } })
    pttPress()
    await pass(0)
    microphone.hear(50, QUIET)
    pttCancel()
    await pass(10_000)
    return main.sttAudio.mock.calls.length > 0
  }
  expect([await heardAt(1), await heardAt(5)]).toEqual([false, true])
  expect(microphone.getUserMedia).toHaveBeenCalledWith({
    audio: expect.objectContaining({ deviceId: { ideal: 'usb' } }),
  })
})

test.each([{ voiceRecognition: 'local' as const }, { voiceDeviceId: 'usb' }])(
  'nothing more is heard the old way once the user has chosen %j',
  async (change) => {
    useSettingsStore.setState({ settings: { ...defaults, voiceRecognition: 'cloud' } })
    await press()
    expect(main.sttStart).toHaveBeenCalledWith(expect.objectContaining({ recognition: 'cloud' }))
    const { settings } = useSettingsStore.getState()
    useSettingsStore.setState({ settings: { ...settings, fontSize: 20 } })
    expect(microphone.released()).toBe(0)
    useSettingsStore.setState({ settings: { ...settings, ...change } })
    expect(microphone.released()).toBe(1)
  },
)

test('each late text moves the end by 250 ms, but not beyond 2500', async () => {
  await press()
  pttRelease()
  await pass(800)
  recognise('раз')
  await pass(249)
  expect(phase()).toBe('flushing')
  await pass(1)
  expect(typed()).toEqual([['t1', 'раз ']])

  await press()
  pttRelease()
  for (let time = 0; time < 2400; time += 200) {
    await pass(200)
    recognise('и')
  }
  await pass(99)
  expect(typed()).toHaveLength(1)
  await pass(1)
  expect(typed()).toHaveLength(2)
})

test('a slow recogniser loses nothing, and the next dictation need not wait for it', async () => {
  await press()
  let stopped = (_result: SttStopResult) => {}
  main.sttStop.mockReturnValueOnce(new Promise((resolve) => (stopped = resolve)))
  pttRelease()
  await pass(30_000)
  expect([phase(), microphone.released()]).toEqual(['flushing', 1])
  pttPress()
  await pass(0)
  microphone.hear(5)
  expect([phase(), main.sttStart.mock.calls.length]).toEqual(['starting', 1])
  recognise('первое')
  stopped(STOPPED)
  await pass(0)
  expect(typed()).toEqual([['t1', 'первое ']])
  expect([phase(), main.sttStart.mock.calls.length]).toEqual(['listening', 2])
  // What was said meanwhile.
  expect(main.sttAudio).toHaveBeenCalled()
})

test('another press within the wait takes the dictation back', async () => {
  await press()
  pttRelease()
  await pass(500)
  pttPress()
  expect(phase()).toBe('listening')
  await pass(5000)
  expect([phase(), main.sttStart.mock.calls.length]).toEqual(['listening', 1])
})

test('with a key that toggles, the third press ends the wait', async () => {
  pttToggle()
  await pass(0)
  microphone.hear(1)
  recognise('раз')
  pttToggle()
  expect(phase()).toBe('flushing')
  pttToggle()
  await pass(0)
  expect(typed()).toEqual([['t1', 'раз ']])
})

test('a cancelled dictation types nothing', async () => {
  await press()
  pttCancel()
  recognise('раз')
  await pass(5000)
  expect([pttBusy(), microphone.released(), typed()]).toEqual([false, 1, []])
  // Nor does anybody recognise what was said.
  expect(main.sttStop.mock.calls).toEqual([['s', true]])
})

test('a long dictation without a word is explained, a slip of the finger is not', async () => {
  await press()
  pttRelease()
  await pass(900)
  expect(phase()).toBe('idle')
  await press()
  await pass(1500)
  pttRelease()
  await pass(900)
  expect(usePushToTalk.getState().error).toMatch(/^Речи не слышно/)
})

test('what was said before the microphone was open is asked for again', async () => {
  microphone.recorder.start = () => new Promise((started) => setTimeout(started, 5000))
  pttPress()
  await pass(1500)
  pttRelease()
  await pass(900)
  expect(usePushToTalk.getState().error).toMatch(/^Микрофон ещё не успел включиться/)
})

test('the text for a pane that was closed is on the clipboard', async () => {
  await press()
  recognise('раз')
  useStore.setState({ workspaces: [workspace('w1', [])] })
  pttRelease()
  await pass(900)
  expect(main.clipboardWrite).toHaveBeenCalledWith('раз')
  expect(usePushToTalk.getState()).toMatchObject({ phase: 'error', error: 'Панель закрыта — текст в буфере обмена.' })
  await pass(5000)
  expect(phase()).toBe('idle')
})

test('what can not be copied either stays to be read', async () => {
  await press()
  recognise('раз два')
  useStore.setState({ workspaces: [workspace('w1', [])] })
  main.clipboardWrite.mockRejectedValueOnce(new Error('буфер занят'))
  pttRelease()
  await act(() => pass(900))
  expect(phase()).toBe('idle')
  expect(screen.getByRole('alertdialog').textContent).toMatch(/раз два.*буфер занят/s)
  await act(async () => screen.getByRole('button', { name: 'Закрыть' }).click())
})

test.each([
  ['no pane', () => useStore.setState({ workspaces: [workspace('w1', [])] }), /^Нет активного терминала/],
  ['no recogniser', () => main.sttStart.mockResolvedValueOnce({ error: 'Нет модели' }), /^Нет модели$/],
  [
    'no microphone',
    () => microphone.getUserMedia.mockRejectedValueOnce(Object.assign(new Error('x'), { name: 'NotFoundError' })),
    /^Микрофон не найден\. Подключите его/,
  ],
])('%s: the user hears what to do', async (_, arrange, reason) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  arrange()
  pttPress()
  await pass(0)
  expect(usePushToTalk.getState()).toMatchObject({ phase: 'error', error: expect.stringMatching(reason) })
})

test('what was recognised before a failure is typed all the same', async () => {
  await press()
  recognise('раз')
  bridge.emit('onSttError', { sessionId: 's', message: 'Нет связи' })
  await pass(0)
  expect([typed(), usePushToTalk.getState().error]).toEqual([[['t1', 'раз ']], 'Нет связи'])
})

test('an unplugged microphone is no longer listened to, and what was said before is typed', async () => {
  await press()
  let stopped = (_result: SttStopResult) => {}
  main.sttStop.mockReturnValueOnce(new Promise((resolve) => (stopped = resolve)))
  microphone.lose()
  expect(phase()).toBe('flushing')
  recognise('раз')
  stopped(STOPPED)
  await pass(0)
  expect([typed(), usePushToTalk.getState().error]).toEqual([[['t1', 'раз ']], expect.stringMatching(/отключился/)])
})

test('a microphone that was forgotten is released, and what was said before is typed', async () => {
  pttToggle()
  await pass(0)
  microphone.hear(5)
  recognise('раз')
  microphone.hear(2900, 0)
  expect(microphone.released()).toBe(0)
  microphone.hear(200, 0)
  expect(microphone.released()).toBe(1)
  await pass(0)
  expect(typed()).toEqual([['t1', 'раз ']])
})

test('a dictation that begins in another window ends the one here', async () => {
  await press()
  recognise('раз')
  const other = new BroadcastChannel('dictation')
  other.postMessage('begins')
  await vi.waitFor(() => expect(microphone.released()).toBe(1))
  other.close()
  await pass(0)
  expect(typed()).toEqual([['t1', 'раз ']])
})

test('a microphone that is unplugged before anything is recorded is missed too', async () => {
  microphone.recorder.start = () => new Promise((started) => setTimeout(started, 1000))
  pttPress()
  await pass(500)
  microphone.lose()
  await pass(0)
  expect(usePushToTalk.getState().error).toMatch(/^Микрофон отключился/)
})

test('a command goes to the own agent when it is said, for the workspace in which it was spoken', async () => {
  const take = vi.fn()
  onTestFinished(hearCommands(take))
  speakCommand()
  await pass(0)
  microphone.hear(50)
  useStore.setState({ workspaces: [workspace('w1'), workspace('w2')], activeWorkspaceId: 'w2' })
  microphone.hear(50, 0)
  recognise('открой терминал')
  microphone.hear(40, 0)
  await pass(0)
  expect([take.mock.calls, typed(), pttBusy()]).toEqual([[['открой терминал', 'w1']], [], false])
})

test.each([
  ['is still saying it when the first half has its text', 0, 25],
  ['takes a breath, and the first half has its text at once', 25, 0],
])('who %s gives the whole command', async (_, breath, spoken) => {
  const take = vi.fn()
  onTestFinished(hearCommands(take))
  speakCommand()
  await pass(0)
  microphone.hear(50)
  microphone.hear(35, 0)
  microphone.hear(spoken)
  recognise('обнови зависимости')
  microphone.hear(breath, 0)
  microphone.hear(50)
  await pass(0)
  expect([take.mock.calls, microphone.released()]).toEqual([[], 0])

  let stopped = (_result: SttStopResult) => {}
  main.sttStop.mockReturnValueOnce(new Promise((resolve) => (stopped = resolve)))
  // The recogniser is slower than the user.
  microphone.hear(90, 0)
  expect(microphone.released()).toBe(1)
  recognise('но ничего не меняй в конфигах')
  stopped(STOPPED)
  await pass(0)
  expect(take.mock.calls).toEqual([['обнови зависимости но ничего не меняй в конфигах', 'w1']])
})

test('a cough is no command, and a room that never falls silent does not keep the microphone open', async () => {
  speakCommand()
  await pass(0)
  microphone.hear(10)
  microphone.hear(200, 0)
  expect(microphone.released()).toBe(0)
  microphone.hear(50)
  recognise('открой терминал')
  await pass(300_000)
  microphone.hear(5)
  expect(microphone.released()).toBe(1)
})

test('a command whose end was not recognised is not begun, and its text is on the clipboard', async () => {
  const take = vi.fn()
  onTestFinished(hearCommands(take))
  speakCommand()
  await pass(0)
  microphone.hear(50)
  recognise('обнови зависимости')
  bridge.emit('onSttError', { sessionId: 's', message: 'Нет связи' })
  await pass(0)
  expect([take.mock.calls, main.clipboardWrite.mock.calls]).toEqual([[], [['обнови зависимости']]])
  expect(usePushToTalk.getState().error).toBe('Команда не отправлена — текст в буфере обмена. Нет связи')
})
