// @vitest-environment happy-dom

import { act, cleanup, fireEvent, screen } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { endWriting, watchKeyboard } from '#pages/kit/keyboard'
import { button, clickNewcomer, press, renderPage } from '#pages/kit/ui/testing'
import { useAttachments, useChatSessions } from '#pages/model/chats'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import { fakeMicrophone } from '#pages/voice/testing'
import type { RouterView } from '#shared/online/router'
import type { EngineOptions } from '#shared/programs/chats'
import { type AppSettings, defaults } from '#shared/programs/settings'
import type { SttStopResult } from '#shared/voice'
import { Composer, type ComposerProps } from './composer.tsx'

const onSend = vi.fn<ComposerProps['onSend']>()

/** What the owner of the input holds. */
let held: string
/** Puts a text into the input, as an owner does whose message was refused. */
let putBack: (text: string) => void

function Owner({ options: first, ...props }: Partial<ComposerProps>) {
  const [value, setValue] = useState('')
  const onChange = (text: string) => {
    held = text
    setValue(text)
  }
  putBack = onChange
  const [options, setOptions] = useState(first)
  const attachments = useAttachments('c')
  const onOptions = (change: EngineOptions) => setOptions({ ...options, ...change })
  return (
    <Composer
      root="/p"
      busy={false}
      onStop={() => {}}
      value={value}
      textNow={() => held}
      onChange={onChange}
      onSend={onSend}
      options={options}
      onOptions={onOptions}
      attachments={attachments}
      {...props}
    />
  )
}

const input = () => screen.getByLabelText<HTMLTextAreaElement>('Сообщение')
const type = (value: string, field: HTMLElement = input()) => fireEvent.change(field, { target: { value } })
const key = (name: string, more = {}) => act(async () => void fireEvent.keyDown(input(), { key: name, ...more }))
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
const paste = (...files: File[]) => act(async () => void fireEvent.paste(input(), { clipboardData: { files } }))
const attached = () => [...document.querySelectorAll('.chat-file')].map((chip) => chip.textContent)
const pathForFile = ({ name }: File) => (name.startsWith('/') ? name : '')
const fileAt = (name: string, type = '') => ({ name, type, arrayBuffer: async () => new ArrayBuffer(1) }) as File

beforeEach(() => {
  vi.useFakeTimers()
  onSend.mockReset()
  held = ''
  useChatSessions.setState({ attachments: {} })
  fakeBridge({ pathForFile })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test.each<[string, Partial<ComposerProps>, string, object, number]>([
  ['a text', {}, ' а ', {}, 1],
  ['spaces', {}, ' \n', {}, 0],
  ['with Shift', {}, 'а', { shiftKey: true }, 0],
  ['in a composition', {}, 'а', { isComposing: true }, 0],
  ['while busy', { busy: true }, 'а', {}, 0],
  ['while busy, where that is allowed', { busy: true, allowWhileBusy: true }, 'а', {}, 1],
  ['that the owner takes', { onInputKeyDown: (event) => event.preventDefault() }, 'а', {}, 0],
])('Enter: %s', async (_, props, text, more, sends) => {
  await renderPage(<Owner {...props} />)
  type(text)
  await key('Enter', more)
  expect(onSend.mock.calls).toEqual(Array(sends).fill(['а', []]))
})

test('who clicks as a turn begins or ends neither stops it nor sends what he has not finished', async () => {
  const onStop = vi.fn()
  await renderPage(<Owner onStop={onStop} />)
  type('а')
  for (const [busy, before, after] of [
    [true, 'Отправить', 'Остановить'],
    [false, 'Остановить', 'Отправить'],
  ] as const) {
    const pressed = button(before)
    await renderPage(<Owner onStop={onStop} busy={busy} />)
    expect(pressed.isConnected).toBe(false)
    await clickNewcomer(button(after))
  }
  expect([onStop.mock.calls, onSend.mock.calls]).toEqual([[], []])
})

test('where a message can be sent during a turn, its button keeps its place beside the one that stops', async () => {
  await renderPage(<Owner allowWhileBusy />)
  type('а')
  const send = button('Отправить')
  await renderPage(<Owner allowWhileBusy busy />)
  expect(button('Остановить').parentElement?.lastElementChild).toBe(send)
  await press('Отправить')
  expect(onSend).toHaveBeenCalledExactlyOnceWith('а', [])
})

test('the field of a chat that opens by itself does not get the rest of what the user writes elsewhere', async () => {
  onTestFinished(watchKeyboard())
  onTestFinished(endWriting)
  const other = document.body.appendChild(document.createElement('textarea'))
  other.focus()
  fireEvent.keyDown(other, { key: 'а' })
  await renderPage(<Owner autoFocus />)
  expect(document.activeElement).toBe(other)
  other.remove()
  await pass(2000)
  expect(document.activeElement).toBe(document.body)
  await pass(2000)
  expect(document.activeElement).toBe(input())
})

test('a file is attached once, can be sent without a text, and taken away', async () => {
  await renderPage(<Owner />)
  await paste(fileAt('/a.png'), fileAt('/a.png'))
  await key('Enter')
  expect([onSend.mock.calls, attached()]).toEqual([[['', ['/a.png']]], ['a.png']])
  await press('Убрать вложение')
  expect(attached()).toEqual([])
})

test('without attachments, a pasted screenshot is a path at the caret', async () => {
  fakeBridge({ pathForFile, saveImageBytes: async () => '/tmp/my shots/1.png' })
  await renderPage(<Owner attachments={undefined} compact />)
  type('смотри тут')
  input().setSelectionRange(6, 7)
  await paste(fileAt('image.png', 'image/png'))
  const { value, selectionStart } = input()
  expect([value, value.slice(selectionStart), attached()]).toEqual(['смотри "/tmp/my shots/1.png" тут', 'тут', []])
  // By then the user may write elsewhere.
  expect(document.activeElement).toBe(document.body)
})

test('a message waits for the screenshot that was pasted into it', async () => {
  let save = (_: string) => {}
  fakeBridge({ pathForFile, saveImageBytes: () => new Promise((resolve) => (save = resolve)) })
  await renderPage(<Owner />)
  type('что тут?')
  await paste(fileAt('image.png', 'image/png'))
  await key('Enter')
  expect(onSend).not.toHaveBeenCalled()
  await act(async () => save('/tmp/1.png'))
  expect(onSend.mock.calls).toEqual([['что тут?', ['/tmp/1.png']]])
  expect(document.activeElement).toBe(document.body)
})

test('a message whose screenshot can not be saved stays in the input', async () => {
  let fail = () => {}
  const saveImageBytes = () =>
    new Promise<string>((_, reject) => {
      fail = () => reject(new Error('нет места'))
    })
  fakeBridge({ pathForFile, saveImageBytes })
  await renderPage(<Owner />)
  type('что тут?')
  await paste(fileAt('image.png', 'image/png'))
  await key('Enter')
  await act(async () => fail())
  expect([input().value, onSend.mock.calls]).toEqual(['что тут?', []])
  await press('Закрыть')
})

test('the path of a screenshot joins the text also when its field has gone meanwhile', async () => {
  let save = (_: string) => {}
  fakeBridge({ pathForFile, saveImageBytes: () => new Promise((resolve) => (save = resolve)) })
  const onChange = vi.fn()
  await renderPage(<Owner attachments={undefined} value="смотри" onChange={onChange} />)
  await paste(fileAt('image.png', 'image/png'))
  cleanup()
  await act(async () => save('/tmp/1.png'))
  expect(onChange).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('смотри'))
})

test('a picture that cannot be taken is named', async () => {
  fakeBridge({ pathForFile, saveImageBytes: () => Promise.reject(new Error('нет места')) })
  await renderPage(<Owner />)
  await paste(fileAt('/a.png'), fileAt('image.png', 'image/png'))
  expect(attached()).toEqual(['a.png'])
  expect(screen.getByText(/^Не приложено: «image\.png»/)).toBeTruthy()
  await press('Закрыть')
})

test('a mention asks once, 120 ms after the last key, and attaches the file in its place', async () => {
  const fsFindFiles = vi.fn(async () => ['/p/main.ts', '/p/src/main.css'])
  fakeBridge({ fsFindFiles })
  await renderPage(<Owner />)
  type('a@b')
  await pass(500)
  for (const text of ['см. @', 'см. @ma', 'см. @main']) {
    type(text)
    await pass(119)
  }
  expect(fsFindFiles).not.toHaveBeenCalled()
  await pass(1)
  expect(fsFindFiles.mock.calls).toEqual([['/p', 'main', 8]])
  expect(screen.getAllByRole('option').map((row) => row.textContent)).toEqual(['main.ts', 'src/main.css'])
  await key('ArrowUp')
  await key('Enter')
  expect([input().value, attached(), onSend.mock.calls]).toEqual(['см. ', ['main.css'], []])
})

test('a command is never sent: its text is offered, unless the input has changed meanwhile', async () => {
  const slashPreview = vi.fn(async ({ text }: { text: string }) => {
    await new Promise((resolve) => setTimeout(resolve, 10))
    return { text: `вместо ${text}`, source: 'шаблон', digest: '' }
  })
  fakeBridge({ slashPreview })
  await renderPage(<Owner readOnly />)
  type('/tests')
  await key('Enter')
  expect(screen.getByRole('status').textContent).toMatch(/^В этой задаче запрещена запись/)
  type('/plan а')
  await key('Enter')
  await key('Enter')
  type('/plan б')
  await pass(10)
  expect(screen.queryByText(/Источник/)).toBeNull()
  await key('Enter')
  await pass(10)
  await press('Подставить в черновик')
  expect([input().value, slashPreview.mock.calls.length, onSend.mock.calls]).toEqual(['вместо /plan б', 2, []])
})

test('a topic for new skills opens the search for them, unless the chat may install nothing', async () => {
  fakeBridge({ slashPreview: vi.fn(), discoverySearch: vi.fn() })
  await renderPage(<Owner readOnly />)
  type('/parse-skills тесты')
  await key('Enter')
  expect(screen.getByRole('status').textContent).toMatch(/^Этот режим не допускает установки в проект/)
  await renderPage(<Owner />)
  await key('Enter')
  expect(screen.queryByRole('dialog', { name: 'Автоподбор возможностей' })).not.toBeNull()
  expect(onSend).not.toHaveBeenCalled()
})

test.each([
  ['acceptEdits', 'авто-правки'],
  ['', 'спрашивать'],
])('the plan mode leads back from %j to: %s', async (permissionMode, label) => {
  await renderPage(<Owner options={{ permissionMode, model: 'своя' }} />)
  await press('План')
  expect(screen.queryByText('Права')).toBeNull()
  await press('План · выйти')
  expect([screen.getByLabelText(/^Права/).textContent, screen.getByLabelText(/^Модель/).textContent]).toEqual([
    `Права${label}`,
    'Модельсвоя',
  ])
})

test('of the agent of a task only the rights are chosen', async () => {
  await renderPage(<Owner ofTask options={{ permissionMode: 'acceptEdits' }} />)
  const chips = [...document.querySelectorAll('.chat-chip')]
  expect(chips.map((chip) => chip.textContent)).toEqual(['Праваавто-правки'])
})

test('nothing can be pressed while the chat moves to another program', async () => {
  await renderPage(<Owner disabled onEngineChange={() => {}} />)
  const live = screen.getAllByRole<HTMLButtonElement>('button').filter(({ disabled }) => !disabled)
  expect(live.map((button) => button.textContent)).toEqual([])
})

test('a key for OpenCode, also from the chat of a task, belongs to one address, and a local server needs none', async () => {
  const saveOpenCodeConnection = vi.fn().mockRejectedValueOnce(new Error('Остановите задания'))
  fakeBridge({
    openCodeConnection: async () => ({ provider: 'openai', configured: false, model: '' }),
    saveOpenCodeConnection,
  })
  await renderPage(<Owner ofTask engine="opencode" />)
  const field = (name: string) => document.querySelector<HTMLInputElement>(`form [aria-label^="${name}"]`)!
  const save = () => act(async () => void fireEvent.submit(screen.getByRole('form')))
  type('ollama', field('Провайдер'))
  expect([field('Базовый').value, field('API').required]).toEqual(['http://127.0.0.1:11434/v1', false])
  type('secret', field('API'))
  type('https://far.example/v1', field('Базовый'))
  expect([field('API').value, field('API').required]).toEqual(['', true])
  await save()
  expect(screen.getByRole('alert').textContent).toBe('Остановите задания')
  saveOpenCodeConnection.mockResolvedValueOnce({ provider: 'ollama', configured: true, model: 'qwen' })
  await save()
  expect([screen.queryByRole('form'), screen.getByText(/qwen/).textContent]).toEqual([null, 'ollama / qwen'])
})

test('OpenCode can answer through the router, with one of its models and no key', async () => {
  const saveOpenCodeConnection = vi.fn(async (draft) => ({ ...draft, configured: true }))
  const models = [
    { id: 'a', label: 'Первая', live: true },
    { id: 'b', label: 'Вторая', live: false },
  ]
  fakeBridge({
    openCodeConnection: async () => ({ provider: 'openai', configured: false, model: 'gpt' }),
    routerView: async () => ({ available: true, selectedModel: 'b', models }) as RouterView,
    saveOpenCodeConnection,
  })
  await renderPage(<Owner engine="opencode" />)
  type('router', screen.getByRole('combobox', { name: 'Провайдер' }))
  const list = screen.getByRole<HTMLSelectElement>('combobox', { name: 'Модель' })
  expect([list.value, list.selectedOptions[0]?.text]).toEqual(['b', 'Вторая · сейчас не отвечает'])
  await act(async () => void fireEvent.submit(screen.getByRole('form')))
  expect(saveOpenCodeConnection.mock.calls[0]?.[0]).toMatchObject({ router: true, model: 'b', apiKey: '' })
  expect(screen.getByText('Yelto Router / b')).toBeTruthy()
})

const dictation = {
  sttStart: vi.fn(async () => ({ sessionId: 's', provider: 'whisper' })),
  sttStop: async () => ({ seconds: 1, chars: 1, finals: 1 }),
}

/** The recogniser has no more to do for now. */
const recognised = (bridge: FakeBridge, text: string) =>
  act(async () => {
    bridge.emit('onSttFinal', { sessionId: 's', text })
    bridge.emit('onSttState', { sessionId: 's', state: 'listening', provider: 'whisper', recognising: false })
  })

async function dictate(props: Partial<ComposerProps>, settings: Partial<AppSettings>, meanwhile = () => {}) {
  const microphone = fakeMicrophone()
  const bridge = fakeBridge({ pathForFile, ...dictation })
  useSettingsStore.setState({ settings: { ...defaults, ...settings } })
  await renderPage(<Owner {...props} />)
  type('см.')
  await press('Голосовой ввод')
  await act(async () => microphone.hear(1))
  await key('Enter')
  expect([input().placeholder, onSend.mock.calls]).toEqual(['Слушаю…', []])
  await act(async () => bridge.emit('onSttPartial', { sessionId: 's', text: 'сбор' }))
  expect(input().value).toBe('см. сбор')
  act(meanwhile)
  await recognised(bridge, 'сборку')
  expect(microphone.released()).toBe(1)
}

test('a dictated text waits for the user, and is sent as a spoken one', async () => {
  const onVoiceSend = vi.fn()
  await dictate({ onVoiceSend }, {})
  expect([input().value, onVoiceSend.mock.calls]).toEqual(['см. сборку', []])
  await key('Enter')
  expect([onVoiceSend.mock.calls, onSend.mock.calls]).toEqual([[['см. сборку', []]], []])
})

test('who speaks on while his first sentence is recognised is heard to the end', async () => {
  const microphone = fakeMicrophone()
  const bridge = fakeBridge({ pathForFile, ...dictation })
  useSettingsStore.setState({ settings: defaults })
  await renderPage(<Owner />)
  await press('Голосовой ввод')
  await act(async () => microphone.hear(5))
  await recognised(bridge, 'раз')
  expect(microphone.released()).toBe(0)
  await act(async () => microphone.hear(40, 0))
  await recognised(bridge, 'два')
  expect([microphone.released(), input().value]).toEqual([1, 'раз два'])
})

test('what is typed while the words are recognised stays', async () => {
  await dictate({}, {}, () => void type('см. сбор и'))
  expect(input().value).toBe('см. и сборку')
})

test.each([
  ['смотри сбор', 'смотри сборку'],
  // Letters of his own that are like the words.
  ['сборник', 'сборник сборку'],
])('who changes the text to «%s» while he speaks loses nothing, and gets nothing twice', async (typed, text) => {
  await dictate({}, {}, () => void type(typed))
  expect(input().value).toBe(text)
})

test('a refused message that comes back while the user dictates stays', async () => {
  await dictate({}, {}, () => putBack('вопрос\n\nсм. сбор'))
  expect(input().value).toBe('вопрос\n\nсм. сборку')
})

test.each([true, false])(
  'what was said before the user left waits there, behind what he has typed since (review %s)',
  async (voiceReviewBeforeSend) => {
    const microphone = fakeMicrophone()
    let stopped = (_result: SttStopResult) => {}
    const sttStop = () => new Promise<SttStopResult>((resolve) => (stopped = resolve))
    const bridge = fakeBridge({ pathForFile, ...dictation, sttStop })
    useSettingsStore.setState({ settings: { ...defaults, voiceReviewBeforeSend } })
    await renderPage(<Owner />)
    type('см.')
    await press('Голосовой ввод')
    await act(async () => microphone.hear(5))
    await act(async () => bridge.emit('onSttPartial', { sessionId: 's', text: 'сбор' }))
    await renderPage(null)
    expect(microphone.released()).toBe(1)
    held += ' ещё'
    await act(async () => bridge.emit('onSttPartial', { sessionId: 's', text: 'сборка' }))
    await act(async () => bridge.emit('onSttFinal', { sessionId: 's', text: 'сборку' }))
    await act(async () => stopped({ seconds: 1, chars: 1, finals: 1 }))
    expect([held, onSend.mock.calls]).toEqual(['см. ещё сборку', []])
  },
)

test('without a review a dictated text is sent at once', async () => {
  await dictate({}, { voiceReviewBeforeSend: false })
  expect([input().value, onSend.mock.calls]).toEqual(['', [['см. сборку', []]]])
})

test('without a review, who speaks on while his first sentence is recognised gives one message with all of it', async () => {
  const microphone = fakeMicrophone()
  const bridge = fakeBridge({ pathForFile, ...dictation })
  useSettingsStore.setState({ settings: { ...defaults, voiceReviewBeforeSend: false } })
  await renderPage(<Owner />)
  await press('Голосовой ввод')
  await act(async () => microphone.hear(5))
  await recognised(bridge, 'удали старые счета')
  expect(onSend.mock.calls).toEqual([])
  await act(async () => microphone.hear(40, 0))
  await recognised(bridge, 'но мартовские оставь')
  expect([input().value, onSend.mock.calls]).toEqual(['', [['удали старые счета но мартовские оставь', []]]])
})

test('without a review, half a message waits for the user when the recogniser fails at the rest', async () => {
  const microphone = fakeMicrophone()
  const bridge = fakeBridge({ pathForFile, ...dictation })
  useSettingsStore.setState({ settings: { ...defaults, voiceReviewBeforeSend: false } })
  await renderPage(<Owner />)
  await press('Голосовой ввод')
  await act(async () => microphone.hear(5))
  await recognised(bridge, 'удали старые счета')
  await act(async () => bridge.emit('onSttError', { sessionId: 's', message: 'Нет связи' }))
  expect([input().value, onSend.mock.calls]).toEqual(['удали старые счета', []])
})

test('without a review, a command that was said in another workspace waits for the user', async () => {
  useStore.setState({ workspaces: [workspace('a'), workspace('b')], activeWorkspaceId: 'a', screen: 'workspace' })
  onTestFinished(() => useStore.setState({ workspaces: [], activeWorkspaceId: undefined }))
  const leave = () => useStore.setState({ activeWorkspaceId: 'b' })
  await dictate({ root: undefined }, { voiceReviewBeforeSend: false }, leave)
  expect([input().value, onSend.mock.calls]).toEqual(['см. сборку', []])
})
