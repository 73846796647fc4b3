import { vi } from 'vitest'

/** Enough of one to pass for speech at any sensitivity. */
const LOUD = 0.3
const FRAME = 320

/** A microphone that hears what the test says. */
export function fakeMicrophone() {
  const stop = vi.fn()
  const port: { onmessage?(event: { data: Float32Array }): void } = {}
  const track = { stop, addEventListener: vi.fn() }
  const getUserMedia = vi.fn(async () => ({ getTracks: () => [track] }))
  vi.stubGlobal('navigator', { ...navigator, mediaDevices: { getUserMedia } })
  vi.stubGlobal(
    'AudioContext',
    class {
      audioWorklet = { addModule: async () => {} }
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
    /** How often it was released. */
    released: () => stop.mock.calls.length,
    /** Frames of 20 ms, loud ones or silence. */
    hear(frames: number, loudness = LOUD) {
      for (let frame = 0; frame < frames; frame++) port.onmessage?.({ data: new Float32Array(FRAME).fill(loudness) })
    },
  }
}
