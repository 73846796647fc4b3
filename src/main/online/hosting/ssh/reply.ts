import { objectOrEmpty, textOnly } from '#shared/base'

export type HostReply = { ok: true; data: unknown } | { ok: false; code: string; message: string; log: string }

const PREFIX = /^YELTO_(RESULT|ERROR) /

/** The last line by which the host script tells its outcome; nothing when there is none that can be read. */
export function parseHostReply(stdout: string): HostReply | undefined {
  const last = stdout.split(/\r?\n/).findLast((line) => PREFIX.test(line))
  if (!last) return undefined
  try {
    const data: unknown = JSON.parse(last.replace(PREFIX, ''))
    if (last.startsWith('YELTO_RESULT ')) return { ok: true, data }
    const { code, message, log } = objectOrEmpty(data)
    return {
      ok: false,
      code: textOnly(code) ?? 'ERROR',
      message: textOnly(message) ?? 'Ошибка на сервере',
      log: textOnly(log) ?? '',
    }
  } catch {
    return undefined
  }
}

export const isReplyLine = (line: string) => line.startsWith('YELTO_')
