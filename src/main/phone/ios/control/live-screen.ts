import type { Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import type { PhoneFrame, PhoneLink } from '#shared/phone'
import { readMjpeg } from '../mjpeg.ts'

const RETRY_MS = 400
const LONGEST_RETRY_MS = 5000
/** Agents alone ask for fewer pictures: they only need to know whether the screen still changes. */
const PANE_FPS = 15

/** What the phone should send. Wi-Fi carries less than a cable. */
export function streamSettings(fps: number, via: PhoneLink | null) {
  const wifi = via === 'wifi'
  const pane = fps >= PANE_FPS
  return {
    fps: Math.min(Math.max(fps, 1), wifi ? 12 : 60),
    quality: pane ? 35 : 20,
    scalePct: pane ? (wifi ? 40 : 50) : 25,
  }
}

const retryMs = (failures: number): number => Math.min(RETRY_MS * Math.max(1, failures), LONGEST_RETRY_MS)

interface Watch {
  open(): Promise<Socket>
  onFrame(frame: PhoneFrame): void
  /** A connection brought no picture, or there was none. */
  onFailure(): Promise<void>
}

/** Reads the phone's pictures until the answered function is called, however often the connection breaks. */
export function watchScreen({ open, onFrame, onFailure }: Watch): () => void {
  const stopping = new AbortController()
  const { signal } = stopping
  let stopReading = () => {}

  /** Answers, once the connection has ended, whether it brought pictures. */
  async function read(): Promise<boolean> {
    const socket = await open()
    let worked = false
    await new Promise<void>((ended) => {
      const take = (data: Buffer) => {
        worked = true
        onFrame({ kind: 'jpeg', data })
      }
      stopReading = readMjpeg(socket, take, () => ended())
      if (signal.aborted) stopReading()
    })
    return worked
  }

  async function follow() {
    let failures = 0
    while (!signal.aborted) {
      const worked = await read().catch(() => false)
      failures = worked ? 0 : failures + 1
      if (!worked && !signal.aborted) await onFailure()
      await sleep(retryMs(failures), undefined, { signal }).catch(() => {})
    }
  }
  void follow()
  return () => {
    stopping.abort()
    stopReading()
  }
}
