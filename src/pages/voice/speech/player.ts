const FAILED = 'Не удалось воспроизвести ответ YeltoAgent. Проверьте устройство звука.'

let playing: { audio: HTMLAudioElement; address: string } | undefined
/** Counts what was asked for: of two calls only the later one counts. */
let requests = 0

/** Ends what is being played. */
export function stopPlaying(): void {
  requests++
  if (!playing) return
  playing.audio.pause()
  URL.revokeObjectURL(playing.address)
  playing = undefined
}

/** Plays a WAV file given as a data address, in place of what was being played. */
export async function play(dataUrl: string, onError: (message: string) => void): Promise<void> {
  stopPlaying()
  const request = requests
  try {
    // The page may play only what has an address of its own.
    const sound = await (await fetch(dataUrl)).blob()
    if (request !== requests) return
    const address = URL.createObjectURL(sound)
    const audio = new Audio(address)
    playing = { audio, address }
    audio.onended = () => request === requests && stopPlaying()
    await audio.play()
  } catch (error) {
    // A stop also ends here.
    if (request !== requests) return
    console.warn('[voice] звук:', error)
    stopPlaying()
    onError(FAILED)
  }
}
