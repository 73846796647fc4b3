import { basename } from 'node:path'
import { fileFailure } from '#shared/platform'

/** A longer path tells the user nothing. */
const SHOWN_PATH = 300

/** The error that a page gets. Those of the system and the engine are in English and speak of their insides. */
export function forPage(error: unknown): unknown {
  if (!(error instanceof Error)) return error
  const told = (text: string) => new Error(text, { cause: error })
  if (error.message === 'fetch failed' || error.name === 'TimeoutError')
    return told('Сервер не отвечает. Проверьте подключение к интернету.')
  const { code, syscall, path = '' } = error as NodeJS.ErrnoException
  if (!syscall && code !== 'ERR_INVALID_ARG_VALUE') return error
  const reason = fileFailure(error)
  if (syscall?.startsWith('spawn')) return told(`Программа «${basename(path)}» не запустилась: ${reason}`)
  return told(path && path.length <= SHOWN_PATH ? `${reason}: ${path}` : reason)
}
