import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { freePort } from '#main/base/platform'
import { messageOf, timeLimit } from '#shared/base'
import { PhoneError } from '../driver.ts'
import { type Adb, complaint } from './adb.ts'
import type { Size } from './answers.ts'
import { REMOTE_JAR, type ScrcpyServer, serverCommand, startServer } from './scrcpy/server.ts'
import { connectControl, connectVideo } from './scrcpy/sockets.ts'
import { type ScrcpyPacket, VideoReader } from './scrcpy/video-reader.ts'

const PUSH_MS = 60_000
const VIDEO_ATTEMPTS = 80
const HEADER_MS = 10_000
/** A finger that stays on the screen is worse than a wait. */
const FINISH_MS = 5000

interface CastEvents {
  onPacket(packet: ScrcpyPacket): void
  onSize(size: Size): void
}

interface CastOptions extends CastEvents {
  adb: Adb
  wireless: boolean
  /** The server's file on this computer. */
  jar: string
}

/** The live connection to a phone's screen. */
export interface Cast {
  /** The picture's. */
  size(): Size
  /** Throws when the connection has ended. */
  send(message: Buffer): void
  /** Sends a touch or a key. Throws also when the phone has refused an earlier one. */
  inject(message: Buffer): void
  /** Ends it once all that was sent is on its way to the phone. */
  finish(): Promise<void>
  /** Aborts when it ends, by itself or by its signal; the reason is a `PhoneError`. */
  ended: AbortSignal
}

const BROKEN = 'связь с экраном телефона прервалась'

const INPUT_REFUSED =
  'Телефон не разрешает компьютеру нажимать на экран. Откройте на нём «Для разработчиков» и включите: на Xiaomi, Redmi и POCO — «Отладка по USB (настройки безопасности)», на Oppo и Realme — «Отключить мониторинг разрешений». Затем перезагрузите телефон'

const withLog = (reason: string, server: ScrcpyServer): string => {
  const log = server.log()
  return log ? `${reason} (${log})` : reason
}

/** The connection lives until the signal ends it. */
export async function startCast(options: CastOptions, signal: AbortSignal): Promise<Cast> {
  const { adb, wireless, jar } = options
  const pushed = await adb.run(['push', jar, REMOTE_JAR], { timeoutMs: PUSH_MS, signal })
  if (pushed.code !== 0) {
    throw new PhoneError('push', `не удалось положить scrcpy-server на телефон: ${complaint(pushed)}`)
  }
  const streamId = randomInt(2 ** 31 - 1)
    .toString(16)
    .padStart(8, '0')
  const port = await freePort()
  try {
    const forwarded = await adb.run(['forward', `tcp:${port}`, `localabstract:scrcpy_${streamId}`], { signal })
    if (forwarded.code !== 0) throw new PhoneError('forward', `adb forward: ${complaint(forwarded)}`)
    const server = startServer(await adb.program(), adb.serial, serverCommand(streamId, wireless), signal)
    return await openCast(server, port, options).catch((cause) => {
      server.stop()
      throw new PhoneError('scrcpy', withLog(`трансляция экрана не запустилась: ${messageOf(cause)}`, server))
    })
  } finally {
    // Sockets that are open stay so.
    await adb.run(['forward', '--remove', `tcp:${port}`])
  }
}

/** Server, picture and control end together: a socket that closes stops the server, and its end closes the sockets. */
async function openCast(server: ScrcpyServer, port: number, { onPacket, onSize }: CastEvents): Promise<Cast> {
  const { sock: video, rest } = await connectVideo(port, VIDEO_ATTEMPTS, server.ended)
  video.once('close', server.stop)
  const control = await connectControl(port, server.ended)
  // What the server says there is of no use to us.
  control
    .once('close', server.stop)
    .on('error', () => {})
    .resume()

  let damage: string | undefined
  const reader = new VideoReader(onPacket, onSize)
  const read = (piece: Buffer) => {
    try {
      reader.push(piece)
    } catch (error) {
      damage = messageOf(error)
      video.destroy()
    }
  }
  read(rest)
  video.on('data', read).resume()
  const patience = AbortSignal.any([server.ended, timeLimit(HEADER_MS)])
  while (!reader.size.w) {
    await once(video, 'data', { signal: patience }).catch(() => {
      throw new Error(damage ?? 'телефон не прислал картинку')
    })
  }
  server.ended.throwIfAborted()
  const connection = new AbortController()
  server.ended.addEventListener('abort', () =>
    connection.abort(new PhoneError('not_ready', damage ?? withLog(BROKEN, server))),
  )
  const send = (message: Buffer) => {
    if (!control.writable) throw new PhoneError('not_ready', BROKEN)
    control.write(message)
  }
  return {
    ended: connection.signal,
    size: () => reader.size,
    send,
    inject(message) {
      if (server.refusesInput()) throw new PhoneError('refused', INPUT_REFUSED)
      send(message)
    },
    async finish() {
      control.end()
      const late = AbortSignal.timeout(FINISH_MS)
      if (!server.ended.aborted) await once(server.ended, 'abort', { signal: late }).catch(() => {})
    },
  }
}
