import { vi } from 'vitest'

/** Enough of one to pass for speech at any sensitivity. */
const LOUD = 0.3
const FRAME = 320

/** A microphone that hears what the test says. */
export function fakeMicrophone() {
  const stop = vi.fn()
  const port: { onmessage?(event: { data: Float32Array }): void } = {}
  const track = Object.assign(new EventTarget(), { stop })
  const lose = () => void track.dispatchEvent(new Event('ended'))
  const recorder = { start: async () => {} }
  const getUserMedia = vi.fn(async () => ({ getTracks: () => [track] }))
  vi.stubGlobal('navigator', { ...navigator, mediaDevices: { getUserMedia } })
  vi.stubGlobal(
    'AudioContext',
    class {
      audioWorklet = { addModule: () => recorder.start() }
      createMediaStreamSource = () => ({ connect() {} })
      close = async () => {}
    },
  )
  vi.stubGlobal(
    'AudioWorkletNode',
    class {
      port = port
    },
  )
  return {
    getUserMedia,
    /** What the browser does before it records. */
    recorder,
    /** Unplugs the microphone. */
    lose,
    /** How often it was released. */
    released: () => stop.mock.calls.length,
    /** Frames of 20 ms, loud ones or silence. */
    hear(frames: number, loudness = LOUD) {
      for (let frame = 0; frame < frames; frame++) port.onmessage?.({ data: new Float32Array(FRAME).fill(loudness) })
    },
  }
}
