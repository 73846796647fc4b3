import { useCallback, useEffect, useMemo, useState } from 'react'
import { ofApplication } from '#pages/kit/system'
import { type MenuItem, useMoment, useWindowShown } from '#pages/kit/ui'
import { usePaneShown } from '#pages/model/panes'
import type { PaneBodyProps } from '#pages/model/parts'
import type { PhoneDevice, PhoneInputEvent, PhoneOs } from '#shared/phone'
import { AgentAsks } from './agent-asks.tsx'
import { createTyping } from './input/typing.ts'
import { followPhones, pickDevice, usePhoneList } from './phones.ts'
import { PhoneScreen } from './picture/phone-screen.tsx'
import { RenameDialog } from './rename-dialog.tsx'
import { Help } from './setup/help.tsx'
import { PairDialog } from './setup/pair-dialog.tsx'
import { Setup } from './setup/setup.tsx'
import { Toolbar } from './toolbar.tsx'
import './phone.css'

const TOAST_MS = 4000
const CONNECT_FAILED_MS = 6000
const PAIRED_MS = 15_000
const WIRELESS_RUNS_MS = 20_000
const WIRELESS_DONE_MS = 12_000

const FAILED = 'не вышло'

/** Told before the choice: nobody else would expect it. */
const OPEN_TO_NETWORK = 'Управлять сможет любой в этой сети: пароля нет'

/** Looks for phones while the pane is in view, and connects the one that it shows, unless the user has let go of it. */
function useConnecting(phone: PhoneDevice | undefined, visible: boolean) {
  useEffect(() => {
    if (!visible) return
    yelto.phoneWatch(true)
    return () => yelto.phoneWatch(false)
  }, [visible])

  const waiting = visible && phone?.state === 'off' && !phone.released ? phone.id : undefined
  useEffect(() => {
    // The outcome stands in the phone's state.
    if (waiting) yelto.phoneConnect(waiting).catch(() => {})
  }, [waiting])
}

/** What the bar, the menu and the set-up view let the user do with one phone. */
function usePhoneActions(phone: PhoneDevice | undefined, toast: (text: string | undefined, ms?: number) => void) {
  const [busy, setBusy] = useState(false)
  const id = phone?.id ?? ''

  async function during<T>(work: Promise<T> | undefined): Promise<T | undefined> {
    setBusy(true)
    try {
      return await work
    } finally {
      setBusy(false)
    }
  }

  return {
    busy,
    async connect() {
      const answer = await during(yelto.phoneConnect(id))
      if (answer?.ok === false && answer.error) toast(answer.error, CONNECT_FAILED_MS)
    },
    async wireless() {
      toast('Готовлю работу без провода…', WIRELESS_RUNS_MS)
      const answer = await during(yelto.phoneWireless(id))
      toast(answer?.ok ? answer.message || 'Готово' : answer?.error || FAILED, WIRELESS_DONE_MS)
    },
    async screenshot() {
      const answer = await yelto.phoneScreenshot(id)
      toast(answer?.ok ? 'Снимок в буфере обмена и в «Изображения/YeltoCode»' : answer?.error || FAILED)
    },
  }
}

export function PhonePane(props: PaneBodyProps) {
  const { pane, active, onFocus, mirror } = props
  const { devices, notes, lost, download, humans } = usePhoneList()
  const [saved, setSaved] = useState(() => ofApplication.read(`yelto.phone.pane.${pane.id}`))
  const phone = pickDevice(devices, saved)
  const isShown = usePaneShown(props)
  // A phone that is looked at keeps its screen on.
  const visible = useWindowShown() && isShown
  const [toast, showToast] = useMoment<string>(TOAST_MS)
  const [help, setHelp] = useState<PhoneOs>()
  const [pairing, setPairing] = useState(false)
  const [renamed, setRenamed] = useState<PhoneDevice>()
  const actions = usePhoneActions(phone, showToast)

  useEffect(followPhones, [])
  useConnecting(phone, visible)

  const choose = useCallback(
    (chosen: string) => {
      setSaved(chosen)
      ofApplication.write(`yelto.phone.pane.${pane.id}`, chosen)
    },
    [pane.id],
  )
  // A pane that came with an agent's work stays with the agent's phone.
  const followed = !saved && phone?.agent ? phone.id : undefined
  useEffect(() => {
    if (followed) choose(followed)
  }, [followed, choose])

  const ready = phone?.state === 'ready'
  const connecting = phone?.state === 'connecting'
  const id = phone?.id ?? ''
  const { send, typing } = useMemo(() => {
    const send = (event: PhoneInputEvent) => yelto.phoneInput(id, event)
    return { send, typing: createTyping(send, async () => (await yelto.clipboardRead()) ?? '') }
  }, [id])

  // On a live picture an input that failed shows nowhere else. It says so until one succeeds, which the next letter may do at
  // once: there is time to read it all the same.
  const fault = ready ? phone.error : undefined
  useEffect(() => {
    if (fault) showToast(fault)
  }, [fault, showToast])
  const notice = toast ?? fault

  const menu = (): MenuItem[] => [
    ...(phone
      ? [
          {
            label: 'Без провода (Wi-Fi / Bluetooth)',
            ...(phone.os === 'ios' && { detail: OPEN_TO_NETWORK }),
            disabled: actions.busy,
            run: () => void actions.wireless(),
          },
        ]
      : []),
    ...(phone && !ready && !connecting
      ? [{ label: 'Подключить', disabled: actions.busy, run: () => void actions.connect() }]
      : []),
    ...(ready || connecting
      ? [
          {
            label: ready ? 'Отключить управление' : 'Отменить подключение',
            ...(ready &&
              phone.os === 'ios' &&
              phone.wireless && { detail: 'И по сети тоже: дальше снова нужен кабель' }),
            run: () => void yelto.phoneDisconnect(id),
          },
        ]
      : []),
    ...(phone ? [{ label: 'Переименовать', run: () => setRenamed(phone) }] : []),
    { label: 'Android без провода: код сопряжения', run: () => setPairing(true) },
    { label: 'Как подключить iPhone', run: () => setHelp('ios') },
    { label: 'Как подключить Android', run: () => setHelp('android') },
  ]

  return (
    <div
      className="phone-pane"
      onPointerDownCapture={(event) => {
        if (!active) onFocus()
        if (!ready || saved === id) return
        // An agent that begins on another phone must not take this one from under the user's hands.
        choose(id)
        // The hand may have meant the chosen one, in whose place this one has just come.
        if (saved) event.stopPropagation()
      }}
    >
      <Toolbar
        phone={phone}
        phones={devices}
        onChoose={choose}
        onKey={typing.press}
        onScreenshot={() => void actions.screenshot()}
        menu={menu}
      />
      {humans.map((request) => (
        <AgentAsks
          key={request.id}
          request={request}
          // A phone that restarts for it is away meanwhile.
          phone={devices.find((each) => each.id === request.deviceId && each.id !== id)?.name}
          onShow={() => choose(request.deviceId)}
        />
      ))}
      {ready ? (
        <PhoneScreen
          key={id}
          phone={phone}
          // In the place of the chosen one, which is away for a moment, another phone must not get the rest of a message.
          takesLetters={!saved || saved === id}
          visible={visible}
          frameKey={mirror ? `${pane.id}:main` : pane.id}
          send={send}
          typing={typing}
        />
      ) : (
        <Setup
          dev={phone}
          notes={notes}
          lost={lost}
          download={download}
          busy={actions.busy}
          onConnect={() => void actions.connect()}
          onHelp={setHelp}
          onPair={() => setPairing(true)}
        />
      )}
      {notice && (
        <p className="phone-toast" role="status">
          {notice}
        </p>
      )}
      {pairing && <PairDialog onClose={() => setPairing(false)} onDone={(message) => showToast(message, PAIRED_MS)} />}
      {renamed && <RenameDialog phone={renamed} onClose={() => setRenamed(undefined)} />}
      {help && <Help os={help} onClose={() => setHelp(undefined)} />}
    </div>
  )
}
