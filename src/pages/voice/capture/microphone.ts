import recorder from './recorder.worklet.ts?worker&url'

/**
 * Recognisers want no higher rate, and the browser converts what the microphone gives. Nothing is played: with the
 * loudspeakers, which are there by default, the first words would wait for them.
 */
const SOUND: AudioContextOptions & { sinkId: { type: 'none' } } = { sampleRate: 16_000, sinkId: { type: 'none' } }

const REASONS: Readonly<Record<string, string>> = {
  NotFoundError: 'Микрофон не найден. Подключите его и попробуйте ещё раз.',
  NotAllowedError: 'Нет доступа к микрофону. Разрешите его в настройках системы.',
  NotReadableError: 'Микрофон не отвечает. Закройте программы, которые его занимают, или подключите его заново.',
}

interface MicrophoneOptions {
  /** Without an id, or when that microphone is unplugged, the system chooses. */
  deviceId: string | undefined
  /** Frames of 20 ms. */
  onFrame(frame: Float32Array): void
  /** The microphone was unplugged. */
  onLost(): void
}

/** Releases something at the signal, or at once when it was opened only after that. */
function releaseBy(signal: AbortSignal, release: () => void): void {
  if (signal.aborted) release()
  else signal.addEventListener('abort', release)
}

async function askForSound({ deviceId, onLost }: MicrophoneOptions, signal: AbortSignal): Promise<MediaStream> {
  try {
    const audio = { ...(deviceId && { deviceId: { ideal: deviceId } }), channelCount: 1 }
    const sound = await navigator.mediaDevices.getUserMedia({ audio })
    releaseBy(signal, () => {
      for (const track of sound.getTracks()) track.stop()
    })
    // At once: the recorder may take a second to start.
    for (const track of sound.getTracks()) track.addEventListener('ended', onLost)
    return sound
  } catch (error) {
    const { name, message } = error as Error
    console.warn('[voice] микрофон:', name, message)
    throw new Error(REASONS[name] ?? `Микрофон не открылся: ${message}`)
  }
}

async function startRecorder(signal: AbortSignal): Promise<AudioContext> {
  const context = new AudioContext(SOUND)
  releaseBy(signal, () => void context.close())
  await context.audioWorklet.addModule(recorder)
  return context
}

/** The browser has started its sound. */
let warm = false

/** The signal releases the microphone, also while it is still being opened or after a failure. */
export async function openMicrophone(options: MicrophoneOptions, signal: AbortSignal): Promise<void> {
  const asking = askForSound(options, signal)
  // A recorder that has to start the browser's sound holds up the window for a second or more; the microphone does not.
  if (!warm) await asking
  warm = true
  // Microphone and recorder start at once: what is said before they are there is lost.
  const [sound, context] = await Promise.all([asking, startRecorder(signal)])
  if (signal.aborted) return
  const node = new AudioWorkletNode(context, 'recorder', { numberOfOutputs: 0 })
  node.port.onmessage = ({ data }: MessageEvent<Float32Array>) => {
    if (!signal.aborted) options.onFrame(data)
  }
  context.createMediaStreamSource(sound).connect(node)
}
