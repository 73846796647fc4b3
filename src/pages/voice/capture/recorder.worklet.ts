// Runs in the audio thread: hands the microphone's sound to the page.

declare abstract class AudioWorkletProcessor {
  readonly port: MessagePort
  abstract process(inputs: Float32Array<ArrayBuffer>[][]): boolean
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void

/** 20 ms at 16 kHz: the thread itself works in blocks of 8 ms, and each message wakes the page. */
const FRAME = 320

class Recorder extends AudioWorkletProcessor {
  private frame = new Float32Array(FRAME)
  private filled = 0

  process([input]: Float32Array<ArrayBuffer>[][]): boolean {
    let rest = input?.[0]
    while (rest && rest.length > 0) {
      const part = rest.subarray(0, FRAME - this.filled)
      this.frame.set(part, this.filled)
      this.filled += part.length
      rest = rest.subarray(part.length)
      if (this.filled < FRAME) break
      this.port.postMessage(this.frame, [this.frame.buffer])
      this.frame = new Float32Array(FRAME)
      this.filled = 0
    }
    return true
  }
}

registerProcessor('recorder', Recorder)
