import { basename } from 'node:path'
import { fileFailure, pathFailure } from '#shared/platform'

/** The error that a page gets. Those of the system and the engine are in English and speak of their insides. */
export function forPage(error: unknown): unknown {
  if (!(error instanceof Error)) return error
  const told = (text: string) => new Error(text, { cause: error })
  if (error.message === 'fetch failed' || error.name === 'TimeoutError')
    return told('Сервер не отвечает. Проверьте подключение к интернету.')
  const { code, syscall, path = '' } = error as NodeJS.ErrnoException
  if (!syscall && code !== 'ERR_INVALID_ARG_VALUE') return error
  if (syscall?.startsWith('spawn')) return told(`Программа «${basename(path)}» не запустилась: ${fileFailure(error)}`)
  return told(pathFailure(error))
}
