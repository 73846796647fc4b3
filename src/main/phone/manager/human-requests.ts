import { limitHelp } from '#main/base/timing'
import type { PhoneHumanRequest } from '#shared/phone'

/** The most that agents may ask for. */
const LONGEST_MS = 900_000

const newId = () => `h${Date.now().toString(36)}${Math.floor(Math.random() * 10_000)}`

interface HumanRequestsDeps {
  announce(request: PhoneHumanRequest): void
  /** When the human last did something on the phone. */
  humanAt(deviceId: string): number
}

/** What agents ask a person to do on a phone. */
export function createHumanRequests({ announce, humanAt }: HumanRequestsDeps) {
  const open = new Map<string, { request: PhoneHumanRequest; end(done?: boolean): void }>()

  return {
    /** Whether the human says that it is done; nothing when he does not answer, or nobody waits any more. */
    ask(deviceId: string, reason: string, timeoutMs: number, signal?: AbortSignal): Promise<boolean | undefined> {
      const request: PhoneHumanRequest = { id: newId(), deviceId, reason }
      return new Promise((resolve) => {
        const giveUp = () => end()
        const stopWaiting = limitHelp({
          ms: timeoutMs,
          longestMs: LONGEST_MS,
          humanAt: () => humanAt(deviceId),
          onEnd: giveUp,
        })
        const end = (done?: boolean) => {
          if (!open.delete(request.id)) return
          stopWaiting()
          signal?.removeEventListener('abort', giveUp)
          announce({ ...request, done: true })
          resolve(done)
        }
        open.set(request.id, { request, end })
        announce(request)
        if (signal?.aborted) giveUp()
        else signal?.addEventListener('abort', giveUp)
      })
    },
    resolve: (id: string, done: boolean): void => open.get(id)?.end(done),
    pending: (): PhoneHumanRequest[] => [...open.values()].map(({ request }) => request),
  }
}
