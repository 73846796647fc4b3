import type { PhoneHumanRequest } from '#shared/phone'

const newId = () => `h${Date.now().toString(36)}${Math.floor(Math.random() * 10_000)}`

/** What agents ask a person to do on a phone. */
export function createHumanRequests(announce: (request: PhoneHumanRequest) => void) {
  const open = new Map<string, { request: PhoneHumanRequest; end(done: boolean): void }>()

  return {
    /** True when the human says that it is done; false when he declines, does not answer, or nobody waits any more. */
    ask(deviceId: string, reason: string, timeoutMs: number, signal?: AbortSignal): Promise<boolean> {
      const request: PhoneHumanRequest = { id: newId(), deviceId, reason }
      return new Promise((resolve) => {
        const giveUp = () => end(false)
        const timer = setTimeout(giveUp, timeoutMs)
        const end = (done: boolean) => {
          if (!open.delete(request.id)) return
          clearTimeout(timer)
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
