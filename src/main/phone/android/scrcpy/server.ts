import { spawn } from 'node:child_process'
import { SCRCPY_VERSION } from '../../tools/index.ts'

export const REMOTE_JAR = '/data/local/tmp/scrcpy-server.jar'

const LOG_KEPT = 2000
const LOG_SHOWN = 300

/** The command that starts the server on the phone. A network carries a smaller picture. */
export const serverCommand = (streamId: string, wireless: boolean): string[] => [
  `CLASSPATH=${REMOTE_JAR}`,
  'app_process',
  '/',
  'com.genymobile.scrcpy.Server',
  SCRCPY_VERSION,
  `scid=${streamId}`,
  'log_level=warn',
  'tunnel_forward=true',
  'audio=false',
  'control=true',
  'video_codec=h264',
  `max_size=${wireless ? 1024 : 1280}`,
  `video_bit_rate=${wireless ? 2_500_000 : 6_000_000}`,
  'max_fps=30',
  'stay_awake=true',
  'clipboard_autosync=false',
]

export interface ScrcpyServer {
  /** Aborts when the server has ended. */
  ended: AbortSignal
  /** The end of what it printed. */
  log(): string
  /** The phone has refused a touch or a key. The server lives on then, and only prints it. */
  refusesInput(): boolean
  stop(): void
}

/** The server lives on the phone as long as this adb does, which the signal ends. */
export function startServer(
  adb: string,
  serial: string,
  command: readonly string[],
  signal: AbortSignal,
): ScrcpyServer {
  const server = spawn(adb, ['-s', serial, 'shell', ...command], {
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    signal,
  })
  const ended = new AbortController()
  let log = ''
  let refusesInput = false
  const note = (text: string) => {
    log += text
    // The name of the right that Android misses.
    refusesInput ||= log.includes('INJECT_EVENTS')
    log = log.slice(-LOG_KEPT)
  }
  for (const stream of [server.stdout, server.stderr]) stream.setEncoding('utf8').on('data', note)
  server.once('error', ({ message }) => note(message)).once('close', () => ended.abort())
  return {
    ended: ended.signal,
    log: () => log.trim().slice(-LOG_SHOWN),
    refusesInput: () => refusesInput,
    stop: () => server.kill(),
  }
}
