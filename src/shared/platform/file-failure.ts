import { existsSync, mkdirSync, rmdirSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { messageOf } from '#shared/base'
import { errorCode } from './file-retry.ts'

const REASONS: Readonly<Record<string, string>> = {
  ENOENT: 'такого файла или папки нет',
  ENOTDIR: 'это не папка',
  EISDIR: 'это папка',
  EACCES: 'нет прав доступа',
  EPERM: 'нет прав доступа',
  EEXIST: 'это имя уже занято',
  EROFS: 'диск только для чтения',
  ENOSPC: 'на диске нет места',
  EDQUOT: 'на диске нет места',
  ENAMETOOLONG: 'имя слишком длинное',
  ELOOP: 'ссылки ведут по кругу',
  EIO: 'диск отвечает с ошибкой',
  E2BIG: 'слишком длинная команда',
  // The engine refuses names with a NUL.
  ERR_INVALID_ARG_VALUE: 'недопустимый знак в имени',
}

/** Whatever keeps the engine from making a folder with its parents, it says that there is no such folder. */
function causeOf(error: unknown): unknown {
  const { code, syscall, path } = error as NodeJS.ErrnoException
  if (code !== 'ENOENT' || syscall !== 'mkdir' || !path) return error
  let missing = path
  // A drive that isn't there has no parent.
  while (!existsSync(dirname(missing)) && dirname(missing) !== missing) missing = dirname(missing)
  try {
    mkdirSync(missing)
    rmdirSync(missing)
    return error
  } catch (cause) {
    return cause
  }
}

/** Why something could not be done with a file or folder, in words for the user. */
export function fileFailure(error: unknown): string {
  const cause = causeOf(error)
  return REASONS[errorCode(cause)] ?? messageOf(cause)
}

/** A longer path tells the user nothing. */
const SHOWN_PATH = 300

/** `fileFailure` with the path that it is about. */
export function pathFailure(error: NodeJS.ErrnoException): string {
  const { path = '' } = error
  return path && path.length <= SHOWN_PATH ? `${fileFailure(error)}: ${path}` : fileFailure(error)
}

/** Any failure in words for the user: those of the system and the engine are in English and speak of their insides. */
export function userMessage(error: unknown): string {
  if (!(error instanceof Error)) return messageOf(error)
  if (error.message === 'fetch failed' || error.name === 'TimeoutError')
    return 'Сервер не отвечает. Проверьте подключение к интернету.'
  const { code, syscall, path = '' } = error as NodeJS.ErrnoException
  if (!syscall && code !== 'ERR_INVALID_ARG_VALUE') return error.message
  if (syscall?.startsWith('spawn')) return `Программа «${basename(path)}» не запустилась: ${fileFailure(error)}`
  return pathFailure(error)
}
