import { lstat, readFile, realpath } from 'node:fs/promises'
import { dirname } from 'node:path'
import { type buildsIn, isOutputFolder, isPersonalFile, safeFile } from '#main/base/git'
import { sha256 } from '#shared/platform'
import { findKeys, isHarmless, isSecretFile } from '#shared/secrets'
import type { ProjectSetupFile } from '#shared/team/tasks'

const MOST_BYTES = 8 * 1024 * 1024
const EXECUTABLE = 0o111

const SECRET = 'Возможные секреты: добавьте вручную только после проверки'

/** The bytes of a file that no link leads to. */
export async function bytesAt(root: string, path: string) {
  const file = await safeFile(root, path)
  if ((await realpath(dirname(file))) !== dirname(file)) throw new Error('Ссылки не включаются в начальный коммит')
  const entry = await lstat(file)
  if (!entry.isFile() || entry.size > MOST_BYTES) throw new Error('Только обычные файлы до 8 МБ')
  const content = await readFile(file)
  if (content.length > MOST_BYTES) throw new Error('Файл изменился или превышает 8 МБ')
  const mode: ProjectSetupFile['mode'] = entry.mode & EXECUTABLE ? '100755' : '100644'
  return { content, mode, sha256: sha256(content) }
}

export async function candidateAt(
  root: string,
  path: string,
  builtPlace: ReturnType<typeof buildsIn>,
): Promise<ProjectSetupFile> {
  if (path.split('/').some(isOutputFolder) || (await builtPlace(path))) {
    return { path, size: 0, excluded: 'Зависимости, сборка или приватный каталог' }
  }
  // So git names a folder that is a repository itself.
  if (path.endsWith('/')) return { path, size: 0, excluded: 'Отдельный репозиторий: откройте его своим воркспейсом' }
  if (isPersonalFile(path)) return { path, size: 0, excluded: 'Личные настройки' }
  try {
    const { content, mode, sha256 } = await bytesAt(root, path)
    const text = content.toString('latin1')
    if (isSecretFile(path) && !isHarmless(path, text)) return { path, size: 0, excluded: SECRET }
    // Passwords to servers are not looked for: the copies of tasks would lack the source files that hold one.
    const found = findKeys(text, path).length > 0
    const file = { path, size: content.length, sha256, mode }
    return found ? { ...file, excluded: 'Обнаружен возможный ключ: проверьте файл вручную' } : file
  } catch {
    return { path, size: 0, excluded: 'Необычный, связанный, недоступный или слишком большой файл' }
  }
}
