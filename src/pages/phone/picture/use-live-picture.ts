import { type RefObject, useEffect, useState } from 'react'
import type { FromScreen, ToScreen } from './screen.worker.ts'
import ScreenThread from './screen.worker.ts?worker&inline'

/** A stream that can't be decoded at all must not be asked for without a pause. */
const ASK_AGAIN_MS = 1000

/** Shows the phone's screen in the element while `phoneId` names one; answers the picture's width for one of height. */
export function useLivePicture(
  place: RefObject<HTMLElement | null>,
  phoneId: string | undefined,
  frameKey: string,
): number | 'unsupported' | undefined {
  const [shown, setShown] = useState<number | 'unsupported'>()

  useEffect(() => {
    if (!phoneId || !place.current) return
    const canvas = document.createElement('canvas')
    place.current.prepend(canvas)
    const thread = new ScreenThread()
    const send = (message: ToScreen, handedOver: Transferable) => thread.postMessage(message, [handedOver])
    // Pictures of the phone that was shown here before may still be on their way.
    const streamKey = `${frameKey}:${phoneId}`
    const subscribe = (on: boolean) => yelto.phoneSubscribe(streamKey, phoneId, on)

    let timer: ReturnType<typeof setTimeout> | undefined
    let askedAt = 0
    function askAgain() {
      askedAt = performance.now()
      subscribe(true)
    }
    thread.onmessage = ({ data }: MessageEvent<FromScreen>) => {
      if (data !== 'lost') return setShown(data === 'unsupported' ? data : data.width / data.height)
      clearTimeout(timer)
      timer = setTimeout(askAgain, Math.max(0, askedAt + ASK_AGAIN_MS - performance.now()))
    }
    const surface = canvas.transferControlToOffscreen()
    send(surface, surface)
    const forget = yelto.onPhoneFrame((key, frame) => {
      if (key === streamKey) send(frame, frame.data.buffer as ArrayBuffer)
    })
    subscribe(true)
    return () => {
      subscribe(false)
      forget?.()
      clearTimeout(timer)
      thread.terminate()
      canvas.remove()
      setShown(undefined)
    }
  }, [place, phoneId, frameKey])

  return shown
}
