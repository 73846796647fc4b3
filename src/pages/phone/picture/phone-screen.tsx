import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { KEEPS_KEYBOARD, TAKES_LETTERS } from '#pages/kit/keyboard'
import { Badge, Notice, Progress, tip } from '#pages/kit/ui'
import type { PhoneDevice, PhoneInputEvent } from '#shared/phone'
import { createPointer } from '../input/pointer.ts'
import type { createTyping } from '../input/typing.ts'
import { createWheel } from '../input/wheel.ts'
import { Marks } from './marks.tsx'
import { useLivePicture } from './use-live-picture.ts'
import { useMarks } from './use-marks.ts'

const MIDDLE = 1
const RIGHT = 2

interface PhoneScreenProps {
  phone: PhoneDevice
  /** Whatever is typed in the pane is for this phone. */
  takesLetters: boolean
  /** The window shows this view. */
  visible: boolean
  frameKey: string
  send(event: PhoneInputEvent): void
  typing: ReturnType<typeof createTyping>
}

/** How many inputs the phone has not yet carried out. */
function usePending(phoneId: string): number {
  const [pending, setPending] = useState(0)
  useEffect(
    () => yelto.onPhoneBusy(({ deviceId, pending: count }) => deviceId === phoneId && setPending(count)),
    [phoneId],
  )
  return pending
}

/** The live picture of a connected phone, and all that hand and keyboard do with it. */
export function PhoneScreen({ phone, takesLetters, visible, frameKey, send, typing }: PhoneScreenProps) {
  const { id, os } = phone
  const picture = useRef<HTMLDivElement>(null)
  const shown = useLivePicture(picture, visible ? id : undefined, frameKey)
  const ratio = shown === 'unsupported' ? undefined : shown
  const box = useCallback(
    () => (picture.current?.dataset.empty === undefined ? picture.current?.getBoundingClientRect() : undefined),
    [],
  )
  const { marks, onPress, onTrail } = useMarks(id)
  const pending = usePending(id)

  const pointer = useMemo(() => createPointer({ os, send, box, onPress, onTrail }), [os, send, box, onPress, onTrail])
  // A view that goes in the middle of a drag lifts the finger.
  useEffect(() => () => pointer.up(), [pointer])

  const wheel = useMemo(() => createWheel(os, send), [os, send])
  const stage = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const onWheel = (event: WheelEvent) => {
      const { left = 0, top = 0, width = 0, height = 0 } = box() ?? {}
      const x = (event.clientX - left) / width
      const y = (event.clientY - top) / height
      // Without a picture x and y are infinite or no numbers, and count as outside too.
      if (!(x >= 0 && x <= 1 && y >= 0 && y <= 1)) return
      event.preventDefault()
      wheel(event, { x, y })
    }
    const element = stage.current
    // React listens passively: the canvas around the pane would scroll as well.
    element?.addEventListener('wheel', onWheel, { passive: false })
    return () => element?.removeEventListener('wheel', onWheel)
  }, [wheel, box])

  function onPointerDown(event: PointerEvent<HTMLElement>) {
    event.currentTarget.focus({ preventScroll: true })
    if (event.button === RIGHT) typing.press('back')
    else if (event.button === MIDDLE) typing.press('home')
    else if (event.button === 0 && pointer.down(event)) event.currentTarget.setPointerCapture(event.pointerId)
    else return
    event.preventDefault()
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing || !typing.take(event)) return
    event.preventDefault()
    event.stopPropagation()
  }
  const suppress = (event: MouseEvent) => event.preventDefault()

  return (
    <div className="phone-stage">
      <div
        ref={stage}
        className="phone-touch"
        role="application"
        aria-label={`Экран телефона «${phone.name}»`}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes what is typed, like a terminal
        tabIndex={0}
        {...KEEPS_KEYBOARD}
        {...(takesLetters && TAKES_LETTERS)}
        onPointerDown={onPointerDown}
        onPointerMove={(event) => pointer.move(event)}
        onPointerUp={(event) => event.button === 0 && pointer.up(event)}
        onPointerCancel={() => pointer.up()}
        onLostPointerCapture={() => pointer.up()}
        // The press has moved the focus already, and the middle button would begin to scroll.
        onMouseDown={suppress}
        onContextMenu={suppress}
        onKeyDown={onKeyDown}
      >
        <div
          ref={picture}
          className="phone-picture"
          data-empty={ratio === undefined || undefined}
          style={{ '--ratio': ratio } as CSSProperties}
        >
          <Marks {...marks} />
        </div>
        {shown === undefined && <Progress>Жду картинку с телефона…</Progress>}
        {shown === 'unsupported' && (
          <Notice kind="fail">
            Браузер, в котором работает YeltoCode, не показывает видео H.264, а Android передаёт экран только так.
            Установите Google Chrome, укажите его в YELTO_BROWSER_PATH и перезапустите YeltoCode.
          </Notice>
        )}
      </div>
      {pending > 0 && (
        <span
          className="phone-pending"
          {...tip('Телефон выполняет нажатия по очереди: iPhone тратит около полсекунды на каждое')}
        >
          <Badge>{pending > 1 ? `выполняю · ${pending}` : 'выполняю'}</Badge>
        </span>
      )}
    </div>
  )
}
