import { whenAttached } from '../attached.ts'
import type { EngineView } from '../view.ts'

const MOVING_QUALITY = 85
/** Longer than the blink of a caret, which would else make the text flicker between the two qualities. */
const REST_MS = 700
/** The engine drops each further picture while so many have not been taken. */
const MOST_WAITING = 2

export interface Picture {
  type: 'image/jpeg' | 'image/png'
  bytes: Buffer
  /** The picture's pixels for one pixel of the window. */
  scale: number
}

/** The stream of a view's pictures: JPEG while it moves, one without loss when it has come to rest. */
export function createPictures(view: EngineView, takeSharp: () => Promise<{ data: string }>) {
  let latest: Picture | undefined
  let moving: Picture | undefined
  /** The last picture shows the document before this one. */
  let outdated = false
  let unseen = false
  let streaming = false
  let wake = () => {}
  let rest: NodeJS.Timeout | undefined
  let acknowledgements: (() => void)[] = []

  const acknowledge = () => {
    for (const send of acknowledgements) send()
    acknowledgements = []
  }

  function offer(picture: Picture) {
    latest = picture
    unseen = true
    wake()
  }

  function sharpen(still: Picture) {
    view.withPage(async () => {
      const { data } = await takeSharp()
      if (moving === still && streaming) offer({ ...still, type: 'image/png', bytes: Buffer.from(data, 'base64') })
    })
  }

  function sharpenAtRest() {
    clearTimeout(rest)
    if (moving) rest = setTimeout(sharpen, REST_MS, moving).unref()
  }

  view.withPage(({ session, process }) => {
    session.on('Page.frameNavigated', ({ frame }) => {
      outdated ||= !frame.parentId
    })
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      acknowledgements.push(() => void session.send('Page.screencastFrameAck', { sessionId }).catch(() => {}))
      const bytes = Buffer.from(data, 'base64')
      // Taking the sharp picture brings the last one once more. A new document may look the same, but only after a
      // blank moment, which the sharp picture may show.
      const isRepeated = !outdated && moving?.bytes.equals(bytes)
      if (isRepeated || !streaming) return acknowledge()
      outdated = false
      moving = { type: 'image/jpeg', bytes, scale: process.scaleFactor }
      sharpenAtRest()
      offer(moving)
    })
  })

  return {
    setStreaming(on: boolean) {
      if (on === streaming) return
      streaming = on
      clearTimeout(rest)
      acknowledge()
      view.withPage(({ session }) =>
        whenAttached(() =>
          streaming
            ? session.send('Page.startScreencast', { format: 'jpeg', quality: MOVING_QUALITY })
            : session.send('Page.stopScreencast'),
        ),
      )
    },

    /** For another window, which has seen none yet. */
    repeat() {
      unseen = latest !== undefined
    },

    /** Waits for a picture that the window has not had; nothing when the wait is given up. */
    async next(signal: AbortSignal): Promise<Picture | undefined> {
      while (!unseen && !signal.aborted) {
        await new Promise<void>((resolve) => {
          wake = () => resolve()
          signal.onabort = wake
        })
      }
      if (signal.aborted) return undefined
      unseen = false
      if (acknowledgements.length >= MOST_WAITING) sharpenAtRest()
      acknowledge()
      return latest
    },

    /** Of the present document. */
    lastJpeg: () => (outdated ? undefined : moving?.bytes),
  }
}

export type Pictures = ReturnType<typeof createPictures>
